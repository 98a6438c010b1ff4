import { useCallback, useEffect, useState } from 'react';
import type { KnowledgeBase } from '../../common/records/knowledge';
import { useApp } from '../state/app-store';
import { useReadAgain } from '../state/back-online';
import { invoke } from '../state/request';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { Drawer } from '../widgets/Drawer';
import { EmptyState } from '../widgets/EmptyState';
import { IconAlert, IconCheck } from '../widgets/icons';
import styles from './OfficialLibrariesDrawer.module.css';
import { roughSize } from './sizes';

interface OfficialLibrariesDrawerProps {
  onClose: () => void;
  /** The account subscribes to other libraries now. */
  onChanged: () => void;
}

const ALL = '*';

/** The libraries that the service offers, to subscribe to or to leave. */
export function OfficialLibrariesDrawer({ onClose, onChanged }: OfficialLibrariesDrawerProps) {
  const [catalogue, setCatalogue] = useState<readonly KnowledgeBase[] | 'loading' | 'failed'>('loading');
  const [busyId, setBusyId] = useState('');
  const { handleError, showToast } = useApp.getState();
  const bases = typeof catalogue === 'string' ? [] : catalogue;
  const open = bases.filter(({ subscribed }) => !subscribed);

  const load = useCallback(async () => {
    try {
      setCatalogue((await invoke('knowledge:official-bases', undefined)).items ?? []);
    } catch (error) {
      setCatalogue('failed');
      useApp.getState().handleError(error);
    }
  }, []);
  useEffect(() => void load(), [load]);
  useReadAgain(catalogue === 'failed', load);

  async function toggle({ id, name, subscribed }: KnowledgeBase) {
    setBusyId(id);
    try {
      await invoke(subscribed ? 'knowledge:unsubscribe' : 'knowledge:subscribe', { id });
      const left = `已退订《${name}》：它不再出现在你的知识库，也不再参与写作注入`;
      showToast('ok', subscribed ? left : `已订阅《${name}》`);
      await load();
      onChanged();
    } catch (error) {
      handleError(error);
    } finally {
      setBusyId((busy) => (busy === id ? '' : busy));
    }
  }

  async function subscribeAll() {
    setBusyId(ALL);
    let failed = 0;
    for (const { id } of open) {
      await invoke('knowledge:subscribe', { id }).catch(() => {
        failed += 1;
      });
    }
    const done = open.length - failed;
    if (failed === 0) showToast('ok', `已订阅 ${done} 个官方库`);
    else showToast('err', `订阅了 ${done} 个，另有 ${failed} 个失败，稍后重试`);
    await load();
    onChanged();
    setBusyId('');
  }

  return (
    <Drawer
      title="官方参考库"
      subtitle="订阅了才会出现并参与写作注入 · 可随时退订"
      size="lg"
      onClose={onClose}
      footer={
        <>
          {open.length > 0 && (
            <Button busy={busyId === ALL} disabled={busyId !== ''} onClick={() => void subscribeAll()}>
              全部订阅（{open.length}）
            </Button>
          )}
          <Button onClick={onClose}>关闭</Button>
        </>
      }
    >
      <p className={styles.note}>
        你的写作资料以<b>你自己选定的参考书</b>（素材工坊的书架）和自己蒸出的文风 / 人物声线为主。
        官方库只是方法论类的补充：新账号注册时已默认订阅，不想用的在这里退订就完全不参与。
      </p>
      {catalogue === 'loading' && <EmptyState kind="loading" title="读取中…" />}
      {catalogue === 'failed' && (
        <EmptyState
          kind="failed"
          title="官方库暂时读不到"
          action={<Button onClick={() => void load()}>重试</Button>}
        />
      )}
      {typeof catalogue !== 'string' && catalogue.length === 0 && (
        <EmptyState title="目前没有开放订阅的官方库。" />
      )}
      <ul>
        {bases.map((base) => (
          <LibraryRow
            key={base.id}
            base={base}
            busy={busyId === base.id}
            onToggle={() => void toggle(base)}
          />
        ))}
      </ul>
    </Drawer>
  );
}

interface LibraryRowProps {
  base: KnowledgeBase;
  busy: boolean;
  onToggle: () => void;
}

const LibraryRow = ({ base, busy, onToggle }: LibraryRowProps) => (
  <li className={styles.row} data-on={base.subscribed}>
    <div>
      <p>
        <b>{base.name}</b>{' '}
        {base.subscribed && (
          <Badge tone="ok" icon={<IconCheck size={10} />}>
            已订阅
          </Badge>
        )}
      </p>
      {base.description && <p>{base.description}</p>}
      <p className={styles.facts}>
        {base.entryCount} 条 · {roughSize(Math.max(1024, base.contentBytes))}
      </p>
      {base.licenseNote ? (
        <p className={styles.facts}>来源与许可：{base.licenseNote}</p>
      ) : (
        <p className={styles.warning}>
          <IconAlert size={13} /> 管理端没有标注来源与许可：请自行确认能否使用后再订阅
        </p>
      )}
    </div>
    <Button size="sm" busy={busy} onClick={onToggle}>
      {base.subscribed ? '退订' : '订阅'}
    </Button>
  </li>
);

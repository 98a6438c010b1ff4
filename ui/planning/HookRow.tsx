import type { ReactNode } from 'react';
import type { HookDto } from '../../common/records/hooks';
import { HOOK_PRIORITY_LABEL } from '../book/plan-rows';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { IconButton } from '../widgets/IconButton';
import { IconCheck, IconEdit, IconTrash } from '../widgets/icons';
import styles from './HookLedger.module.css';
import { agePercent, kindLabel, STATUS_LABEL, staleOf } from './hook-ledger';
import type { RowAct } from './row-act';

const TONE = { ok: 'ok', warn: 'warn', danger: 'danger' } as const;

interface HookRowProps {
  hook: HookDto;
  currentChapter: number;
  busy: boolean;
  /** The open question on this hook. */
  strip: ReactNode;
  /** The form in which it is being edited. */
  form: ReactNode;
  onAct: (kind: RowAct['kind']) => void;
  onReopen: () => void;
  onEdit: () => void;
}

/** One hook of the ledger. */
export function HookRow(props: HookRowProps) {
  const { hook, currentChapter, busy, strip, form, onAct, onReopen, onEdit } = props;
  const { id, title, status, plantedChapter, dueChapter, resolvedChapter, detail, readerQuestion, notes } =
    hook;
  const stale = staleOf(hook, currentChapter);
  const priority = HOOK_PRIORITY_LABEL[hook.priority ?? 2] ?? hook.priority;
  const file = hook.plantedPath?.split('/').at(-1);
  const places = [
    plantedChapter != null && `埋于第 ${plantedChapter} 章`,
    file,
    dueChapter != null && `计划第 ${dueChapter} 章收`,
  ];
  const isResolvedAt = status === 'resolved' && resolvedChapter != null;
  return (
    <li className={styles.row} data-row={id} data-status={status}>
      <div className={styles.head}>
        <span className={styles.status} data-status={status}>
          {STATUS_LABEL[status] ?? status}
        </span>
        <b className={styles.title}>{title}</b>
        <Badge title={`优先级 ${priority}`}>
          {kindLabel(hook.kind)} · {priority}
        </Badge>
        {stale && (
          <Badge
            tone={TONE[stale.level]}
            title={`埋于第 ${plantedChapter ?? '?'} 章，当前第 ${currentChapter} 章`}
          >
            已悬置 {stale.chapters} 章
          </Badge>
        )}
        <span className={styles.actions}>
          {status === 'planted' ? (
            <>
              <Button
                size="sm"
                icon={<IconCheck size={13} />}
                disabled={busy}
                onClick={() => onAct('resolve')}
              >
                收回
              </Button>
              <Button size="sm" variant="ghost" disabled={busy} onClick={() => onAct('abandon')}>
                放弃
              </Button>
            </>
          ) : (
            <Button size="sm" variant="ghost" disabled={busy} onClick={onReopen}>
              重开
            </Button>
          )}
          <IconButton size="sm" label={`编辑「${title}」`} tip="编辑" disabled={busy} onClick={onEdit}>
            <IconEdit size={14} />
          </IconButton>
          <IconButton
            size="sm"
            label={`删除「${title}」`}
            tip="删除"
            disabled={busy}
            onClick={() => onAct('delete')}
          >
            <IconTrash size={14} />
          </IconButton>
        </span>
      </div>
      {strip}
      {stale && (
        <div className={styles.age} data-level={stale.level}>
          <i style={{ width: `${agePercent(stale)}%` }} />
        </div>
      )}
      {(places.some(Boolean) || isResolvedAt) && (
        <p className={styles.dim}>
          {places.filter(Boolean).join(' · ')}
          {isResolvedAt && (
            <span className={styles.resolved}>
              {places.some(Boolean) && ' · '}已于第 {resolvedChapter} 章收回
            </span>
          )}
        </p>
      )}
      {form || (
        <>
          {detail && <p className={styles.text}>{detail}</p>}
          {readerQuestion && <p className={styles.text}>读者问题：{readerQuestion}</p>}
          {notes && <p className={`${styles.text} ${styles.dim}`}>备注：{notes}</p>}
        </>
      )}
    </li>
  );
}

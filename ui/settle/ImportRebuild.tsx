import { useState } from 'react';
import { useBookModel } from '../book/book-model';
import { useBookNav } from '../book/book-nav';
import { useBookProfile, useWriteWorkspace } from '../book/book-state';
import { ModelRoutesButton } from '../settings/ModelRoutesButton';
import { isLocallyHosted } from '../state/host-state';
import { Button } from '../widgets/Button';
import { EmptyState } from '../widgets/EmptyState';
import { IconBook, IconRefresh } from '../widgets/icons';
import { Note } from '../widgets/Note';
import { PageHead } from '../widgets/PageHead';
import { ImportPanel } from './ImportPanel';
import styles from './parts.module.css';
import { RebuildPanel } from './RebuildPanel';
import type { SettleModeProps } from './SettleModeTabs';

/** Takes in a book that was written elsewhere: its chapters first, then what the ledgers should know of them. */
export function ImportRebuild({ bookBar, tabs }: SettleModeProps) {
  const { workspaceId, workspace } = useWriteWorkspace();
  const [profile] = useBookProfile(workspaceId);
  const model = useBookModel(workspaceId, profile);
  const [hasImported, setHasImported] = useState(false);
  const { go } = useBookNav();
  return (
    <div className={styles.page}>
      <PageHead
        title="章节结算"
        note={
          <>
            已有书稿接进来：导入章节 → 批量重建摘要 / 伏笔台账 / 设定集
            {workspace && (
              <>
                {' '}
                · 写作空间：<b>{workspace.name}</b>
              </>
            )}
          </>
        }
      >
        <ModelRoutesButton workspaceId={workspaceId} />
        <Button
          size="sm"
          icon={<IconRefresh size={14} />}
          disabled={model.loading}
          onClick={() => model.refresh()}
        >
          刷新
        </Button>
      </PageHead>
      {workspaceId && bookBar}
      {tabs}
      {workspaceId ? (
        <>
          {model.error && <Note>{model.error}</Note>}
          <GroupHead title="① 导入章节" note="书稿已经在工作区的正文目录里了？可以跳过这一步" />
          <ImportPanel
            workspaceId={workspaceId}
            model={model}
            profile={profile}
            hostedByMe={isLocallyHosted(workspace)}
            onWritten={() => setHasImported(true)}
          />
          <GroupHead title="② 批量重建" note="给没结算过的章补上摘要（下一章的前情）、伏笔台账和设定" />
          <RebuildPanel
            workspaceId={workspaceId}
            workspace={workspace}
            model={model}
            hasImported={hasImported}
          />
          <p className={styles.tip}>
            为什么要重建：长篇的「前情 / 伏笔 / 设定」是写作包的燃料。书稿是别处写的，这些燃料是空的—— 第 N+1
            章写出来就会忘掉前面埋过什么。重建一次，之后的逐章写作与结算就接得上了。
          </p>
        </>
      ) : (
        <EmptyState
          icon={<IconBook size={22} />}
          title="还没选择空间"
          action={<Button onClick={() => go('write', 'long')}>去我的书</Button>}
        >
          先在「我的书」选一本书（或新建一本），再把已有书稿接进来
        </EmptyState>
      )}
    </div>
  );
}

const GroupHead = ({ title, note }: { title: string; note: string }) => (
  <header className={styles.group}>
    <h2>{title}</h2>
    <p>{note}</p>
  </header>
);

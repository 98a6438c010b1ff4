import { OffShelf } from '../book/OffShelf';
import { Button } from '../widgets/Button';
import { intoView } from '../widgets/into-view';
import { Note } from '../widgets/Note';
import { TextLink } from '../widgets/TextLink';
import { BackfillSetupBody } from './BackfillSetupBody';
import { BatchSetupBody } from './BatchSetupBody';
import styles from './OneClickDrawer.module.css';
import { OneClickSetupBody } from './OneClickSetupBody';
import { useOneClick } from './one-click-store';
import type { RunSetup } from './use-run-setup';
import { NO_RUN_IN_CLOUD } from './use-run-setup';

/** The drawer of a book without a run: what to decide before one begins. */
export function SetupBody({ setup }: { setup: RunSetup }) {
  const { workspaceId, bookTitle, mode, isHosted, inCloud, profile, stats, profileState, starting, error } =
    setup;
  const form = { workspaceId, profile, disabled: starting };
  const open = (other: 'backfill' | 'batch') => useOneClick.getState().open(workspaceId, other);
  return (
    <div className={styles.body}>
      {!isHosted && (
        <Note tone="danger">
          {inCloud
            ? NO_RUN_IN_CLOUD
            : '这本书没有绑定到本机托管的文件夹，云端助手改不了它。先到「目录与托管」里接管这个空间。'}
        </Note>
      )}
      <OffShelf workspaceId={workspaceId} />
      {profileState === 'syncing' && <p className={styles.dim}>正在同步这本书的设置…</p>}
      {profileState === 'failed' && (
        <p className={styles.dim}>未能同步最新设置，这次会使用电脑上保存的设置。</p>
      )}
      {mode === 'oneclick' && stats !== null && stats.chapters >= 1 && (
        <Note>
          这本书已经在写了——用『补成长阶梯』接入更合适
          <TextLink onClick={() => open('backfill')}>补成长阶梯</TextLink>；要接着往下写，用
          <TextLink onClick={() => open('batch')}>按批连写</TextLink>
        </Note>
      )}
      {mode === 'batch' && (
        <BatchSetupBody {...form} form={setup.batch} plan={setup.batchPlan} stats={stats} />
      )}
      {mode === 'backfill' && <BackfillSetupBody {...form} form={setup.backfill} stats={stats} />}
      {mode === 'oneclick' && (
        <OneClickSetupBody
          {...form}
          form={setup.oneclick}
          bookTitle={bookTitle}
          planStep={stats?.planStep ?? 0}
          planTotal={stats?.planTotal ?? 9}
        />
      )}
      {error && (
        // The form is longer than its drawer, and the button that was pressed stands below both.
        <div key={error} ref={intoView}>
          <Note tone="danger">{error}</Note>
        </div>
      )}
    </div>
  );
}

export const SetupActions = ({ setup, onClose }: { setup: RunSetup; onClose: () => void }) => (
  <>
    <Button onClick={onClose}>关闭</Button>
    <Button
      variant="primary"
      disabled={!setup.canStart}
      title={setup.missing}
      onClick={() => void setup.start()}
    >
      {setup.starting ? '正在开始…' : setup.startLabel}
    </Button>
  </>
);

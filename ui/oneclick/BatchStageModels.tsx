import { StageModelPicker } from '../assistant/StageModelPicker';
import { leaveForSettings } from './one-click-store';
import styles from './SetupForm.module.css';

/** The stages of a chapter whose assistant the author may choose. */
const BATCH_STAGES = ['write', 'audit', 'revise', 'settle'] as const;

interface BatchStageModelsProps {
  workspaceId: string;
  disabled?: boolean;
  note?: string;
}

export const BatchStageModels = ({ workspaceId, disabled, note = '' }: BatchStageModelsProps) => (
  <section className={styles.part} aria-label="每一步用的助手">
    <h3>每一步用的助手</h3>
    <div className={styles.models}>
      {BATCH_STAGES.map((stage) => (
        <StageModelPicker
          key={stage}
          workspaceId={workspaceId}
          stage={stage}
          disabled={disabled}
          onAdd={leaveForSettings}
        />
      ))}
    </div>
    <p className={styles.dim}>
      审稿建议换一个和写手不同的助手：同一个助手的盲区一模一样。这就是本书「助手分工」里对应的几步，改一次到处都用它。
      {note}
    </p>
  </section>
);

import { StageModelPicker } from '../assistant/StageModelPicker';
import { WaitingForResult } from '../book/WaitingForResult';
import { grouped } from '../state/amounts';
import { Button } from '../widgets/Button';
import { IconZap } from '../widgets/icons';
import { Note } from '../widgets/Note';
import type { LoopProps } from './Loop';
import styles from './Loop.module.css';
import { Section } from './Section';

/** Hands the chapter to the assistant. */
export function WriteSection({ bench, showDraft }: LoopProps) {
  const { workspaceId, flow, hasDraft, words, writeBlock } = bench;
  const { awaiting, packBusy, pendingOriginal, targetWords } = flow;
  return (
    <Section
      step={2}
      title="交给 云端助手 写"
      hint={
        <>
          写入 <code>{flow.draftPath}</code>
        </>
      }
    >
      {workspaceId && (
        <StageModelPicker
          workspaceId={workspaceId}
          stage="write"
          label="写作用的助手"
          disabled={awaiting !== null || packBusy}
          note="手动选择会保存在本书的写作分工中；发送前还可以在助手窗口更换。"
        />
      )}
      {pendingOriginal && (
        <Note
          tone="danger"
          action={
            <Button size="sm" onClick={() => void flow.retryOriginal()}>
              重新保存助手原稿
            </Button>
          }
        >
          本章草稿已写入，但助手原稿保存失败，暂时无法用于学习作者偏好。
          {!pendingOriginal.savedLocally && '原稿只保留在当前页面，关闭后将无法恢复。'}
        </Note>
      )}
      {awaiting === 'write' ? (
        <WaitingForResult
          workspaceId={workspaceId}
          record={flow.asked}
          actions={
            <>
              <Button size="sm" onClick={() => void flow.settleWait()}>
                我已写完，立即检查
              </Button>
              <Button size="sm" variant="ghost" onClick={() => void flow.cancelWait()}>
                取消等待
              </Button>
            </>
          }
        >
          提示词已填进「云端协助 → 云端助手」。<b>在那边按发送</b>；云端助手 写完后，草稿会在这里自动出现。
        </WaitingForResult>
      ) : (
        <div className={styles.action}>
          <Button
            variant="primary"
            icon={<IconZap size={15} />}
            disabled={writeBlock !== ''}
            title={writeBlock || undefined}
            onClick={() => void flow.handoffWrite()}
          >
            {hasDraft ? '重写这一章' : '交给云端助手 写'}
          </Button>
          <p className={styles.dim}>
            {hasDraft ? (
              <>
                草稿已落地：<b>{grouped(words)}</b> 字（目标 {targetWords}）
              </>
            ) : (
              '发送仍由你按；云端助手 只会创建这一个文件，不会碰设定与台账。'
            )}
          </p>
        </div>
      )}
      {flow.confirmBar}
      {(hasDraft || awaiting === 'write') && (
        <div className={styles.action}>
          <p className={styles.dim}>
            {awaiting === 'write'
              ? '助手写完后，正文会出现在页面上方。'
              : awaiting
                ? '本章全文在页面上方；助手处理期间暂时只读。'
                : '本章全文在页面上方，也可以直接编辑。'}
          </p>
          <Button size="sm" variant="ghost" onClick={showDraft}>
            查看正文
          </Button>
        </div>
      )}
    </Section>
  );
}

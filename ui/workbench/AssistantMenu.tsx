import { IconChevronDown, IconSparkles } from '../widgets/icons';
import { MiniMenu } from '../widgets/MiniMenu';
import type { LoopProps } from './Loop';

const BUSY = '助手正在处理这一章';

/** Hands the open chapter to the assistant from beside its text. */
export function AssistantMenu({ bench, goTo }: Pick<LoopProps, 'bench' | 'goTo'>) {
  const { flow, hasDraft, writeBlock, auditBlock } = bench;
  const isBusy = flow.awaiting !== null;
  const write = () => {
    // The question before a rewrite stands under that step's button.
    if (hasDraft) goTo(2);
    void flow.handoffWrite();
  };
  return (
    <MiniMenu
      label={
        <>
          <IconSparkles size={14} /> 让助手 <IconChevronDown size={13} />
        </>
      }
      title="让云端助手写这一章、审稿，或按审稿意见修订"
      width={300}
      items={[
        {
          label: hasDraft ? '重写这一章…' : '写这一章',
          hint: isBusy ? BUSY : writeBlock || (hasDraft ? '先备份现在的正文' : '按本章意图和写作包'),
          disabled: isBusy || writeBlock !== '',
          onClick: write,
        },
        {
          label: flow.agentAudit ? '重新审稿' : '审稿',
          hint: !hasDraft ? '先有正文' : isBusy ? BUSY : auditBlock || '连续性、人设、伏笔、设定、节奏',
          disabled: !hasDraft || isBusy || auditBlock !== '',
          onClick: () => void flow.handoffAudit(),
        },
        {
          label: '按审稿意见修订…',
          hint: hasDraft ? '到 ④ 勾选要改的意见' : '先有正文',
          disabled: !hasDraft,
          onClick: () => goTo(3),
        },
      ]}
    />
  );
}

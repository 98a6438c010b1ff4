import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react';
import { useWriteWorkspace } from '../book/book-state';
import { UnreadableResult } from '../book/UnreadableResult';
import { WaitingForResult } from '../book/WaitingForResult';
import { grouped } from '../state/amounts';
import { toast } from '../state/app-store';
import { copyText } from '../state/copy-text';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { IconCheck, IconCopy, IconPlus, IconRobot } from '../widgets/icons';
import { SelectPopover } from '../widgets/SelectPopover';
import { TextArea } from '../widgets/TextArea';
import { hasProblem, type StyleOutputCheck } from './copy-check';
import styles from './Study.module.css';
import type { Study, StudyState } from './study-session';
import type { ReferenceBases } from './use-reference-bases';

const COPIED_MS = 1600;

interface StudyProps {
  study: Pick<Study<unknown>, 'probe' | 'askToRewrite' | 'stopWait' | 'setPrompt' | 'parse'>;
  state: StudyState<unknown>;
}

interface WaitBannerProps extends StudyProps {
  /** What the assistant is to write. */
  what: string;
  /** The button that reads the result later. */
  readLabel: string;
}

/** The assistant has the prompt; nothing else here has to wait for it. */
export function WaitBanner({ study, state, what, readLabel }: WaitBannerProps) {
  const { workspaceId } = useWriteWorkspace();
  if (!state.wait) return null;
  const { unreadable } = state.wait;
  if (unreadable) return <UnreadableResult reason={unreadable} onRewrite={study.askToRewrite} />;
  return (
    <WaitingForResult
      workspaceId={workspaceId}
      record={state.wait}
      actions={
        <>
          <Button size="sm" title="现在就去看一眼结果文件写好了没" onClick={() => void study.probe('manual')}>
            立即检查
          </Button>
          <Button
            size="sm"
            variant="ghost"
            title={`不再自动读回；助手那边跑完了仍可手动「${readLabel}」`}
            onClick={study.stopWait}
          >
            不等了
          </Button>
        </>
      }
    >
      等 云端助手 写好{what}（提示词已交给它，<b>按发送</b>执行）。 写好后<b>自动读回并解析</b>
      ，可以先去做别的。
    </WaitingForResult>
  );
}

interface CopyPromptProps {
  text: string;
  copied?: string;
  failed?: string;
}

export function CopyPrompt({
  text,
  copied = '提示词已复制',
  failed = '复制失败，请手动全选复制',
}: CopyPromptProps) {
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);
  const copy = async () => {
    const done = await copyText(text);
    setCopied(done);
    toast(done ? 'ok' : 'err', done ? copied : failed);
  };
  return (
    <Button
      icon={isCopied ? <IconCheck /> : <IconCopy />}
      disabled={!text.trim()}
      onClick={() => void copy()}
    >
      复制提示词
    </Button>
  );
}

interface PromptBoxProps extends StudyProps {
  onHand: () => void;
}

/** The prompt, which the author may change: what stands here is what the assistant gets. */
export const PromptBox = ({ study, state, onHand }: PromptBoxProps) => (
  <>
    <div className={styles.row}>
      <Button variant="primary" icon={<IconRobot />} disabled={!state.prompt.trim()} onClick={onHand}>
        交给云端助手
      </Button>
      <CopyPrompt text={state.prompt} />
      <span className={styles.dim}>{grouped(state.prompt.length)} 字符</span>
    </div>
    <TextArea
      aria-label="提示词"
      className={styles.long}
      rows={12}
      value={state.prompt}
      onChange={study.setPrompt}
    />
  </>
);

interface ResultHintProps {
  /** The assistant has the prompt. */
  isAsked: boolean;
  path: string;
  children?: ReactNode;
}

/** How a result gets here. */
export const ResultHint = ({ isAsked, path, children }: ResultHintProps) => (
  <p className={styles.dim}>
    {isAsked
      ? '提示词已交给助手，请在对话中选择助手并按发送；完成后会自动读回结果。也可以在下方直接粘贴。'
      : '如果还没有结果，请先回到上一步交给云端助手，在对话中选择助手并按发送；已有结果可以粘贴，或点击「读取」。'}
    结果文件：<code>{path}</code>。{children}
  </p>
);

interface PasteBoxProps extends StudyProps {
  placeholder: string;
  /** After the error's message. */
  advice?: string;
}

export const PasteBox = ({ study, state, placeholder, advice = '' }: PasteBoxProps) => (
  <TextArea
    aria-label="助手的结果"
    className={styles.paste}
    rows={8}
    placeholder={placeholder}
    error={state.error && state.error + advice}
    value={state.pasted}
    onChange={study.parse}
  />
);

/** For the element of a study that goes step by step: each step comes up with its beginning in view. */
export function useStepInView(step: string, active: boolean): RefObject<HTMLDivElement | null> {
  const study = useRef<HTMLDivElement>(null);
  const shown = useRef(step);
  useEffect(() => {
    if (!active || step === shown.current) return;
    shown.current = step;
    // As much of the step as there is room for, and at least the bar above it.
    study.current?.scrollIntoView({ block: 'nearest' });
    study.current?.firstElementChild?.scrollIntoView({ block: 'nearest' });
  }, [step, active]);
  return study;
}

interface BasePickerProps {
  bases: ReferenceBases;
  label: string;
  placeholder: string;
  /** Tells how many entries each base holds. */
  withCounts?: boolean;
}

export const BasePicker = ({ bases, label, placeholder, withCounts = false }: BasePickerProps) => (
  <div className={styles.row}>
    <span>{label}</span>
    <SelectPopover
      label={label}
      value={bases.baseId}
      placeholder={bases.unread || placeholder}
      options={bases.bases.map(({ id, name, entryCount }) => ({
        value: id,
        label: withCounts ? `${name} · ${entryCount} 条` : name,
      }))}
      onChange={bases.choose}
    />
    <Button icon={<IconPlus />} onClick={() => void bases.create()}>
      新建参考库
    </Button>
  </div>
);

export const VerdictBadge = ({ check }: { check: StyleOutputCheck | null | undefined }) => {
  if (!check) return null;
  return hasProblem(check) ? <Badge tone="warn">未通过校验</Badge> : <Badge tone="ok">已通过校验</Badge>;
};

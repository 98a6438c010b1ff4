import { describeNet } from '../../common/agent/net-state';
import { tail } from '../../common/text';
import { useAgentLive } from '../assistant/agent-live';
import { Spinner } from '../widgets/Spinner';
import { TextLink } from '../widgets/TextLink';
import { nextJob, type RunJob } from './job-run';
import styles from './LiveTail.module.css';

interface LiveTailProps {
  run: { readonly state: string; readonly chatId?: string | null; readonly jobs?: readonly RunJob[] };
  progress?: string;
  onOpenChat?: () => void;
}

const SHOWN = 200;
const WORKING = '等我一下，正在处理当前步骤…';
const QUEUED = '这本书的助手在忙别的，忙完就做这一步';

/** What the assistant is doing for a run, and the end of what it writes. */
export function LiveTail({ run: { state, chatId, jobs = [] }, progress, onOpenChat }: LiveTailProps) {
  const live = useAgentLive(({ lives }) => (chatId ? lives[chatId] : undefined));
  const net = useAgentLive(({ nets }) => (chatId ? nets[chatId] : undefined));
  if (state !== 'running') return null;
  const trouble = net && describeNet(net);
  const isQueued = nextJob({ jobs })?.isQueued;
  const text = !isQueued && tail(live?.text.trim() ?? '', SHOWN);
  const doing = isQueued ? QUEUED : progress || live?.progress || WORKING;
  return (
    <div className={styles.tail} role="status" aria-live="off">
      <div className={styles.head}>
        <Spinner />
        <b>{isQueued ? '排队中' : '助手正在做'}</b>
        <span className={styles.what} data-trouble={trouble ? true : undefined}>
          {trouble ? `${trouble.label} · ${trouble.detail}` : doing}
        </span>
        {chatId && onOpenChat && <TextLink onClick={onOpenChat}>在聊天里查看</TextLink>}
      </div>
      {text && <p className={styles.text}>{text}</p>}
    </div>
  );
}

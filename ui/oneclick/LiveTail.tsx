import { describeNet } from '../../common/agent/net-state';
import { useAgentLive } from '../assistant/agent-live';
import { Spinner } from '../widgets/Spinner';
import { TextLink } from '../widgets/TextLink';
import styles from './LiveTail.module.css';

interface LiveTailProps {
  run: { readonly state: string; readonly chatId?: string | null };
  progress?: string;
  onOpenChat?: () => void;
}

const SHOWN = 200;
const WORKING = '等我一下，正在处理当前步骤…';

/** What the assistant is doing for a run, and the end of what it writes. */
export function LiveTail({ run: { state, chatId }, progress, onOpenChat }: LiveTailProps) {
  const live = useAgentLive(({ lives }) => (chatId ? lives[chatId] : undefined));
  const net = useAgentLive(({ nets }) => (chatId ? nets[chatId] : undefined));
  if (state !== 'running') return null;
  const trouble = net && describeNet(net);
  const text = live?.text.trim().slice(-SHOWN);
  return (
    <div className={styles.tail} role="status" aria-live="off">
      <div className={styles.head}>
        <Spinner />
        <b>助手正在做</b>
        <span className={styles.what} data-trouble={trouble ? true : undefined}>
          {trouble ? `${trouble.label} · ${trouble.detail}` : progress || live?.progress || WORKING}
        </span>
        {chatId && onOpenChat && <TextLink onClick={onOpenChat}>在聊天里查看</TextLink>}
      </div>
      {text && <p className={styles.text}>{text}</p>}
    </div>
  );
}

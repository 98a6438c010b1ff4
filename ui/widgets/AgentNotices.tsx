import { type ReactNode, useSyncExternalStore } from 'react';
import { type AgentNetState, describeNet } from '../../common/agent/net-state';
import { fmtDuration, isProlonged } from '../state/agent-notices';
import styles from './AgentNotices.module.css';
import { Button } from './Button';
import { IconAlert, IconClock } from './icons';

interface NetProps {
  net: AgentNetState;
  /** Ticks once a second. */
  now: number;
}

/** The network trouble of a running turn, beside its name. */
export function NetChip({ net, now }: NetProps) {
  const { label, detail, tooltip } = describeNet(net, now);
  return (
    <span role="status" className={styles.chip} title={`${tooltip}\n${detail}`}>
      <i className={styles.dot} />
      {label}
    </span>
  );
}

interface NoticeProps {
  icon: ReactNode;
  title: string;
  role?: 'status' | 'alert';
  strong?: boolean;
  onStop?: () => void;
  children: ReactNode;
}

const Notice = ({ icon, title, role = 'status', strong = false, onStop, children }: NoticeProps) => (
  <div role={role} className={`${styles.notice} ${strong ? styles.strong : ''}`}>
    {icon}
    <div className={styles.text}>
      <b>{title}</b>
      {children}
    </div>
    {onStop && (
      <Button size="sm" onClick={onStop}>
        停止
      </Button>
    )}
  </div>
);

/** The network trouble of a running turn, in its own box; after a while it offers to stop. */
export function NetNotice({ net, now, onStop }: NetProps & { onStop?: () => void }) {
  const { label, detail } = describeNet(net, now);
  const prolonged = isProlonged(net, now);
  return (
    <Notice icon={<IconAlert />} title={label} strong={prolonged} onStop={prolonged ? onStop : undefined}>
      <p>{detail}</p>
      {prolonged && (
        <p>
          已持续 {fmtDuration(now - net.since)}
          仍未恢复。会继续自动重试；等不及的话，停止后换一个助手再试。
        </p>
      )}
    </Notice>
  );
}

interface StallNoticeProps {
  idleMs: number;
  /** The tool that still runs. */
  tool?: string;
  onStop?: () => void;
}

/** A running turn has been silent for long. */
export const StallNotice = ({ idleMs, tool, onStop }: StallNoticeProps) => (
  <Notice
    icon={<IconClock />}
    title={
      tool ? `「${tool}」已执行 ${fmtDuration(idleMs)}还没结束` : `已 ${fmtDuration(idleMs)}没有收到新内容`
    }
    onStop={onStop}
  >
    <p>
      {tool ? '耗时的命令可能是正常的，也可能卡住了。' : '助手服务可能卡住了。'}
      可以继续等待，或停止后重试。
    </p>
  </Notice>
);

function subscribeOnline(listener: () => void) {
  window.addEventListener('online', listener);
  window.addEventListener('offline', listener);
  return () => {
    window.removeEventListener('online', listener);
    window.removeEventListener('offline', listener);
  };
}

/** Shown while this computer has no network. */
export function OfflineBanner() {
  const online = useSyncExternalStore(subscribeOnline, () => navigator.onLine);
  if (online) return null;
  return (
    <Notice role="alert" icon={<IconAlert />} title="本机网络已断开">
      <p>
        云端助手连不上助手服务（本地助手除外）。网络恢复后，正在重试的请求会自动继续；已经失败的可以点「重试」。
      </p>
    </Notice>
  );
}

import { useEffect, useState } from 'react';
import type { Announcement } from '../../common/records/app';
import { BACKGROUND, invoke } from '../state/request';
import { readStored, writeStored } from '../state/storage';
import { IconButton } from '../widgets/IconButton';
import { IconAlert, IconCheck, IconClose } from '../widgets/icons';
import styles from './NoticeBanner.module.css';

const DISMISS_KEY = 'nimbra:dismissed-announcements';
const EVERY_MS = 60_000;

const RANK: Readonly<Record<string, number>> = { critical: 3, warning: 2, info: 1 };
const rankOf = ({ level }: Announcement) => RANK[level] ?? 0;

/** The announcement to show: the weightiest one that was not closed, in the service's order. */
export function topAnnouncement(
  items: readonly Announcement[],
  dismissed: readonly string[],
): Announcement | null {
  const open = items.filter(({ id }) => !dismissed.includes(id));
  return open.sort((a, b) => rankOf(b) - rankOf(a))[0] ?? null;
}

function dismissedIds(): readonly string[] {
  try {
    const ids: unknown = JSON.parse(readStored(DISMISS_KEY) ?? '[]');
    return Array.isArray(ids) ? ids : [];
  } catch {
    return [];
  }
}

function useAnnouncements(): readonly Announcement[] {
  const [items, setItems] = useState<readonly Announcement[]>([]);
  useEffect(() => {
    let shown = true;
    const refresh = () =>
      invoke('app:announcements', undefined, BACKGROUND).then(
        (answer) => shown && setItems(answer.items),
        () => {},
      );
    const whenVisible = () => {
      if (!document.hidden) void refresh();
    };
    void refresh();
    const timer = setInterval(whenVisible, EVERY_MS);
    document.addEventListener('visibilitychange', whenVisible);
    return () => {
      shown = false;
      clearInterval(timer);
      document.removeEventListener('visibilitychange', whenVisible);
    };
  }, []);
  return items;
}

/** What the service announces to everybody, until it is closed. */
export function NoticeBanner() {
  const items = useAnnouncements();
  const [dismissed, setDismissed] = useState(dismissedIds);
  const notice = topAnnouncement(items, dismissed);
  if (!notice) return null;

  const dismiss = () => {
    const ids = [...dismissed, notice.id];
    setDismissed(ids);
    writeStored(DISMISS_KEY, JSON.stringify(ids));
  };
  const critical = notice.level === 'critical';
  return (
    <div className={styles.notice} data-critical={critical} role="status">
      {critical ? <IconAlert /> : <IconCheck />}
      <p className={styles.text}>
        <b>{notice.title}</b>
        {notice.content}
      </p>
      <IconButton label="关闭公告" size="sm" onClick={dismiss}>
        <IconClose size={14} />
      </IconButton>
    </div>
  );
}

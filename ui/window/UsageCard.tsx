import { useEffect, useRef, useState } from 'react';
import type { TrafficToday, UsageToday } from '../../common/records/usage';
import { fmtPoints } from '../state/amounts';
import { useApp } from '../state/app-store';
import { onBackOnline } from '../state/back-online';
import { BACKGROUND, invoke } from '../state/request';
import { IconHardDrive } from '../widgets/icons';
import styles from './UsageCard.module.css';

const EVERY_MS = 60_000;

/** Asks again and again while the card is shown, and at once when `restart` changes; a failure keeps the last reading. */
function useReading<Reading>(ask: () => Promise<Reading>, restart = ''): Reading | null {
  const [reading, setReading] = useState<Reading | null>(null);
  const latest = useRef(ask);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `restart` is there to ask again.
  useEffect(() => {
    let shown = true;
    const read = () =>
      latest.current().then(
        (answer) => shown && setReading(answer),
        () => {},
      );
    void read();
    const timer = setInterval(read, EVERY_MS);
    const end = onBackOnline(read);
    return () => {
      shown = false;
      clearInterval(timer);
      end();
    };
  }, [restart]);
  return reading;
}

/** How much of today's allowance is used. */
export const UsageCard = () => (
  <section className={styles.card} aria-label="今日用量">
    <h2 className={styles.title}>
      <IconHardDrive size={13} />
      今日传输流量
    </h2>
    <TrafficMeter />
    <UsageMeter />
  </section>
);

function TrafficMeter() {
  // A sync run that ends has moved bytes: the reading follows it.
  const phases = useApp(({ statusByWs }) =>
    Object.values(statusByWs)
      .map(({ phase }) => phase)
      .join(),
  );
  const today = useReading<TrafficToday>(() => invoke('traffic:today', {}, BACKGROUND), phases);
  const { percent, fill } = shownShare(today);
  return (
    <>
      <div className={styles.track} aria-hidden>
        <div className={styles.fill} style={{ width: `${fill}%` }} />
      </div>
      <p className={styles.row}>
        <span>{today ? `${fmtTraffic(today.chargedBytes)} / ${limitText(today)}` : '—'}</span>
        <span>{today?.unlimited ? '' : `${percent}%`}</span>
      </p>
    </>
  );
}

const limitText = ({ unlimited, limitBytes }: TrafficToday) => (unlimited ? '不限' : fmtTraffic(limitBytes));

type Share = Pick<TrafficToday, 'chargedBytes' | 'limitBytes' | 'unlimited'>;

/** The share of the allowance in percent, and how much of the bar is filled: a little is still seen. */
export function shownShare(today: Share | null): { percent: number; fill: number } {
  if (!today) return { percent: 0, fill: 0 };
  const { chargedBytes, limitBytes, unlimited } = today;
  const limited = !unlimited && limitBytes > 0;
  const percent = limited ? Math.min(100, Math.round((chargedBytes / limitBytes) * 100)) : 0;
  return { percent, fill: chargedBytes > 0 ? Math.max(2, percent) : 0 };
}

export function fmtTraffic(bytes: number): string {
  if (bytes >= 1e9) return `${(bytes / 1e9).toFixed(2)} GB`;
  if (bytes >= 1e6) return `${(bytes / 1e6).toFixed(1)} MB`;
  return `${Math.round(bytes / 1e3)} KB`;
}

function UsageMeter() {
  const today = useReading<UsageToday>(() => invoke('agent:usage-today', {}, BACKGROUND));
  const left = today && (today.unlimited ? '不限' : fmtPoints(today.remainingCny));
  return (
    <dl className={styles.points}>
      <dt>今日消耗积分</dt>
      <dd>{today ? fmtPoints(today.costCny) : '—'}</dd>
      <dt>今日剩余积分</dt>
      <dd>{left ?? '—'}</dd>
    </dl>
  );
}

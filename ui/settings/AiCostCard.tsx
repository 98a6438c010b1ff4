import { messageOf } from '../../common/errors';
import type { UsageDay, UsageToday } from '../../common/records/usage';
import { fmtPoints, resetHint } from '../state/amounts';
import { BACKGROUND, invoke } from '../state/request';
import { Card } from '../widgets/Card';
import { UsageBar } from './UsageBar';
import styles from './usage.module.css';
import { pointsShare, sixDaysAgo } from './usage-texts';
import { useLoad } from './use-load';

/** The points that the cloud assistant used today, and in the last seven days. */
export function AiCostCard() {
  const { data: today, error } = useLoad(() => invoke('agent:usage-today', {}, BACKGROUND));
  const { data: days } = useLoad(() =>
    invoke('agent:usage-daily', { from: sixDaysAgo(Date.now()) }, BACKGROUND),
  );
  return (
    <Card
      title="今日云端助手额度"
      hint={`云端助手按实际用量计价，从每日额度中扣除，${resetHint(today?.resetAtUtc)}`}
    >
      {error !== null && <p role="alert">读取失败：{messageOf(error)}</p>}
      {today && <Today today={today} />}
      {Array.isArray(days) && days.length > 0 && <DayTable days={days} />}
    </Card>
  );
}

const count = (value = 0) => value.toLocaleString();

function Today({ today }: { today: UsageToday }) {
  const { costCny, limitCny, remainingCny, unlimited, tokensIn, tokensOut, cacheRead } = today;
  const left = unlimited ? '今日额度不限' : `剩余 ${fmtPoints(remainingCny)}`;
  return (
    <>
      <p className={styles.used}>
        已用 {fmtPoints(costCny)}
        {unlimited ? '（额度不限）' : ` / ${fmtPoints(limitCny)}`}
      </p>
      <p className={styles.note}>
        {left} · 输入 {count(tokensIn)} / 输出 {count(tokensOut)} / 缓存命中 {count(cacheRead)} tokens
      </p>
      {!unlimited && <UsageBar label="今日已用额度" percent={pointsShare(today)} />}
      <p className={styles.note}>并发进行中的请求在结束时才结算，已用积分可能略微超出额度。</p>
    </>
  );
}

const DayTable = ({ days }: { days: readonly UsageDay[] }) => (
  <table className={styles.days}>
    <thead>
      <tr>
        <th scope="col">日期</th>
        <th scope="col">消耗积分</th>
        <th scope="col">调用</th>
        <th scope="col">tokens（入 / 出）</th>
      </tr>
    </thead>
    <tbody>
      {days.map(({ periodDate, costCny, calls, tokensIn, tokensOut }) => (
        <tr key={periodDate}>
          <td>{periodDate}</td>
          <td>{fmtPoints(costCny)}</td>
          <td>{calls}</td>
          <td>
            {count(tokensIn)} / {count(tokensOut)}
          </td>
        </tr>
      ))}
    </tbody>
  </table>
);

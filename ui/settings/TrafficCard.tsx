/*
 * Loads today's traffic and shows the used bytes, the rate and, if there is a limit, a bar with
 * the share used.
 */
import { messageOf } from '../../common/errors';
import { resetHint } from '../state/amounts';
import { BACKGROUND, invoke } from '../state/request';
import { Card } from '../widgets/Card';
import { UsageBar } from './UsageBar';
import styles from './usage.module.css';
import { fmtTrafficBytes, trafficRateText, trafficShare } from './usage-texts';
import { useLoad } from './use-load';

/** What other devices moved through the service today. */
export function TrafficCard() {
  // Until the answer is there the card has only its title and hint, and the reset time goes into
  // the hint as undefined. An unlimited account gets a text in place of the limit and no bar.
  const { data: today, error } = useLoad(() => invoke('traffic:today', {}, BACKGROUND));
  return (
    <Card
      title="今日传输流量"
      hint={`文件只保存在主设备上；其他设备查看、保存文件或云端助手读写时经服务端中转，按字节计流量，${resetHint(today?.resetAtUtc)}`}
    >
      {error !== null && <p role="alert">读取失败：{messageOf(error)}</p>}
      {today && (
        <>
          <p className={styles.used}>
            已用 {fmtTrafficBytes(today.chargedBytes)}
            {today.unlimited ? '（不限）' : ` / ${fmtTrafficBytes(today.limitBytes)}`}
          </p>
          <p className={styles.note}>{trafficRateText(today)}</p>
          {!today.unlimited && <UsageBar label="今日已用流量" percent={trafficShare(today)} />}
        </>
      )}
    </Card>
  );
}

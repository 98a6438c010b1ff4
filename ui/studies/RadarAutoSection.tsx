import { localTime } from '../state/time';
import { Button } from '../widgets/Button';
import { Card } from '../widgets/Card';
import { Checkbox } from '../widgets/Checkbox';
import { Note } from '../widgets/Note';
import { Seg } from '../widgets/Seg';
import type { RadarInput } from './radar';
import styles from './Study.module.css';
import type { useRadarAuto } from './use-radar-auto';

const AUTO_CADENCES = [6, 12, 24, 72].map((hours) => ({
  value: hours,
  label: hours === 72 ? '每 3 天' : `每 ${hours} 小时`,
}));

interface RadarAutoSectionProps {
  auto: ReturnType<typeof useRadarAuto>;
  input: RadarInput;
  isHosted: boolean;
}

export function RadarAutoSection({ auto, input, isHosted }: RadarAutoSectionProps) {
  const { available, enabled, cadenceHours, lastScanAt, saving } = auto.view;
  // A change is saved together with the rest of the setting, which has to be known.
  const isLocked = saving || available === null;
  if (available === false) {
    return (
      <Note>
        <div className={styles.row}>
          暂时读不到自动扫描设置，请检查网络；服务端需要支持 V077。
          <Button size="sm" onClick={() => void auto.load()}>
            重试读取
          </Button>
        </div>
      </Note>
    );
  }
  return (
    <Card>
      <div className={styles.pane}>
        <Checkbox
          label="自动扫描"
          checked={enabled}
          disabled={isLocked}
          onChange={(next) => void auto.save({ enabled: next }, input)}
        >
          <b>自动扫描</b>
          （默认关闭）：按下面的节奏，服务端自动把一次雷达调研派给这台电脑的云端助手，不用按发送。
          结果与手动扫描一样落在「选题雷达/」，历史里回看；电脑关着就等上线后补跑。
        </Checkbox>
        <div className={styles.row}>
          <Seg
            label="扫描节奏"
            value={cadenceHours}
            options={AUTO_CADENCES}
            disabled={isLocked}
            onChange={(hours) => void auto.save({ cadenceHours: hours }, input)}
          />
          {enabled && (
            <Button disabled={isLocked} onClick={() => void auto.save({}, input)}>
              保存扫描偏好
            </Button>
          )}
        </div>
        <p className={styles.dim}>
          {available === null && '读取中…'}
          {available && lastScanAt && `上次自动扫描：${localTime(lastScanAt)}`}
          {available && !lastScanAt && '还没有自动扫描过：开启后最迟一个节奏内跑第一轮'}
          {enabled && ' · 改完表单后请保存扫描偏好'}
        </p>
        {enabled && !isHosted && <Note>这个空间不由本机托管，自动扫描跑不了</Note>}
      </div>
    </Card>
  );
}

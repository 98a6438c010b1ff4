import { RADAR_MAX } from '../../common/jobs/marker';
import { Checkbox } from '../widgets/Checkbox';
import { Disclosure } from '../widgets/Disclosure';
import { Seg } from '../widgets/Seg';
import { SelectPopover } from '../widgets/SelectPopover';
import { TextArea } from '../widgets/TextArea';
import { TextField } from '../widgets/TextField';
import radar from './Radar.module.css';
import { CHANNELS, PLATFORMS, type RadarInput } from './radar';
import styles from './Study.module.css';

interface RadarFormProps {
  input: RadarInput;
  onChange: (patch: Partial<RadarInput>) => void;
}

const optionsOf = (values: readonly string[]) => values.map((value) => ({ value, label: value }));
const COUNTS = [3, 4, 5, 6, 8].map((value) => ({ value, label: `${value} 个` }));

const LINES = [
  { field: 'genres', label: '想写的方向 / 偏好题材', placeholder: '例如：都市异能、慢热悬疑、轻喜剧风格' },
  { field: 'readers', label: '目标读者', placeholder: '例如：25–35 岁通勤读者' },
  { field: 'length', label: '篇幅与更新节奏', placeholder: '例如：200 万字内，日更 6000' },
  { field: 'avoid', label: '红线（不想写 / 不能写）', placeholder: '例如：不写穿越、不写后宫' },
  { field: 'ideas', label: '已有灵感', placeholder: '零散的点子也可以' },
] as const;

export const RadarForm = ({ input, onChange }: RadarFormProps) => (
  <section className={styles.pane} aria-label="雷达偏好">
    <div className={radar.choices}>
      <div>
        <span className={styles.label}>目标平台</span>
        <SelectPopover
          label="目标平台"
          value={input.platform}
          options={optionsOf(PLATFORMS)}
          onChange={(platform) => onChange({ platform })}
        />
      </div>
      <div>
        <span className={styles.label}>频道</span>
        <Seg
          label="频道"
          value={input.channel}
          options={optionsOf(CHANNELS)}
          onChange={(channel) => onChange({ channel })}
        />
      </div>
      <div>
        <span className={styles.label}>候选数</span>
        <Seg label="候选数" value={input.count} options={COUNTS} onChange={(count) => onChange({ count })} />
      </div>
    </div>
    <div className={radar.fields}>
      {LINES.map(({ field, label, placeholder }) => (
        <TextField
          key={field}
          label={label}
          placeholder={placeholder}
          maxLength={RADAR_MAX[field]}
          value={input[field]}
          onChange={(value) => onChange({ [field]: value })}
        />
      ))}
    </div>
    <Disclosure summary="粘贴你看到的榜单 / 热评 / 热词（可选，最有用的一项）">
      <TextArea
        aria-label="榜单、热评与热词"
        className={styles.long}
        rows={6}
        placeholder="把你自己在平台上看到的榜单标题、分类热词、读者评论贴在这里。云端助手 没有联网时，它的判断就靠这些。"
        value={input.material}
        onChange={(material) => onChange({ material })}
      />
    </Disclosure>
    <Checkbox checked={input.allowWeb} onChange={(allowWeb) => onChange({ allowWeb })}>
      允许 云端助手 联网检索（要求它写来源链接；联网失败会如实说明，不会编榜单）
    </Checkbox>
  </section>
);

import * as icons from '../widgets/icons';
import { MarkdownView } from '../widgets/MarkdownView';
import styles from './Gallery.module.css';
import { Sample, Section } from './Sample';

const COLOURS = [
  'bg',
  'surface',
  'surface-raised',
  'surface-sunken',
  'line',
  'line-strong',
  'line-control',
  'text',
  'text-2',
  'text-3',
  'accent',
  'accent-soft',
  'danger',
  'danger-soft',
  'warn',
  'warn-soft',
  'ok',
  'ok-soft',
  'hue-0',
  'hue-1',
  'hue-2',
  'hue-3',
  'hue-4',
  'hue-5',
];

const PROSE = `## 第三章 雨夜归人

檐下的灯笼晃了两晃，终于还是灭了。沈砚之收起伞，**没有急着敲门**——他听见屋里有人在翻书，一页，又一页，翻得很慢。
“你若再不进来，”屋里的人说，“茶就凉了。”

> 伏笔：灭掉的灯笼在第十二章再亮起。

- 人物：沈砚之、阿蘅
- 地点：[临江旧宅](https://example.com)

| 线索 | 埋下 | 收回 |
|---|---|---|
| 灯笼 | 第 3 章 | 第 12 章 |
| 半块玉佩 | 第 5 章 | \`待定\` |`;

export const Look = () => (
  <Section title="颜色、文字与图标">
    <Sample title="颜色变量" wide stack>
      <div className={styles.swatches}>
        {COLOURS.map((name) => (
          <span key={name} className={styles.swatch}>
            <i style={{ background: `var(--${name})` }} />
            {name}
          </span>
        ))}
      </div>
    </Sample>
    <Sample title="MarkdownView" wide stack>
      <MarkdownView source={PROSE} />
    </Sample>
    <Sample title="图标" wide stack>
      <div className={styles.icons}>
        {Object.entries(icons).map(([name, Icon]) => (
          <span key={name}>
            <Icon size={18} />
            {name.slice('Icon'.length)}
          </span>
        ))}
      </div>
    </Sample>
  </Section>
);

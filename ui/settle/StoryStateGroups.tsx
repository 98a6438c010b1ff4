import { THRILL_LEVEL_LABEL } from '../book/ledgers';
import type { SettleResult } from '../book/settlement';
import { ADVANCE_LABEL } from '../book/summary';
import type { GrowthPart } from './evidence';
import { ReviewGroup, ReviewItem } from './ReviewParts';
import styles from './SettleReviewPanel.module.css';

type GrowthChoice = Readonly<Record<GrowthPart, boolean>>;

interface StoryStateGroupsProps {
  result: SettleResult;
  growth: GrowthChoice;
  disabled: boolean;
  onGrowth: (growth: GrowthChoice) => void;
}

const listed = (items: readonly string[]) => items.join('、') || '无';

function factsOf({ progress, characterStates, openLoops, mood }: SettleResult): string[] {
  return [
    ...(progress ? [`主线：${ADVANCE_LABEL[progress.advance]} · ${progress.note}`] : []),
    ...characterStates.map(({ name, location, condition, goal, knows, relation }) => {
      const changes = [location, condition, goal, knows, relation].filter(Boolean).join('｜');
      return `人物：${name} · ${changes}`;
    }),
    ...openLoops.map((loop) => `未了结：${loop}`),
    ...(mood ? [`情绪：${mood.tone}·${THRILL_LEVEL_LABEL[mood.level]} · ${mood.note}`] : []),
  ];
}

/** Where the story stands after the chapter, and how far its protagonist has come. */
export function StoryStateGroups({ result, growth, disabled, onGrowth }: StoryStateGroupsProps) {
  const facts = factsOf(result);
  const grown = result.growth;
  const itemOf = (part: GrowthPart) => ({
    disabled,
    checked: growth[part],
    onToggle: () => onGrowth({ ...growth, [part]: !growth[part] }),
  });
  return (
    <>
      {facts.length > 0 && (
        <ReviewGroup title="本章故事状态" note="随摘要一起保存">
          <ul className={styles.facts}>
            {facts.map((fact) => (
              <li key={fact}>{fact}</li>
            ))}
          </ul>
        </ReviewGroup>
      )}
      {grown && (
        <ReviewGroup title="成长" note="阶段编号按成长阶梯核对；可逐项取消">
          <ReviewItem title="位置变化" {...itemOf('positions')}>
            {Object.entries(grown.positions)
              .map(([axis, stage]) => `${axis}=${stage}`)
              .join(' · ') || '无'}
          </ReviewItem>
          {grown.breakthrough && (
            <ReviewItem
              title={`突破：${grown.breakthrough.from}→${grown.breakthrough.to}`}
              {...itemOf('breakthrough')}
            >
              铺垫：{grown.breakthrough.foreshadowed ? '是' : '否'} · 代价：
              {grown.breakthrough.cost || '未写'}
            </ReviewItem>
          )}
          <ReviewItem title="资源" {...itemOf('resources')}>
            得 {listed(grown.resources.gain)} · 失 {listed(grown.resources.spend)} · 持有{' '}
            {listed(grown.resources.hold)}
          </ReviewItem>
        </ReviewGroup>
      )}
    </>
  );
}

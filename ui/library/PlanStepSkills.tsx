import { useState } from 'react';
import { useBookProfile } from '../book/book-state';
import { Chip, ChipGroup } from '../widgets/Chip';
import { Disclosure } from '../widgets/Disclosure';
import { AutoSkillsToggle } from './AutoSkillsToggle';
import styles from './PlanStepSkills.module.css';
import { boundSkillKeys, isBindingTarget, loadPlanSkillsOff, savePlanSkillsOff } from './skill-binding';

export const BUILTIN_SKILL_NAMES: Readonly<Record<string, string>> = {
  'novel-character-persona': '衡镜·小说角色人格研究',
  'novel-market-positioning': 'vize·选题与开书定位',
  'novel-opening-hook': 'vize·开篇与钩子设计',
  'novel-outline-pacing': 'vize·主线卷纲与节奏',
  'novel-character-ensemble': 'vize·人物群像与关系',
  'novel-revision-audit': 'vize·章节自检与最小改稿',
};

interface PlanStepSkillsProps {
  workspaceId: string;
  planId: string;
  stepKey: string;
  /** The user's own skills. */
  skills: readonly { readonly id: string; readonly skillKey: string; readonly name: string }[];
  /** Ids of the skills that were chosen for the book by hand. */
  appliedSkillIds: readonly string[];
  disabled?: boolean;
}

/** Which writing methods a plan step brings along by itself, and the way to leave one out. */
export function PlanStepSkills(props: PlanStepSkillsProps) {
  // What was removed belongs to one plan: another plan reads its own.
  return <StepSkills key={`${props.workspaceId}\n${props.planId}`} {...props} />;
}

function StepSkills({
  workspaceId,
  planId,
  stepKey,
  skills,
  appliedSkillIds,
  disabled,
}: PlanStepSkillsProps) {
  const [{ autoSkillsOff }] = useBookProfile(workspaceId);
  const [removed, setRemoved] = useState(() => loadPlanSkillsOff(workspaceId, planId));
  const keys = isBindingTarget(stepKey) ? boundSkillKeys(stepKey) : [];
  if (keys.length === 0) return null;

  const nameOf = (key: string) =>
    skills.find(({ skillKey }) => skillKey === key)?.name ?? BUILTIN_SKILL_NAMES[key] ?? key;
  const kept = keys.filter((key) => !removed.includes(key));
  const summary = autoSkillsOff ? '已关闭' : kept.map(nameOf).join('、') || '这一步都取消了';

  const toggle = (key: string) => {
    const next = removed.includes(key) ? removed.filter((each) => each !== key) : [...removed, key];
    setRemoved(next);
    savePlanSkillsOff(workspaceId, planId, next);
  };

  return (
    <Disclosure summary={`本步自动带上的写作方法：${summary}`}>
      <p className={styles.note}>
        按本步用途自动带上栖墨内置的 Skill（不用手选）。取消的那个，这份规划后面的步骤也不带；已经在上面「本书
        Skills」里手选的，不会重复带。
      </p>
      {!autoSkillsOff && (
        <ChipGroup label="写作方法">
          {keys.map((key) => {
            const state = skills.some(({ id, skillKey }) => skillKey === key && appliedSkillIds.includes(id))
              ? { mark: '（已手选）', title: '已在「本书 Skills」里手选，随规划带上', picked: true }
              : removed.includes(key)
                ? { mark: '（已取消）', title: '点一下重新带上' }
                : { mark: ' ×', title: '点一下取消' };
            return (
              <Chip
                key={key}
                pressed={!removed.includes(key)}
                title={state.title}
                disabled={disabled || state.picked}
                onClick={() => toggle(key)}
              >
                {nameOf(key)}
                {state.mark}
              </Chip>
            );
          })}
        </ChipGroup>
      )}
      <AutoSkillsToggle workspaceId={workspaceId} scope="plan" disabled={disabled} />
    </Disclosure>
  );
}

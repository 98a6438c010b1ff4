/** The two tables of a plan. */

import type { ReactNode } from 'react';
import { MAX_PLAN_HOOKS, MAX_PLAN_THRILLS } from '../book/plan-rows';
import { usePlanPresets } from '../library/plan-presets';
import { Button } from '../widgets/Button';
import { IconPlus } from '../widgets/icons';
import { HookCard } from './HookCard';
import styles from './HookPlan.module.css';
import { ThrillKinds, ThrillRow } from './ThrillRow';
import type { HookPlanView } from './use-hook-plan';

interface SectionProps {
  title: string;
  note: string;
  count: number;
  max: number;
  addLabel: string;
  onAdd: () => void;
  children: ReactNode;
}

const Section = ({ title, note, count, max, addLabel, onAdd, children }: SectionProps) => (
  <section className={styles.section} aria-label={title}>
    <header>
      <h3>{title}</h3>
      <p>{note}</p>
      <span>
        {count} / {max}
      </span>
    </header>
    <ul className={styles.cards}>{children}</ul>
    <Button icon={<IconPlus size={15} />} disabled={count >= max} onClick={onAdd}>
      {addLabel}
    </Button>
  </section>
);

export function HookSection({ plan: { hooks }, issueLevelByKey, session }: HookPlanView) {
  const { hooks: ideas } = usePlanPresets();
  return (
    <Section
      title="伏笔计划"
      note="先想「读者会好奇什么」，再定哪一章埋、哪一章收"
      count={hooks.length}
      max={MAX_PLAN_HOOKS}
      addLabel="加一条伏笔"
      onAdd={session.addHook}
    >
      {hooks.map((hook) => (
        <HookCard
          key={hook.key}
          hook={hook}
          level={issueLevelByKey.get(hook.key)}
          ideas={ideas}
          onChange={(patch) => session.patchHook(hook.key, patch)}
          onRemove={() => session.removeHook(hook.key)}
        />
      ))}
    </Section>
  );
}

export const ThrillSection = ({ plan: { thrills }, issueLevelByKey, session }: HookPlanView) => (
  <Section
    title="爽点计划"
    note="每卷排 3–5 个重点爽点；前 10 章里最好就有一个"
    count={thrills.length}
    max={MAX_PLAN_THRILLS}
    addLabel="加一个爽点"
    onAdd={session.addThrill}
  >
    <ThrillKinds />
    {thrills.map((thrill) => (
      <ThrillRow
        key={thrill.key}
        thrill={thrill}
        level={issueLevelByKey.get(thrill.key)}
        onChange={(patch) => session.patchThrill(thrill.key, patch)}
        onRemove={() => session.removeThrill(thrill.key)}
      />
    ))}
  </Section>
);

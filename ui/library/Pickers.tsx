/** The shared pickers with this library behind them. */

import type { ComponentProps } from 'react';
import { GenreRulesToggle as GenreRules } from './GenreRulesToggle';
import { GENRE_LABELS, genreProfileOf } from './genres';
import { PlanStepSkills as StepSkills } from './PlanStepSkills';
import { PromptVariantRow as VariantRow } from './PromptVariantRow';
import { unitVariants, usePromptLibrary } from './prompt-units';
import { boundSkillKeys, isBindingTarget, loadPlanSkillsOff, savePlanSkillsOff } from './skill-binding';

const GENRES = { genreNames: GENRE_LABELS, genreProfileOf };

const STEP_SKILLS = {
  boundSkillKeys: (stepKey: string) => (isBindingTarget(stepKey) ? boundSkillKeys(stepKey) : []),
  loadPlanSkillsOff,
  savePlanSkillsOff,
};

/** Whether a book is written by the rules of its genre. */
export const GenreRulesToggle = (props: Omit<ComponentProps<typeof GenreRules>, 'library'>) => (
  <GenreRules {...props} library={GENRES} />
);

/** Which writing methods a plan step brings along by itself. */
export const PlanStepSkills = (props: Omit<ComponentProps<typeof StepSkills>, 'library'>) => (
  <StepSkills {...props} library={STEP_SKILLS} />
);

/** Which wording of a prompt a book uses; nothing while the service publishes no other. */
export function PromptVariantRow(props: Omit<ComponentProps<typeof VariantRow>, 'variants'>) {
  const library = usePromptLibrary();
  return <VariantRow {...props} variants={unitVariants(library, props.unit.key)} />;
}

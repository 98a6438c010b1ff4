import { StageModelPicker } from '../assistant/StageModelPicker';
import { AutoSkillsToggle } from '../library/AutoSkillsToggle';
import { GenreRulesToggle } from '../library/GenreRulesToggle';
import { defaultPlanPresetFor } from '../library/plan-presets';
import { leaveForSettings } from './one-click-store';

interface PlanAssistantProps {
  workspaceId: string;
  /** The direction that the author has chosen; one that came with the genre changes with it. */
  presetId: string;
  onPresetChange: (presetId: string) => void;
  /** What the author should know of the choice of an assistant. */
  note: string;
  disabled: boolean;
}

/** Who plans the book, and by which methods and rules. */
export const PlanAssistant = ({
  workspaceId,
  presetId,
  onPresetChange,
  note,
  disabled,
}: PlanAssistantProps) => (
  <>
    <AutoSkillsToggle workspaceId={workspaceId} scope="plan" disabled={disabled} />
    <GenreRulesToggle
      workspaceId={workspaceId}
      scope="plan"
      picker
      disabled={disabled}
      onGenreChange={(before, after) => {
        if (presetId === defaultPlanPresetFor(before)) onPresetChange(defaultPlanPresetFor(after));
      }}
    />
    <StageModelPicker
      workspaceId={workspaceId}
      stage="plan"
      label="这一次用的助手"
      note={note}
      onAdd={leaveForSettings}
      disabled={disabled}
    />
  </>
);

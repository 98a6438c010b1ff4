import type { WorkspaceListItem, WorkspacePatch } from '../../common/records/workspace';

export interface SettingsForm {
  readonly name: string;
  readonly description: string;
  /** One pattern a line. */
  readonly excludes: string;
  readonly agentEnabled: boolean;
  /** Empty: the space keeps the template that it has. */
  readonly promptId: string;
}

type Settings = Pick<WorkspaceListItem, 'name' | 'description' | 'excludePatterns' | 'agentEnabled'>;

export const formOf = ({ name, description, excludePatterns, agentEnabled }: Settings): SettingsForm => ({
  name,
  description: description ?? '',
  excludes: (excludePatterns ?? []).join('\n'),
  agentEnabled,
  promptId: '',
});

const patternsOf = (text: string): string[] =>
  text
    .split(/\r\n|\r|\n/)
    .map((line) => line.trim())
    .filter((line) => line !== '');

/** Only what the user changed; the order of the patterns counts. */
export function settingsPatch(before: Settings, form: SettingsForm): WorkspacePatch {
  const name = form.name.trim();
  const description = form.description.trim();
  const excludePatterns = patternsOf(form.excludes);
  const listed = before.excludePatterns ?? [];
  const samePatterns =
    excludePatterns.length === listed.length &&
    excludePatterns.every((pattern, at) => pattern === listed[at]);
  return {
    ...(name !== before.name && { name }),
    ...(description !== (before.description ?? '') && { description }),
    ...(!samePatterns && { excludePatterns }),
    ...(form.agentEnabled !== before.agentEnabled && { agentEnabled: form.agentEnabled }),
    ...(form.promptId && { agentDefaultPromptId: form.promptId }),
  };
}

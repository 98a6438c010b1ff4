import { PATH_FIELDS } from '../../../../common/agent/live';

/**
 * Which tools touch files and where their calls name them. One table for the guard, which runs as a program of its
 * own, and for the list of a turn's changed files: what one misses, the other would report wrongly.
 */
export const TOOL_TARGETS = {
  writeTools: ['write', 'edit', 'multiedit', 'notebookedit', 'applypatch', 'delete', 'move', 'rename'],
  readTools: ['read', 'glob', 'grep', 'ls', 'list', 'notebookread'],
  webTools: ['WebFetch', 'WebSearch'],
  pathFields: PATH_FIELDS,
  /** The lines of a patch that name a file. */
  patchPath: String.raw`^\*\*\* (?:Add File|Update File|Delete File|Move to): (.+)$`,
} as const;

export type ToolTargets = typeof TOOL_TARGETS;

export const isWriteTool = (name: string): boolean =>
  (TOOL_TARGETS.writeTools as readonly string[]).includes(name.toLowerCase());

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** Every path that a tool call names, as the call wrote it, in the order in which the guard checks them. */
export function targetsOf(input: Readonly<Record<string, unknown>>): string[] {
  const patch = [input.patch, input.input].find(isText) ?? '';
  const patched = [...patch.matchAll(new RegExp(TOOL_TARGETS.patchPath, 'gm'))].map((line) =>
    line[1]!.trim(),
  );
  return [...new Set([...TOOL_TARGETS.pathFields.map((field) => input[field]).filter(isText), ...patched])];
}

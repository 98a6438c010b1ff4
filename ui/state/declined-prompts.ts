/** The last prompts of each book that its author kept out of the assistant's field, or replaced: others may wait for them. */

import { readStored, writeStored } from './storage';

interface DeclinedPrompt {
  readonly at: number;
  readonly prompt: string;
}

const MOST = 10;

const keyOf = (workspaceId: string): string => `nimbra.declined.${workspaceId}`;

/** Only this file writes under the key. An earlier version kept a single prompt there. */
const declinedIn = (workspaceId: string): readonly DeclinedPrompt[] =>
  [JSON.parse(readStored(keyOf(workspaceId)) ?? '[]')].flat();

/** `at` is when the prompt came: the same one may have been handed over again by the time of the answer. */
export function rememberDeclined(workspaceId: string, { at, prompt }: DeclinedPrompt): void {
  // A result is known by the name of its file, and every such name has a dot: the other lines would only take room.
  const naming = prompt.split('\n').filter((line) => line.includes('.'));
  const all = [...declinedIn(workspaceId), { at, prompt: naming.join('\n') }];
  writeStored(keyOf(workspaceId), JSON.stringify(all.slice(-MOST)));
}

/** Whether the prompt that asked for this result was declined. */
export const isDeclined = (
  workspaceId: string,
  { path, at }: { readonly path: string; readonly at: number },
): boolean => declinedIn(workspaceId).some((one) => one.at >= at && one.prompt.includes(path));

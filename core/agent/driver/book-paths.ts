import { isAbsolute, relative, resolve, sep } from 'node:path';
import type { ToolInput } from '../../../common/agent/events';
import { fileOfCall } from '../../../common/agent/live';
import { head } from '../../../common/text';
import { realPathSync } from '../../disk/real-path';

/** The path inside a book folder that a tool's path names, with "/" separators; null for the folder itself and outside. */
export function toRel(root: string, path: string): string | null {
  const target = resolve(root, path);
  // A command names a folder that is bound through a link by where it really lies.
  return below(root, target) ?? below(realOf(root), target);
}

function realOf(folder: string): string {
  try {
    return realPathSync(folder);
  } catch {
    return folder;
  }
}

function below(root: string, target: string): string | null {
  const rel = relative(root, target);
  if (rel === '' || rel.split(sep)[0] === '..' || isAbsolute(rel)) return null;
  return rel.split(sep).join('/');
}

/** What a tool call works on, in the words of the book: a path in its folder, a command, a pattern. */
export function toolTarget(input: ToolInput, root: string): string {
  const path = fileOfCall(input);
  if (path) return toRel(root, path) ?? path;
  const text = [input.command, input.pattern].find((value) => typeof value === 'string' && value !== '');
  return head((text as string | undefined) ?? '', 120);
}

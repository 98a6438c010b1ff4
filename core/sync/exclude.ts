import { normalizePath, toNfc } from '../../common/paths';

interface ExcludeRule {
  readonly pattern: string;
  readonly negate: boolean;
  readonly dirOnly: boolean;
  readonly anchored: boolean;
  readonly regex: RegExp;
}

const LITERAL = /[\\^$.|+()[\]{}]/;

/** A small glob language: "**" crosses folders (with the slash after it), "*" and "?" don't. */
function toRegex(pattern: string): RegExp {
  let source = '';
  for (let i = 0; i < pattern.length; i++) {
    const char = pattern[i]!;
    if (char === '*' && pattern[i + 1] === '*') {
      source += '[\\s\\S]*';
      i += pattern[i + 2] === '/' ? 2 : 1;
    } else if (char === '*') source += '[^/]*';
    else if (char === '?') source += '[^/]';
    else source += LITERAL.test(char) ? `\\${char}` : char;
  }
  return new RegExp(`^${source}$`, 'iu');
}

/** The workspace's exclude patterns, in the manner of ignore files: the last rule that hits decides. */
export class ExcludeMatcher {
  private rules: readonly ExcludeRule[] = [];

  constructor(lines: readonly string[] = []) {
    this.load(lines);
  }

  load(lines: readonly string[]): void {
    this.rules = lines.flatMap((line) => parseRule(line) ?? []);
  }

  isExcluded(relPath: string, isDir = false): boolean {
    // As a disk spells it, which may be another normal form than that of the rules.
    const path = toNfc(relPath.replaceAll('\\', '/').replace(/^\/+/, ''));
    const segments = path.split('/');
    let excluded = false;
    for (const rule of this.rules) {
      if (rule.dirOnly && !isDir && !path.includes(`${rule.pattern}/`)) continue;
      const hit = rule.anchored
        ? rule.regex.test(path)
        : segments.some((segment) => rule.regex.test(segment));
      if (hit) excluded = !rule.negate;
    }
    return excluded;
  }
}

/** Whether a path or a folder above it is excluded, in which no walk would ever find it. */
export function isHiddenBy(
  rules: { isExcluded(relPath: string, isDir: boolean): boolean },
  relPath: string,
  isDir = false,
): boolean {
  for (let slash = relPath.indexOf('/'); slash >= 0; slash = relPath.indexOf('/', slash + 1)) {
    if (rules.isExcluded(relPath.slice(0, slash), true)) return true;
  }
  return rules.isExcluded(relPath, isDir);
}

function parseRule(line: string): ExcludeRule | null {
  let text = toNfc(line.trim());
  if (!text || text.startsWith('#')) return null;
  const negate = text.startsWith('!');
  if (negate) text = text.slice(1);
  const dirOnly = text.endsWith('/');
  if (dirOnly) text = text.slice(0, -1);
  const pattern = text.replace(/^\/+/, '');
  return { pattern, negate, dirOnly, anchored: text.includes('/'), regex: toRegex(pattern) };
}

export interface GateInput {
  readonly relPath: string;
  readonly isDirectory: boolean;
}

type SkipReason = 'case_conflict' | 'excluded';

export type GateResult =
  | { readonly ok: true; readonly relPath: string }
  | { readonly ok: false; readonly reason: SkipReason; readonly detail: string };

/** Whether an entry of the folder may enter the catalogue, and under which path. */
export function evaluateGates(input: GateInput, exclude: ExcludeMatcher): GateResult {
  const path = normalizePath(input.relPath);
  if (!path.ok) return { ok: false, reason: 'case_conflict', detail: path.reason };
  // Without it the path names another file, or none, and this one would be missing without a word.
  if (/^\s|\s$/.test(input.relPath)) return { ok: false, reason: 'case_conflict', detail: '名称首尾有空白' };
  if (exclude.isExcluded(path.value, input.isDirectory)) {
    return { ok: false, reason: 'excluded', detail: '命中排除规则' };
  }
  return { ok: true, relPath: path.value };
}

/** The paths that differ from another one of the list only by case, within one folder. */
export function detectCaseConflicts(paths: Iterable<string>): Set<string> {
  const first = new Map<string, string>();
  const conflicts = new Set<string>();
  for (const path of paths) {
    const key = path.toLowerCase();
    const other = first.get(key);
    if (other === undefined) first.set(key, path);
    else if (other !== path) conflicts.add(other).add(path);
  }
  return conflicts;
}

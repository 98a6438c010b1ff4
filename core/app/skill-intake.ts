import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, dirname, join, parse } from 'node:path';
import { CodedError } from '../../common/errors';
import type { SkillPack } from '../../common/records/library';
import { decodeText } from '../disk/text-file';

const SKILL_BODY_MAX = 32_768;
const TEXT_REF = /\.(md|markdown|txt|json|csv)$/i;
const REF_MAX_BYTES = 512 * 1024;
/** Decoded characters of all references together. */
const SKILL_REFS_MAX = 1_000_000;

type References = SkillPack['references'];

/** Reads a skill description with the files of the folder "references" beside it. */
export async function readSkillFile(
  file: string,
): Promise<{ readonly pack: SkillPack; readonly skippedRefs: number }> {
  if (!/\.(md|markdown)$/i.test(file)) throw new CodedError('INVALID_ARGUMENT', '只支持 .md 格式的 SKILL.md');
  const { text } = decodeText(await readFile(file));
  const isPlainSkill = basename(file).toLowerCase() === 'skill.md';
  const skill = parseSkillMd(text, isPlainSkill ? basename(dirname(file)) : parse(file).name);
  const { length } = skill.body;
  if (length === 0) throw new CodedError('INVALID_ARGUMENT', 'SKILL.md 没有正文');
  if (length > SKILL_BODY_MAX) {
    throw new CodedError(
      'TOO_LARGE',
      `正文 ${length} 字符，超过 Skill 单体上限 ${SKILL_BODY_MAX}：请拆成「正文 + references/」`,
    );
  }
  const { refs, skipped } = await readReferences(join(dirname(file), 'references'));
  return { pack: { ...skill, references: refs }, skippedRefs: skipped };
}

/** Splits the front matter off and reads what the service needs of it. */
export function parseSkillMd(raw: string, fallbackName = 'skill'): Omit<SkillPack, 'references'> {
  const text = raw.replace(/^\ufeff/, '').replaceAll('\r\n', '\n');
  const front = /^---\n([\s\S]*?\n)??---(?:\n|$)/.exec(text);
  const fields = (front?.[1] ?? '').split('\n');
  const body = text.slice(front?.[0].length ?? 0).trim();
  const skillKey = fieldOf(fields, 'name') || fallbackName;
  return {
    skillKey,
    name: /^#[ \t]+(\S.*)$/m.exec(body)?.[1]?.trim() ?? skillKey,
    description: fieldOf(fields, 'description'),
    body,
  };
}

function fieldOf(lines: readonly string[], key: string): string {
  const at = lines.findIndex((line) => line.startsWith(`${key}:`));
  if (at < 0) return '';
  const value = lines[at]!.slice(key.length + 1).trim();
  const text = ['>', '|', '>-', '|-'].includes(value) ? blockAfter(lines.slice(at + 1)) : value;
  return text.replace(/^["']/, '').replace(/["']$/, '');
}

function blockAfter(lines: readonly string[]): string {
  const end = lines.findIndex((line) => line !== '' && !/^[ \t]+\S/.test(line));
  const block = lines.slice(0, end < 0 ? lines.length : end).map((line) => line.trim());
  return block.filter((line) => line !== '').join(' ');
}

/** Every text of the folder that fits, in the order of names; the others are only counted. */
async function readReferences(folder: string): Promise<{ refs: References; skipped: number }> {
  const refs: References[number][] = [];
  let room = SKILL_REFS_MAX;
  let skipped = 0;

  async function walk(dir: string, path: string): Promise<void> {
    const entries = await readdir(dir, { withFileTypes: true }).catch(() => []);
    const byName = entries
      .filter(({ name }) => !name.startsWith('.'))
      .sort((a, b) => (a.name < b.name ? -1 : 1));
    for (const entry of byName) {
      const file = join(dir, entry.name);
      if (entry.isDirectory()) {
        await walk(file, `${path}${entry.name}/`);
        continue;
      }
      const stats = await stat(file).catch(() => null);
      // A link to a folder may lead back to where it lies.
      if (!stats?.isFile()) continue;
      const content = TEXT_REF.test(entry.name) && stats.size <= REF_MAX_BYTES ? await textOf(file) : null;
      if (content === null || content.length > room) {
        skipped++;
        continue;
      }
      room -= content.length;
      refs.push({ path: path + entry.name, content });
    }
  }

  await walk(folder, 'references/');
  return { refs, skipped };
}

const textOf = async (file: string): Promise<string | null> => {
  try {
    return decodeText(await readFile(file)).text;
  } catch {
    return null;
  }
};

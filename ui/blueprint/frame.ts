/** What every prompt of blueprint mode has around its task, and the form of the twelve fields. */

import { messageOf } from '../../common/errors';
import { isRecord } from '../../common/values';
import type { BookProfile } from '../book/book-profile';
import { roundPath } from '../book/layout';
import { genreBlock, genreRulesFor, isGenreTarget } from '../library/genres';
import { type BoundSkill, boundSkillBlock, resolveBoundSkills } from '../library/skill-binding';
import type { Invoke } from '../state/request';
import { type Blueprint, type BlueprintFields, FIELD_KEYS, FIELD_LABEL, type FieldKey } from './blueprint';
import { validateField } from './blueprint-file';
import { fail, parseJson } from './checks';

type SkillTarget = 'position' | 'idea' | 'world' | 'packaging';
export type RoundTask = 'notes' | 'inspire-cards' | 'blueprint' | 'reference' | `redo-${FieldKey}`;

const WHOLE_BOOK: readonly SkillTarget[] = ['position', 'idea', 'world'];

/** What a round is called, and the steps whose writing methods and genre rules it follows. */
const TASKS: Readonly<Record<string, { readonly label: string; readonly targets: readonly SkillTarget[] }>> =
  {
    notes: { label: '整理设定并生成蓝图', targets: WHOLE_BOOK },
    'inspire-cards': { label: '抽故事卡', targets: ['position'] },
    blueprint: { label: '生成蓝图', targets: WHOLE_BOOK },
    reference: { label: '拆参考书的写法', targets: [] },
  };

const REDO_TARGETS: Readonly<Record<FieldKey, readonly SkillTarget[]>> = {
  titles: ['packaging'],
  oneLine: ['packaging'],
  synopsis: ['packaging'],
  protagonist: ['idea'],
  goldenFinger: ['idea'],
  conflict: ['idea'],
  world: ['world'],
  hooks: ['idea'],
  villains: ['idea'],
  antiTropes: ['idea'],
  style: ['packaging'],
  banned: [],
};

function taskOf(task: RoundTask) {
  const known = TASKS[task];
  if (known) return known;
  const key = task.slice('redo-'.length) as FieldKey;
  return { label: `重做「${FIELD_LABEL[key]}」`, targets: REDO_TARGETS[key] };
}

const FIELDS_EXAMPLE: BlueprintFields = {
  titles: { options: ['…'], chosen: 0 },
  oneLine: '…',
  synopsis: '…',
  protagonist: '…',
  goldenFinger: '…',
  conflict: { surface: '…', middle: '…', core: '…' },
  world: '…',
  hooks: { loop: '…', opening: '…', expect: ['…'] },
  villains: ['…'],
  antiTropes: ['…'],
  style: { options: ['…'], chosen: 0, reason: '…' },
  banned: ['…'],
};

const schemaOf = (value: object) => JSON.stringify(value, null, 2);

export const FIELDS_SCHEMA = schemaOf({ fields: FIELDS_EXAMPLE });
export const NOTES_SCHEMA = schemaOf({
  track: { genre: '…', channel: '女频' },
  fields: FIELDS_EXAMPLE,
  fromAuthor: ['protagonist'],
});
export const fieldSchema = (key: FieldKey): string => schemaOf({ fields: { [key]: FIELDS_EXAMPLE[key] } });

export const FIELD_RULES = `- 书名候选 9 个，每个 ≤30 字，最推荐的排第一（titles.chosen = 0）。
- 一句话简介 ≤60 字：主角 + 处境 + 想要什么 + 最大的阻碍。简介 50–400 字，能直接放作品页，不剧透结局。
- 主角 ≤300 字；金手指 ≤200 字（没有就写「无」并说明主角靠什么）；世界观 ≤400 字。
- 核心冲突分表层 / 中层 / 核心三层，各 ≤200 字。爽点与钩子：爽点循环、开篇钩子各 ≤200 字，期待钩子 1–5 条、每条 ≤60 字。
- 反派分层 0–4 条、每条 ≤100 字；反套路（这本书刻意不写什么）0–4 条、每条 ≤60 字。
- 文风给 4 个候选，每个写成「名称：一句话描述」，最适合的放第一（style.chosen = 0），reason 写为什么选它（≤200 字），只写描述，不写数值指标。
- 禁词：这本书不能出现的专名或词，最多 30 个，每个 ≤10 字、不含顿号、逗号或空白；没有就空数组。`;

/** Blocks of a prompt with an empty line between them. */
export const blocks = (...texts: readonly (string | readonly string[])[]): string =>
  texts
    .flat()
    .filter((text) => text !== '')
    .join('\n\n');

export interface Frame {
  readonly bookTitle: string;
  readonly task: RoundTask;
  readonly body: string;
  /** The JSON that the assistant is to write. */
  readonly schema: string;
}

async function skillsFor(invoke: Invoke, targets: readonly SkillTarget[], off: boolean) {
  const skills: BoundSkill[] = [];
  for (const target of targets) {
    const bound = await resolveBoundSkills(invoke, target, { off });
    skills.push(...bound.skills.filter(({ key }) => !skills.some((skill) => skill.key === key)));
  }
  return skills;
}

export async function framePrompt(
  invoke: Invoke,
  profile: BookProfile,
  { bookTitle, task, body, schema }: Frame,
): Promise<{ readonly prompt: string; readonly skills: readonly string[] }> {
  const { label, targets } = taskOf(task);
  const skills = await skillsFor(invoke, targets, profile.autoSkillsOff === true);
  const genreTarget = targets.find(isGenreTarget);
  const path = roundPath(task);
  const output = [
    '## 输出',
    `把结果写进 \`${path}\`：UTF-8 的 JSON，只写这一个文件，不要改动其他文件。格式严格照下面，不要加注释，不要多写字段：`,
    '```json',
    schema,
    '```',
    `写完只回复一句：「已写入 ${path}」。`,
  ].join('\n');
  const prompt = blocks(
    `# 蓝图模式 · ${label}（《${bookTitle}》）`,
    body,
    genreTarget ? genreBlock(genreRulesFor(profile), genreTarget) : '',
    boundSkillBlock(skills),
    output,
  );
  return { prompt, skills: skills.map(({ name }) => name) };
}

/** Some of the fields that the assistant wrote; the others may say what they like. */
export function parseGeneratedFields<Key extends FieldKey>(
  raw: string,
  keys: readonly Key[],
): Pick<BlueprintFields, Key> {
  const result = parseJson(raw, '助手写的不是合法 JSON');
  const fields = isRecord(result) ? result.fields : null;
  if (!isRecord(fields)) return fail('助手结果缺少 fields 对象');
  const problems: string[] = [];
  const entries = keys.map((key) => {
    try {
      return [key, validateField(key, fields[key])];
    } catch (error) {
      problems.push(messageOf(error));
      return [key, null];
    }
  });
  // All at once: the assistant is told what to mend.
  if (problems.length > 0) return fail(problems.join('；'));
  return Object.fromEntries(entries) as Pick<BlueprintFields, Key>;
}

export const parseAllFields = (raw: string): BlueprintFields => parseGeneratedFields(raw, FIELD_KEYS);

const items = (texts: readonly string[]) => texts.map((text) => `- ${text}`).join('\n');

/** One field as the assistant sees it. */
export function fieldText({ fields }: Blueprint, key: FieldKey): string {
  switch (key) {
    case 'titles':
    case 'style': {
      const { options, chosen } = fields[key].value;
      return options[chosen]!;
    }
    case 'conflict': {
      const { surface, middle, core } = fields.conflict.value;
      return `表层：${surface}\n中层：${middle}\n核心：${core}`;
    }
    case 'hooks': {
      const { loop, opening, expect } = fields.hooks.value;
      return [`爽点循环：${loop}`, `开篇钩子：${opening}`, ...expect.map((item) => `期待钩子：${item}`)].join(
        '\n',
      );
    }
    case 'villains':
    case 'antiTropes':
    case 'banned':
      return items(fields[key].value);
    default:
      return fields[key].value;
  }
}

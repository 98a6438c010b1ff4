/** What a persona study has to answer, and the entry that it becomes. */

import type { KnowledgeEntryRow } from '../../common/records/knowledge';
import type { SkillItem } from '../../common/records/library';
import { isRecord } from '../../common/values';
import { checkStyleOutput, indexFor, type StyleOutputCheck } from './copy-check';
import { type EvidencePack, evidenceSource } from './evidence';
import { entriesAbout, type StudyEntry, verdictTag, versioned } from './study-entry';

export type PersonaStudyResult = Readonly<Record<string, unknown>>;

const PERSONA_REQUIRED_KEYS: readonly string[] = [
  '研究对象',
  '一句话画像',
  '心智模型',
  '决策启发式',
  '表达DNA',
  '价值观与底线',
  '诚实边界',
  '质量检验',
  '原创角色卡模板',
];

/** What goes over into other books, and so has to be free of the source's names. */
const PERSONA_TRANSFER_KEYS: readonly string[] = ['原创角色卡模板', '可迁移写法'];

function isBlank(value: unknown): boolean {
  if (value === null || value === undefined) return true;
  if (typeof value === 'string') return value.trim() === '';
  return typeof value === 'object' && Object.keys(value).length === 0;
}

/** The sections that a result must have and lacks. */
export function personaMissingKeys(result: unknown): string[] {
  if (!isRecord(result)) return [...PERSONA_REQUIRED_KEYS];
  return PERSONA_REQUIRED_KEYS.filter((key) => isBlank(result[key]));
}

export const checkPersona = (result: unknown, pack: EvidencePack): StyleOutputCheck =>
  checkStyleOutput(
    result,
    indexFor(pack, () => evidenceSource(pack)),
    {
      nameScopeKeys: PERSONA_TRANSFER_KEYS,
      extraNames: [pack.name, ...pack.aliases, ...pack.relations.map(({ name }) => name)],
    },
  );

interface PersonaStudy {
  readonly book: string;
  readonly role: string;
  readonly result: PersonaStudyResult;
  /** The result as it is kept. */
  readonly content: string;
  readonly check: StyleOutputCheck | null;
}

/** `entries`: what the base holds already. */
export function personaEntry(study: PersonaStudy, entries: readonly KnowledgeEntryRow[]): StudyEntry {
  const { book, role, result, content, check } = study;
  const isComplete = personaMissingKeys(result).length === 0;
  return {
    title: versioned(`《${book}》· 角色研究：${role}`, entriesAbout(entries, 'persona', book, role)),
    category: 'persona',
    content,
    tags: [book, role, '角色研究', 'persona_v1', verdictTag(check), ...(isComplete ? [] : ['不完整'])],
  };
}

const PERSONA_SKILL_KEY = 'novel-character-persona';

export const findBuiltinPersona = (skills: readonly SkillItem[]): SkillItem | undefined =>
  skills.find(
    ({ skillKey, source, enabled }) => skillKey === PERSONA_SKILL_KEY && source === 'builtin' && enabled,
  );

import type { ChapterContract } from './contract';
import type { ChapterPack } from './pack';
import { contractOf, type PromptFields } from './stage-inputs';

/** What an assistant was told when a chapter was handed over to be written. */
interface ChapterTaskFile {
  readonly chapter: number;
  readonly title: string;
  readonly path: string;
  readonly intent: string;
  readonly targetWords: number;
  readonly createdAt: string;
  readonly contract: ChapterContract;
  /** What the pack held, by name. */
  readonly pack: {
    readonly recaps: readonly number[];
    readonly hooks: number;
    readonly knowledge: readonly string[];
    readonly styles: readonly string[];
    readonly personas: readonly string[];
    readonly skills: readonly string[];
    readonly methods: readonly {
      readonly key: string;
      readonly version: string;
      readonly sources: readonly string[];
    }[];
    readonly planning: string;
    readonly research: readonly string[];
    readonly form: string;
  };
}

const titles = (items: readonly { readonly title: string }[]) => items.map(({ title }) => title);

export function chapterTaskFile(
  fields: Omit<PromptFields, 'outline'>,
  pack: ChapterPack,
  at: Date,
): ChapterTaskFile {
  const { chapter, title, path, intent, targetWords, form } = fields;
  return {
    chapter,
    title,
    path,
    intent,
    targetWords,
    createdAt: at.toISOString(),
    contract: contractOf(fields, pack),
    pack: {
      recaps: pack.recaps.map((recap) => recap.chapter),
      hooks: pack.hooks.length,
      knowledge: titles(pack.injection.items.filter(({ selected, chars }) => selected && chars > 0)),
      styles: titles(pack.styles),
      personas: titles(pack.personas),
      skills: pack.skills.map(({ key }) => key),
      methods: pack.methods.items.map(({ key, version, sources }) => ({
        key,
        version,
        sources: sources.map(({ id }) => id),
      })),
      planning: pack.planning,
      research: titles(pack.research),
      form,
    },
  };
}

/** The directions that a book's planning may follow: those built in and those that the service publishes. */

import { useEffect, useState } from 'react';
import { isRecord, textOf } from '../../common/values';
import type { BookProfile } from '../book/book-profile';
import { BACKGROUND, invoke } from '../state/request';
import { readStored, writeStored } from '../state/storage';
import { defaultPresetFor, GENRE_LABELS } from './genres';
import { type PlanPreset, type PlanPresetLibrary, parsePayload } from './preset-library';
import { PLAN_PRESETS, STEP_FOCUS } from './texts/plan-presets';

const LIBRARY_KEY = 'nimbra.planPresetLib.v1';
const PLAN_PRESET_VERSION = 1;

/** What a book starts from without the service. */
export const builtinPlanPresetLib = (source: 'builtin' | 'unpublished' = 'builtin'): PlanPresetLibrary => ({
  version: 'builtin',
  source,
  genres: GENRE_LABELS.map((name) => ({ name, defaultPreset: defaultPresetFor(name) })),
  presets: PLAN_PRESETS,
  ideas: [],
  synopses: [],
  extras: [],
  hooks: [],
});

let cached: PlanPresetLibrary | null = null;
let fetching: Promise<PlanPresetLibrary> | null = null;
let registered: readonly PlanPreset[] = [];
let genreDefaults: ReadonlyMap<string, string> = new Map();

/** Makes presets and the genres' first choices known to the whole window. */
export function registerRemotePresets(
  presets: readonly PlanPreset[],
  genres: PlanPresetLibrary['genres'],
): void {
  registered = presets;
  genreDefaults = new Map(genres.map(({ name, defaultPreset }) => [name, defaultPreset]));
}

/** Makes a library the window's current one. */
export function adopt(library: PlanPresetLibrary): PlanPresetLibrary {
  cached = library;
  registerRemotePresets(library.presets, library.genres);
  return library;
}

/** The service's presets, then the built-in ones that it does not replace. */
export const allPlanPresets = (): readonly PlanPreset[] => [
  ...registered,
  ...PLAN_PRESETS.filter(({ id }) => !registered.some((preset) => preset.id === id)),
];

export const planPresetOf = (id: string | null | undefined): PlanPreset | undefined =>
  allPlanPresets().find((preset) => preset.id === id);

/** The preset that a book of the genre starts from; empty for free planning. */
export const defaultPlanPresetFor = (genre: string | null | undefined): string =>
  genreDefaults.get(genre?.trim() ?? '') ?? defaultPresetFor(genre);

function readCopy(): PlanPresetLibrary | null {
  try {
    const copy: unknown = JSON.parse(readStored(LIBRARY_KEY) ?? 'null');
    return isRecord(copy) && typeof copy.at === 'number' ? parsePayload(copy) : null;
  } catch {
    return null;
  }
}

async function fetchLibrary(): Promise<PlanPresetLibrary> {
  let source: 'builtin' | 'unpublished' = 'unpublished';
  try {
    const reply = await invoke('plan-presets:get', {}, BACKGROUND);
    const library = parsePayload(reply);
    if (library) {
      const { version, payload } = reply;
      writeStored(LIBRARY_KEY, JSON.stringify({ at: Date.now(), version, payload }));
      return adopt(library);
    }
  } catch (error) {
    if ((error as { status?: unknown } | null)?.status !== 404) source = 'builtin';
  }
  return cached?.source === 'server' ? cached : adopt(readCopy() ?? builtinPlanPresetLib(source));
}

/** The published library, else the one seen last, else the built-in one; never fails. */
export function ensurePlanPresets({
  refresh,
}: {
  readonly refresh?: boolean;
} = {}): Promise<PlanPresetLibrary> {
  if (!fetching && refresh === false && cached?.source === 'server') return Promise.resolve(cached);
  fetching ??= fetchLibrary().finally(() => {
    fetching = null;
  });
  return fetching;
}

function libraryAtHand(): PlanPresetLibrary {
  const copy = readCopy();
  return copy ? adopt(copy) : (cached ?? builtinPlanPresetLib());
}

/** The library at hand at once, then the published one. */
export function usePlanPresets(): PlanPresetLibrary {
  const [library, setLibrary] = useState(libraryAtHand);
  useEffect(() => {
    let isShown = true;
    void ensurePlanPresets().then((fetched) => {
      if (isShown) setLibrary(fetched);
    });
    return () => {
      isShown = false;
    };
  }, []);
  return library;
}

/** What the author chose for one plan. */
export interface PlanPresetChoice {
  /** Empty for free planning. */
  readonly presetId: string;
  /** The author's own idea of the story. */
  readonly idea: string;
}

export const emptyChoice = (): PlanPresetChoice => ({ presetId: '', idea: '' });

const choiceKey = (workspaceId: string, planId: string) =>
  `nimbra.planPreset.v${PLAN_PRESET_VERSION}:${workspaceId}:${planId}`;

/** The author's choice, or what suits the genre while there is none. */
export function loadPlanPresetChoice(
  workspaceId: string,
  planId: string,
  { genre }: { readonly genre?: string } = {},
): PlanPresetChoice {
  let stored: unknown;
  try {
    stored = JSON.parse(readStored(choiceKey(workspaceId, planId)) ?? 'null');
  } catch {
    return emptyChoice();
  }
  if (stored === null) return { presetId: defaultPlanPresetFor(genre), idea: '' };
  if (!isRecord(stored)) return emptyChoice();
  return {
    presetId: planPresetOf(textOf(stored.presetId))?.id ?? '',
    idea: textOf(stored.idea),
  };
}

export function savePlanPresetChoice(workspaceId: string, planId: string, choice: PlanPresetChoice): void {
  writeStored(choiceKey(workspaceId, planId), JSON.stringify(choice));
}

interface HintInput {
  readonly choice: PlanPresetChoice;
  readonly step: string;
  readonly title: string;
  readonly profile: Pick<BookProfile, 'targetChapters' | 'targetWords'>;
}

/** What a plan step is told of the book's size and direction; empty when there is nothing to say. */
export function buildPlanPresetHint({ choice, step, title, profile }: HintInput): string {
  const { targetChapters, targetWords } = profile;
  const preset = planPresetOf(choice.presetId);
  const lines = [
    title.trim() && `本书书名：${title.trim()}`,
    targetChapters && `计划篇幅：${targetChapters}章。规划章数按本书目标安排，模板示例章数不作为硬限制。`,
    targetWords && `单章目标：约${targetWords}字。`,
    ...(preset
      ? [
          `【作者选择的长篇方向：${preset.title}】`,
          `阅读承诺：${preset.promise}`,
          ...preset.requirements,
          `方法参考：${preset.methods}（根据 CorvelAI 本机知识资料整理）。`,
          `本步重点：${STEP_FOCUS[step] ?? '按本步任务推进已确认规划。'}`,
          '已有定位与设定优先；预设用于补充方向，不覆盖已确认人物、世界规则或剧情。资料案例不作为本书事实。',
          '平台未指定时列为待确认；没有实时数据不编造榜单、市场热度、收益或签约结论。',
        ]
      : []),
    choice.idea.trim() && `【我的故事想法】\n${choice.idea.trim()}`,
  ];
  return lines.filter(Boolean).join('\n');
}

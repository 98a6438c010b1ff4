/** The writing skill that the service attaches to a book's writing and revision. */

import type { ProseSkillReply, ProseStage } from '../../common/records/library';
import { dirtyProfiles, subscribeBookProfile } from '../book/book-profile';
import { runBookProfileSync } from '../book/profile-sync';
import { BACKGROUND, type Invoke } from '../state/request';

export interface ProseSkillBlock {
  readonly skillKey: string;
  readonly name: string;
  readonly version: string;
  /** "user" for a skill of the author's own. */
  readonly source: string;
  readonly stage: ProseStage;
  readonly usage: string;
  /** The instructions for the prompt. */
  readonly text: string;
  /** The rule set that the local audit is to run beside its own. */
  readonly checker: string | null;
}

export type ProseSkillState =
  | { readonly kind: 'on'; readonly block: ProseSkillBlock }
  /** Reasons are the service's: "OFF", "MISSING", "DISABLED" among others. */
  | { readonly kind: 'off'; readonly reason: string; readonly skillKey: string }
  | { readonly kind: 'unavailable' };

const PROSE_CACHE_MS = 10 * 60_000;
const PROSE_RETRY_MS = 60_000;

/** The rule sets that the local audit knows. */
const KNOWN_CHECKERS: readonly string[] = ['human-writing@1.1.0'];

interface Answer {
  readonly at: number;
  readonly state: ProseSkillState;
}

let answers = new Map<string, Answer>();
let lookups = new Map<string, Promise<ProseSkillState>>();
let isListening = false;

/** Forgets every answer, also of lookups under way: they asked about the settings before the change. */
export function resetProseSkillCache(): void {
  answers = new Map();
  lookups = new Map();
}

function stateOf(reply: ProseSkillReply, stage: ProseStage): ProseSkillState {
  const skillKey = reply.skillKey ?? '';
  if (!reply.enabled) return { kind: 'off', reason: reply.reason ?? '', skillKey };
  const { name = '', version = '', source = '', usage = '', text = '', checker } = reply;
  const known = checker && KNOWN_CHECKERS.includes(checker) ? checker : null;
  return { kind: 'on', block: { skillKey, name, version, source, stage, usage, text, checker: known } };
}

/** Asks the service once for each book and stage; a failure is an answer too, and never an error. */
export function loadProseState(
  invoke: Invoke,
  workspaceId: string | null | undefined,
  stage: ProseStage,
  now = () => performance.now(),
): Promise<ProseSkillState> {
  if (!isListening) {
    isListening = true;
    subscribeBookProfile(resetProseSkillCache);
  }
  const key = `${workspaceId ?? ''}|${stage}`;
  const known = answers.get(key);
  const life = known?.state.kind === 'unavailable' ? PROSE_RETRY_MS : PROSE_CACHE_MS;
  if (known && now() - known.at < life) return Promise.resolve(known.state);

  const lookup = lookups.get(key) ?? lookUp();
  lookups.set(key, lookup);
  return lookup;

  async function lookUp() {
    const [ownAnswers, ownLookups] = [answers, lookups];
    // The service answers by the book's settings as it knows them.
    if (workspaceId && dirtyProfiles().has(workspaceId)) {
      await runBookProfileSync({ workspaceIds: [workspaceId], invoke });
    }
    const arg = workspaceId ? { stage, workspaceId } : { stage };
    const state = await invoke('writing:prose-skill', arg, BACKGROUND)
      .then((reply) => stateOf(reply, stage))
      .catch((): ProseSkillState => ({ kind: 'unavailable' }));
    ownAnswers.set(key, { at: now(), state });
    ownLookups.delete(key);
    return state;
  }
}

/** The skill to write with; null when the book has none or the service cannot say. */
export async function loadProseSkill(
  invoke: Invoke,
  workspaceId: string | null | undefined,
  stage: ProseStage,
): Promise<ProseSkillBlock | null> {
  const state = await loadProseState(invoke, workspaceId, stage);
  return state.kind === 'on' ? state.block : null;
}

export const versionedName = ({ name, version }: Pick<ProseSkillBlock, 'name' | 'version'>): string =>
  version ? `${name} ${version}` : name;

export const originOf = ({ source }: Pick<ProseSkillBlock, 'source'>): string =>
  source === 'user' ? '你自己的写作 Skill' : '套餐内置的写作 Skill';

/** The skill as a section of a writing or revision prompt. */
export function proseBlock(
  skill: Pick<ProseSkillBlock, 'name' | 'version' | 'source' | 'usage' | 'text'>,
  kind: ProseStage,
): string {
  const name = versionedName(skill);
  const heading =
    kind === 'write' ? `## 正文文笔（${name}，${originOf(skill)}）` : `## 修订时的文笔规则（${name}）`;
  return [heading, skill.usage, '', skill.text].join('\n');
}

/** The documents that the assistant writes for a short story, read with care: each parser names the first fault. */

import { head } from '../../common/text';
import { isRecord, listOf, textOf } from '../../common/values';
import { findAgentJson } from '../book/agent-json';
import { bareTitle } from './folder';

export type Parsed<Value> =
  { readonly ok: true; readonly value: Value } | { readonly ok: false; readonly error: string };

interface ShortSignal {
  readonly kind: string;
  readonly trend: string;
  readonly evidence: string;
  readonly source: string;
}

export interface ShortCandidate {
  readonly genreName: string;
  readonly title: string;
  readonly titleCandidates: readonly string[];
  readonly logline: string;
  readonly emotion: string;
  readonly whyHot: string;
  readonly audience: string;
  readonly demandEvidence: readonly string[];
  readonly benchmarks: readonly string[];
  readonly hook: string;
  readonly twist: string;
  readonly risks: readonly string[];
  readonly opportunities: readonly string[];
  readonly idea: string;
}

/** 选题.json: stories that could be written, for the author to choose from. */
export interface ShortSeed {
  readonly signals: readonly ShortSignal[];
  readonly candidates: readonly ShortCandidate[];
  readonly honesty: readonly string[];
}

interface ShortCharacter {
  readonly name: string;
  readonly role: string;
  readonly want: string;
  readonly secret?: string;
}

interface ShortSection {
  readonly n: number;
  readonly title: string;
  readonly beat: string;
  readonly hook: string;
}

/** 创作卡.json: the plan of the whole story. */
export interface ShortCard {
  readonly title: string;
  readonly titleCandidates: readonly string[];
  readonly logline: string;
  readonly intro: readonly string[];
  readonly characters: readonly ShortCharacter[];
  readonly coreEmotion: string;
  readonly sections: readonly ShortSection[];
  readonly twist: string;
  readonly ending: string;
}

const VERDICTS = ['pass', 'pass_with_notes', 'needs_revision'] as const;
export const VERDICT_LABEL = {
  pass: '通过',
  pass_with_notes: '通过，有建议',
  needs_revision: '需要修订',
} as const;
export const SEVERITY_LABEL = { blocker: '严重', major: '主要', minor: '轻微' } as const;
const SEVERITIES = ['blocker', 'major', 'minor'] as const;

export interface ShortIssue {
  readonly id: string;
  readonly severity: (typeof SEVERITIES)[number];
  /** 0: the whole story. */
  readonly section: number;
  readonly dimension: string;
  readonly title: string;
  readonly evidence: string;
  readonly suggestion: string;
}

/** 自检.json */
export interface ShortAudit {
  readonly verdict: (typeof VERDICTS)[number];
  readonly issues: readonly ShortIssue[];
  readonly summary: string;
}

/** 修订.json */
interface ShortRevision {
  readonly fixed: readonly { readonly issueId: string; readonly section: number; readonly change: string }[];
  readonly skipped: readonly { readonly issueId: string; readonly reason: string }[];
}

class Fault extends Error {}

const fault = (message: string): never => {
  throw new Fault(message);
};

function read<Value>(raw: string, take: (value: Readonly<Record<string, unknown>>) => Value): Parsed<Value> {
  try {
    const value = findAgentJson(raw);
    return { ok: true, value: take(isRecord(value) ? value : fault('整段内容不是合法的 JSON 对象')) };
  } catch (error) {
    if (error instanceof Fault) return { ok: false, error: error.message };
    throw error;
  }
}

const objectOf = (value: unknown, message: string) => (isRecord(value) ? value : fault(message));

const cut = (value: unknown, most: number) => head(textOf(value).trim(), most);

const required = (value: unknown, most: number, label: string) =>
  cut(value, most) || fault(`${label}不能为空`);

export const textsOf = (
  value: unknown,
  count = Number.MAX_SAFE_INTEGER,
  most = Number.MAX_SAFE_INTEGER,
): string[] =>
  listOf(value)
    .map((item) => textOf(item).trim())
    .filter(Boolean)
    .slice(0, count)
    .map((item) => head(item, most));

function between(texts: readonly string[], least: number, most: number, message: string) {
  return texts.length >= least && texts.length <= most ? texts : fault(message);
}

const wholeWithin = (value: unknown, least: number, most: number) =>
  Number.isInteger(value) && (value as number) >= least && (value as number) <= most ? (value as number) : 0;

const IDEA_LENGTH = 30;

function candidateOf(item: unknown, at: number): ShortCandidate {
  const nth = `第 ${at + 1} 个候选的 `;
  const raw = objectOf(item, `candidates 第 ${at + 1} 项不是对象`);
  const titleCandidates = between(
    textsOf(raw.titleCandidates, undefined, 60).map(bareTitle),
    3,
    8,
    `${nth}titleCandidates 要 3–8 个备选书名`,
  );
  const idea = required(raw.idea, 2000, `${nth}idea`);
  if (idea.length < IDEA_LENGTH) fault(`${nth}idea 太短：要写成能直接开写的故事想法（至少 30 字）`);
  return {
    genreName: required(raw.genreName, 40, `${nth}genreName`),
    title: bareTitle(required(raw.title, 60, `${nth}title`)),
    titleCandidates,
    logline: required(raw.logline, 200, `${nth}logline`),
    emotion: required(raw.emotion, 60, `${nth}emotion`),
    whyHot: required(raw.whyHot, 300, `${nth}whyHot`),
    audience: cut(raw.audience, 160),
    demandEvidence: textsOf(raw.demandEvidence, 4, 240),
    benchmarks: textsOf(raw.benchmarks, 4, 200),
    hook: cut(raw.hook, 240),
    twist: cut(raw.twist, 300),
    risks: textsOf(raw.risks, 5, 200),
    opportunities: textsOf(raw.opportunities, 5, 240),
    idea,
  };
}

const signalsOf = (value: unknown): ShortSignal[] =>
  listOf(value)
    .filter(isRecord)
    .filter(({ trend }) => textOf(trend).trim())
    .slice(0, 10)
    .map(({ kind, trend, evidence, source }) => ({
      kind: cut(kind, 20),
      trend: textOf(trend).trim(),
      evidence: cut(evidence, 300),
      source: cut(source, 200),
    }));

export const parseShortSeed = (raw: string): Parsed<ShortSeed> =>
  read(raw, (value) => {
    const items = listOf(value.candidates);
    if (items.length < 3 || items.length > 6) fault('candidates 要 3–6 个候选选题');
    const candidates = items.map(candidateOf);
    if (new Set(candidates.map(({ title }) => title)).size < candidates.length) {
      fault('候选书名有重复：每个候选要是不一样的故事');
    }
    return { signals: signalsOf(value.signals), candidates, honesty: textsOf(value.honesty, 5) };
  });

function characterOf(item: unknown): ShortCharacter {
  const raw = objectOf(item, 'characters 里每一项都必须是对象');
  const secret = cut(raw.secret, 160);
  return {
    name: required(raw.name, 40, '人物 name'),
    role: required(raw.role, 40, '人物 role'),
    want: required(raw.want, 160, '人物 want'),
    ...(secret && { secret }),
  };
}

function sectionOf(item: unknown, at: number): ShortSection {
  const raw = objectOf(item, `第 ${at + 1} 节的 sections 项不是对象`);
  const n = Number.isInteger(raw.n) ? (raw.n as number) : at + 1;
  if (n !== at + 1) fault(`sections 的 n 必须从 1 连续编号（第 ${at + 1} 项的 n 是 ${n}）`);
  return {
    n,
    title: required(raw.title, 60, `第 ${n} 节 title`),
    beat: required(raw.beat, 500, `第 ${n} 节 beat`),
    hook: required(raw.hook, 300, `第 ${n} 节 hook`),
  };
}

export const parseShortCard = (raw: string, expectedSections: number): Parsed<ShortCard> =>
  read(raw, (value) => {
    const titleCandidates = between(
      textsOf(value.titleCandidates, undefined, 60).map(bareTitle),
      3,
      8,
      'titleCandidates 要 3–8 个备选书名',
    );
    const intro = between(textsOf(value.intro, undefined, 200), 3, 5, 'intro 必须是 3–5 句简介');
    const characters = listOf(value.characters).map(characterOf);
    if (characters.length < 3 || characters.length > 5) fault('characters 必须有 3–5 个主要人物');
    const items = listOf(value.sections);
    if (items.length !== expectedSections) {
      fault(`sections 必须正好 ${expectedSections} 节（现在是 ${items.length} 节）`);
    }
    const sections = items.map(sectionOf);
    return {
      title: bareTitle(required(value.title, 60, 'title')),
      titleCandidates,
      logline: required(value.logline, 200, 'logline'),
      intro,
      characters,
      coreEmotion: required(value.coreEmotion, 60, 'coreEmotion'),
      sections,
      twist: required(value.twist, 500, 'twist'),
      ending: required(value.ending, 500, 'ending'),
    };
  });

const MOST_ISSUES = 20;

export const parseShortAudit = (raw: string, sectionCount: number): Parsed<ShortAudit> =>
  read(raw, (value) => {
    const said = textOf(value.verdict).trim();
    const verdict =
      VERDICTS.find((word) => word === said) ??
      fault('verdict 必须是 pass / pass_with_notes / needs_revision 之一');
    const issues = listOf(value.issues)
      .slice(0, MOST_ISSUES)
      .map((item, at): ShortIssue => {
        const issue = objectOf(item, `issues 第 ${at + 1} 项不是对象`);
        const rank = textOf(issue.severity).trim();
        const label = `第 ${at + 1} 个问题的 `;
        return {
          id: textOf(issue.id).trim() || `I${at + 1}`,
          severity:
            SEVERITIES.find((word) => word === rank) ??
            fault(`第 ${at + 1} 项的 severity 必须是 blocker / major / minor`),
          section: wholeWithin(issue.section, 0, sectionCount),
          dimension: cut(issue.dimension, 40) || '其他',
          title: required(issue.title, 120, `${label}title`),
          evidence: required(issue.evidence, 400, `${label}evidence`),
          suggestion: required(issue.suggestion, 400, `${label}suggestion`),
        };
      });
    return { verdict, issues, summary: cut(value.summary, 500) };
  });

export const parseShortRevision = (raw: string, sectionCount: number): Parsed<ShortRevision> =>
  read(raw, ({ fixed, skipped }) => {
    if (!Array.isArray(fixed) || !Array.isArray(skipped)) return fault('fixed 与 skipped 都必须是数组');
    return {
      fixed: fixed.map((item, at) => {
        const one = objectOf(item, `fixed 第 ${at + 1} 项不是对象`);
        const label = `fixed 第 ${at + 1} 项的 `;
        return {
          issueId: required(one.issueId, 40, `${label}issueId`),
          section: wholeWithin(one.section, 1, sectionCount),
          change: required(one.change, 300, `${label}change`),
        };
      }),
      skipped: skipped.map((item, at) => {
        const one = objectOf(item, `skipped 第 ${at + 1} 项不是对象`);
        const label = `skipped 第 ${at + 1} 项的 `;
        return {
          issueId: required(one.issueId, 40, `${label}issueId`),
          reason: required(one.reason, 300, `${label}reason`),
        };
      }),
    };
  });

/** The most severe issues; equally severe ones in the order of the audit. */
export const topIssues = ({ issues }: Pick<ShortAudit, 'issues'>, n = 3): ShortIssue[] =>
  SEVERITIES.flatMap((rank) => issues.filter(({ severity }) => severity === rank)).slice(0, n);

/** Screens a chapter for narration that reads like a machine's. */

import { tail } from '../../common/text';
import type { LocalFinding } from './local-audit';
import {
  AI_NAMES,
  DENIAL_TRIO_PATTERN,
  EMOTE_TEMPLATE_TERMS,
  HARD_JARGON,
  HARD_STOPS,
  NOMINALIZATION_PATTERNS,
  PIVOT_PATTERNS,
  QUOTE_TAIL,
  ROAD_SIGN_PATTERNS,
  SEMANTIC_PIVOT_PATTERNS,
} from './prose-rules';

/** Offsets into a text, the end not included. */
interface Span {
  readonly start: number;
  readonly end: number;
}

const overlaps = (one: Span, other: Span) => one.start < other.end && other.start < one.end;
const byStart = (one: Span, other: Span) => one.start - other.start;

/** Blanks of the same length: offsets stay valid, and so do lines. */
const blank = (text: string) => text.replace(/[^\r\n]/g, ' ');

const NOT_PROSE: readonly RegExp[] = [
  /^---[ \t]*\r?\n(?:[\s\S]*?\n)?---[ \t]*(?:\r?\n|$)/,
  /```[\s\S]*?```/g,
  /`[^`\n]*`/g,
  /\]\([^)\n]*\)/g,
  /https?:\/\/[^\s)>]+/g,
  /<[^>\n]*>/g,
];

const maskNonProse = (text: string): string =>
  NOT_PROSE.reduce((masked, pattern) => masked.replace(pattern, blank), text);

const QUOTED: readonly RegExp[] = [/“[^”\n]*”/g, /「[^」\n]*」/g, /『[^』\n]*』/g, /"[^"\n]*"/g];

/** Blanks what characters say; they may speak as they like. */
const maskDialogue = (text: string): string =>
  QUOTED.reduce(
    (masked, quoted) =>
      masked.replace(quoted, (speech) => speech[0] + blank(speech.slice(1, -1)) + speech.at(-1)),
    text,
  );

/** Where the terms stand; of two that overlap, the longer one. */
function nonOverlappingTerms(text: string, terms: readonly string[]): Span[] {
  const taken: Span[] = [];
  for (const term of terms.toSorted((one, other) => other.length - one.length)) {
    for (let start = text.indexOf(term); start >= 0; start = text.indexOf(term, start + 1)) {
      const span = { start, end: start + term.length };
      if (!taken.some((one) => overlaps(one, span))) taken.push(span);
    }
  }
  return taken.sort(byStart);
}

const allMatches = (text: string, patterns: readonly RegExp[]): Span[] =>
  patterns
    .flatMap((pattern) => [...text.matchAll(pattern)])
    .map((match) => ({ start: match.index, end: match.index + match[0].length }))
    .sort(byStart);

/** Sentences that hold two and more different phrases of the template. */
function emoteTemplateSpans(text: string): Span[] {
  const hits = EMOTE_TEMPLATE_TERMS.flatMap((term) =>
    [...text.matchAll(new RegExp(term, 'g'))].map(({ index }) => ({
      term,
      start: index,
      end: index + term.length,
    })),
  ).sort(byStart);
  const groups: (typeof hits)[] = [];
  for (const hit of hits) {
    const group = groups.at(-1);
    const last = group?.at(-1);
    const isSameSentence = last && !/[。！？\n]/.test(text.slice(last.start, hit.start));
    if (group && isSameSentence) group.push(hit);
    else groups.push([hit]);
  }
  return groups
    .filter((group) => new Set(group.map(({ term }) => term)).size >= 2)
    .map((group) => ({ start: group[0]!.start, end: group.at(-1)!.end }));
}

const isPrompting = (text: string, colon: number) => {
  const next = text.slice(colon + 1, colon + 3).trimStart()[0] ?? '';
  return !QUOTE_TAIL.includes(next);
};

const promptingColons = (text: string) =>
  allMatches(text, [/[：:]/g]).filter(({ start }) => isPrompting(text, start));

function softPivots(text: string): Span[] {
  const taken = allMatches(text, PIVOT_PATTERNS);
  return allMatches(text, SEMANTIC_PIVOT_PATTERNS).filter((span) => {
    const isNew = !taken.some((one) => overlaps(one, span));
    if (isNew) taken.push(span);
    return isNew;
  });
}

interface ProseRule extends Pick<LocalFinding, 'id' | 'severity' | 'title' | 'detail'> {
  readonly find: (text: string) => readonly Span[];
}

const rule = (
  id: string,
  severity: LocalFinding['severity'],
  title: string,
  detail: string,
  find: ProseRule['find'],
): ProseRule => ({ id, severity, title, detail, find });

const terms = (list: readonly string[]) => (text: string) => nonOverlappingTerms(text, list);
const patterns = (list: readonly RegExp[]) => (text: string) => allMatches(text, list);

const RULES: readonly ProseRule[] = [
  rule(
    'hw-colon',
    'warn',
    '叙述里用了提示性冒号',
    '冒号只用来引出人物原话（后面紧跟引号）；其余改成句号或重写这句。（human-writing 1.1.0）',
    promptingColons,
  ),
  rule(
    'hw-dash',
    'warn',
    '叙述里用了破折号',
    '叙述里不用破折号；人物对白里的打断、拖音可以保留。（human-writing 1.1.0）',
    patterns([/[—–]+/g]),
  ),
  rule(
    'hw-pivot',
    'warn',
    '翻案句',
    '先立一个读者没有的误解再推翻它，是机器腔；直接从正面下判断，依据放在旁边。（human-writing 1.1.0）',
    patterns(PIVOT_PATTERNS),
  ),
  rule(
    'hw-stop',
    'warn',
    '硬停词',
    '「说白了」「说穿了」「先说结论」直接删掉或改写。（human-writing 1.1.0）',
    terms(HARD_STOPS),
  ),
  rule(
    'hw-jargon',
    'warn',
    '商业黑话',
    '改成人、动作、钱、时间与后果。（human-writing 1.1.0）',
    terms(HARD_JARGON),
  ),
  rule(
    'hw-roadsign',
    'warn',
    '洞察路标',
    '这类路标只是在给下一句抬价；删掉后直接说事。（human-writing 1.1.0）',
    patterns(ROAD_SIGN_PATTERNS),
  ),
  rule(
    'hw-pivot-soft',
    'info',
    '疑似翻案腔变形',
    '如果是在先立误解再推翻，就改成正面陈述；正常用法保留。（human-writing 1.1.0）',
    softPivots,
  ),
  rule(
    'hw-nominal',
    'info',
    '动词名词化',
    '把「进行了优化」这类写法还原成直接的动词。（human-writing 1.1.0）',
    patterns(NOMINALIZATION_PATTERNS),
  ),
  rule(
    'ai-name',
    'warn',
    'AI 高频用名',
    '这些名字在 AI 生成的网文里出现得过于集中，读者一眼就出戏；换成有记忆点的名字。（doc/68）',
    terms(AI_NAMES),
  ),
  rule(
    'ai-emote',
    'warn',
    '情绪模板堆砌',
    '同一句里堆两个以上「眉峰紧蹙／指节泛白」式配件是典型的模板腔；留一个，其余用具体动作代替。（doc/68）',
    emoteTemplateSpans,
  ),
  rule(
    'ai-denial',
    'info',
    '否认三连',
    '「我不是…我没有…别瞎说」是助手的机械否认句式；按人物口吻改写。（doc/68）',
    patterns([DENIAL_TRIO_PATTERN]),
  ),
];

const AROUND = 10;

/** A span with a little of its line around it. */
function quote(text: string, { start, end }: Span): string {
  const before = text.slice(0, start).split('\n');
  const [rest = ''] = text.slice(start).split(/\r?\n/, 1);
  const snippet = tail(before.at(-1)!, AROUND) + rest.slice(0, end - start + AROUND);
  return `第 ${before.length} 行：${snippet}`;
}

/** What is wrong with the narration; with `dialogueExempt` characters may speak as they like. */
export function proseFindings(
  text: string,
  { dialogueExempt = false }: { readonly dialogueExempt?: boolean } = {},
): LocalFinding[] {
  const prose = maskNonProse(text);
  const searched = dialogueExempt ? maskDialogue(prose) : prose;
  return RULES.flatMap(({ find, title, ...about }) => {
    const spans = find(searched);
    if (spans.length === 0) return [];
    return {
      ...about,
      category: 'ai-flavor',
      title: `${title}（${spans.length} 处）`,
      evidence: spans.slice(0, 5).map((span) => quote(text, span)),
    };
  });
}

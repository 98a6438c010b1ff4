import { describe, expect, test } from 'vitest';
import type { WritingJobKind } from '../records/writing-job';
import { JOB_LABEL, jobModelRef, normalizeJob, parseWritingJob } from './marker';

const marker = (fields: object) => `<!--nimbra-job ${JSON.stringify({ v: 1, ...fields })}-->`;
const ID = '0123abcd-0000-4000-8000-ABCDEF012345';

describe('finding the marker', () => {
  const anchor = marker({ kind: 'anchor' });
  const settle = marker({ kind: 'settle', chapter: 3 });
  test.each<[string, string | null, WritingJobKind | null]>([
    ['no text', null, null],
    ['an ordinary annotation', '改紧凑些 -->', null],
    ['text around it', `请看\n${settle}\n谢谢`, 'settle'],
    ['the last of several', `${settle}${anchor}`, 'anchor'],
    ['a last one with a bad field', `${anchor}${marker({ kind: 'settle', chapter: 0 })}`, null],
    ['one without its end, which swallows the next', `<!--nimbra-job {"v":1 ${anchor}`, null],
    ['one whose end never comes', `${anchor}<!--nimbra-job {"v":1`, 'anchor'],
    ['an end within a text', marker({ kind: 'scene-plan', chapter: 1, intent: '{}-->' }), null],
    ['two blanks', anchor.replace('job ', 'job  '), null],
    ['a blank before the end', anchor.replace('}-->', '} -->'), null],
    ['another version', anchor.replace('"v":1', '"v":"1"'), null],
    ['a name that every object has', marker({ kind: 'constructor' }), null],
    ['an empty object', '<!--nimbra-job {}-->', null],
  ])('%s', (_, body, kind) => expect(parseWritingJob(body)?.kind ?? null).toBe(kind));
});

const SHORT = {
  title: '',
  idea: '',
  shortWorkspaceId: '',
  targetWords: 8000,
  channelId: '',
  genreId: '',
  channelName: '',
  genreName: '',
  taxonomyVersion: '',
  genreHint: '',
  tagIds: [],
  tagNames: [],
};
const RADAR = {
  platform: '',
  channel: '',
  genres: '',
  readers: '',
  length: '',
  avoid: '',
  ideas: '',
  allowWeb: false,
  count: 5,
};
const COVER = { title: ' 书 ', author: '我', synopsis: '简介', model: ' p/m/x ' };

/** What was sent besides the version, and the fields that it gives; null for no job. */
test.each<[WritingJobKind, object, object | null]>([
  ['settle', { chapter: 99_999, extra: 1 }, { chapter: 99_999 }],
  ['settle', { chapter: 100_000 }, null],
  ['settle', { chapter: 3.5 }, null],
  ['settle', { chapter: '12' }, null],
  ['ai-audit', { from: 5, to: 4 }, null],
  [
    'structure-study',
    { bookId: ' b ', from: 1, to: 999_999, form: 'drama' },
    { bookId: 'b', from: 1, to: 999_999, form: 'drama', genre: '', question: '' },
  ],
  ['structure-study', { bookId: ' ', from: 1, to: 2, form: 'long' }, null],
  [
    'persona-study',
    { bookId: 'b', name: '林晚', budget: 12_001, evidenceHash: 0, aliases: [' 晚 ', '', 1] },
    { bookId: 'b', name: '林晚', budget: 12_001, evidenceHash: 0, aliases: ['晚'] },
  ],
  [
    'style-study',
    { bookId: 'b', protocol: 'v6', count: 3, sampleHash: 1 },
    { bookId: 'b', protocol: 'v6', count: 3, sampleHash: 1 },
  ],
  ['style-study', { bookId: 'b', protocol: 'v6', count: 3, sampleHash: 1, promptRef: null }, null],
  ['hook-plan-review', { generationId: `${ID}-more` }, { generationId: ID }],
  ['hook-plan-review', { generationId: ID.slice(1) }, null],
  [
    'chapter-action',
    {
      chapter: 1,
      action: 'write',
      model: 'p/m',
      overwrite: 1,
      localIds: ['', 2],
      agentIndexes: [0, -1, 'x'],
    },
    {
      chapter: 1,
      action: 'write',
      model: 'p/m',
      draftHash: '',
      auditHash: '',
      overwrite: false,
      localIds: [''],
      agentIndexes: [0],
    },
  ],
  ['chapter-action', { chapter: 1, action: 'write', model: 'p/' }, null],
  ['rebuild-workbench', { from: 1, to: 1, budget: 16_000 }, null],
  [
    'plan-step',
    { planId: ' ', stepKey: 'k', title: `  ${'题'.repeat(70)}`, hint: '  ' },
    { planId: ' ', stepKey: 'k', title: '题'.repeat(60) },
  ],
  [
    'plan-review',
    { planId: ' p ', stepKey: 'k', source: '空白', title: ' 题 ' },
    { planId: 'p', stepKey: 'k', source: '空白', title: ' 题 ', hint: '' },
  ],
  ['plan-review', { planId: ' ', stepKey: 'k', source: '空白' }, null],
  [
    'oneclick',
    { synopsis: ' 梗概 ', hookPlan: false },
    { synopsis: ' 梗概 ', presetId: '', extra: '', reviewGate: true, restartPlan: false },
  ],
  ['oneclick', { synopsis: '  ' }, null],
  ['backfill', { tail: 60, model: '/m' }, { synopsis: '', presetId: '', extra: '', tail: 5 }],
  ['backfill', { tail: 0 }, { synopsis: '', presetId: '', extra: '', tail: 0 }],
  ['batch', { count: 7 }, { count: 3 }],
  ['batch', { count: 4, model: 'p/m' }, { count: 4, model: 'p/m' }],
  ['oneclick-attach', { mode: 'batch', startedAt: 0 }, null],
  ['short', { title: '', idea: '' }, SHORT],
  ['short', { title: '  ', idea: '' }, null],
  ['short', { title: '' }, null],
  ['short-attach', { title: '', idea: '', knowledgeOff: true }, SHORT],
  ['short-no-knowledge', { title: '', idea: '' }, { ...SHORT, knowledgeOff: true }],
  [
    'short-cloud',
    { title: ' 雪 ', idea: '', knowledgeOff: true, tagIds: ['a', '', 'b', 'c', 'd'], auditModel: ' m ' },
    { ...SHORT, title: '雪', knowledgeOff: true, tagIds: ['a', 'b', 'c'], auditModel: 'm' },
  ],
  ['short-radar', { input: { targetWords: 8000 } }, null],
  ['radar', {}, { input: RADAR }],
  [
    'radar',
    { resultPath: '选题雷达/20260102-123456789-雷达.json', input: { count: 10, material: '' } },
    { resultPath: '选题雷达/20260102-123456789-雷达.json', input: { ...RADAR, material: '' } },
  ],
  ['radar', { resultPath: '选题雷达/../雷达.json' }, null],
  ['radar', { resultPath: null }, null],
  ['book-cover', COVER, { title: '书', author: '我', synopsis: '简介', size: '', model: 'p/m/x' }],
  ['book-cover', { ...COVER, size: '512x512' }, null],
])('%s %j', (kind, sent, fields) => {
  expect(normalizeJob({ v: 1, kind, ...sent })).toEqual(fields && { v: 1, kind, ...fields });
});

test('every kind has its label', () => expect(Object.keys(JOB_LABEL)).toHaveLength(38));

test("a job's model splits at the first slash", () => {
  const job = (fields: object) => normalizeJob({ v: 1, kind: 'batch', ...fields })!;
  expect(jobModelRef(job({ model: 'p/m/x' }))).toEqual({ providerId: 'p', modelId: 'm/x' });
  expect(jobModelRef(job({}))).toBeNull();
});

import { expect, test } from 'vitest';
import { CodedError } from '../../common/errors';
import { sampleShort } from '../../stand-ins/service/gateway/sample-short';
import { makeCore } from '../oneclick/testing';
import { parseShortRadar, radarToIdea, scoresOf, shortRadarWarnings, tooSimilar } from './radar';
import { pickRadarReply, runShortRadarChat } from './radar-chat';
import { buildShortRadarPrompt, DEFAULT_SHORT_RADAR_INPUT } from './radar-prompt';
import { FALLBACK_SHORT_TAXONOMY } from './taxonomy';

const topic = (title: string, logline: string, demand = 5) => ({ title, logline, score: { demand } });
const scored = (demand: number, competition: number, differentiation: number, fit: number, click: number) =>
  scoresOf({ demand, competition, differentiation, fit, click }).total;

test('scores are weighed by the client; what is missing counts five', () => {
  expect([scored(8, 3, 7, 9, 6), scored(9, 2, 8, 7, 8)]).toEqual([7.5, 8.1]);
  expect(scoresOf({ demand: 12, competition: '3', fit: -3 })).toMatchObject({
    demand: 10,
    competition: 5,
    fit: 0,
    inferred: ['competition', 'differentiation', 'click'],
  });
});

test('one story told twice stays once, in its better version', () => {
  const reply = {
    candidates: [topic('《雨夜》', '甲等船'), topic('雨夜！', '乙等人', 9), { title: '没有梗概' }],
  };
  const { result } = parseShortRadar(`好的\n\`\`\`json\n${JSON.stringify(reply)}\n\`\`\``);
  expect(result?.candidates.map(({ logline }) => logline)).toEqual(['乙等人']);
  const long = '守渡口的少年在雨夜里送走最后一船人却发现多出一个人';
  expect(tooSimilar(topic('甲', long), topic('乙', `${long}。`))).toBe(true);
  expect(tooSimilar(topic('甲', '等船'), topic('乙', '等船'))).toBe(false);
});

test.each([
  ['[1]', '回复里没有找到选题'],
  ['{"candidates":[{"title":"甲"}]}', '候选选题是空的，或者缺书名、一句话梗概'],
])('the answer %s is refused', (reply, error) => {
  expect(parseShortRadar(reply)).toEqual({ result: null, error });
});

test('a thin result says how thin it is', () => {
  const reply = { candidates: [topic('甲', '梗概')], signals: [{ trend: '势', source: '作者材料' }] };
  const { result } = parseShortRadar(JSON.stringify(reply));
  const { overall, byCandidate } = shortRadarWarnings(result!, true);
  expect(overall).toHaveLength(3);
  expect(byCandidate.get(0)).toHaveLength(4);
  const idea = radarToIdea(result!.candidates[0]!, { avoid: '鬼 ', reader: '' });
  expect(idea).toBe('梗概\n不要写：鬼');
});

const prompt = (patch: object, seen?: ReturnType<typeof topic>[]) =>
  buildShortRadarPrompt(
    { ...DEFAULT_SHORT_RADAR_INPUT, ...patch },
    FALLBACK_SHORT_TAXONOMY,
    '2026-03-07',
    null,
    seen,
  );

test('another batch is told which topics the author has seen', () => {
  const seen = [topic('雨夜', '甲等船'), topic('旧账', '乙还钱')];
  expect(prompt({ avoid: '不写鬼 ' }, seen)).toContain(
    '- 不要写：不写鬼；上一批已经出过的选题：《雨夜》（甲等船）、《旧账》（乙还钱）\n',
  );
  expect(prompt({})).not.toContain('不要写：');
});

test.each([
  [0, 5],
  [2.4, 3],
  [4.6, 5],
  [10, 8],
  [Number.NaN, 5],
])('a wish for %d topics orders %i', (count, ordered) => {
  expect(prompt({ count })).toContain(`**${ordered} 个原创短篇选题**`);
});

test('the order shows the genres of the channel and fits the length', () => {
  const text = prompt({ channelId: 'general', targetWords: 20000 });
  expect(text).toContain('约 20000 字 / 12 节（每节约 1667 字）');
  expect(text).toContain('- 题材：era=年代、republican=民国旧影、');
  expect(text).toContain('可能为空）\n（没有）\n');
  const form = text.slice(text.indexOf('\n{\n'), text.lastIndexOf('}') + 1);
  expect(Object.keys(JSON.parse(form))).toEqual(['generatedAt', 'signals', 'candidates', 'honesty']);
});

test('the answer is the last one that holds an object', () => {
  const said = (content: string, role: 'user' | 'assistant' = 'assistant') =>
    ({ role, content, meta_json: null }) as const;
  expect(pickRadarReply([said('{"a":1} '), said('以上。'), said('{', 'user')])).toBe('{"a":1}');
  expect(pickRadarReply([said('没有'), said('  ')])).toBe('没有');
});

test('the radar waits for a busy assistant, reads its answer from the chat, and can be stopped', async () => {
  const order = prompt({});
  const reply = sampleShort(order.replaceAll('**', ''), () => '')!.reply;
  let refusals = 3;
  const core = makeCore({
    'local-agent:chat-messages': () => [{ role: 'assistant', content: reply }],
    'local-agent:chat-send': () => {
      refusals -= 1;
      if (refusals >= 0) throw new CodedError('AGENT_BUSY', '忙');
      setImmediate(() => core.endTurn());
      return { started: true };
    },
  });
  const { invoke, on } = core.deps;
  const services = { invoke, on, sleep: async () => {}, now: () => new Date(2026, 2, 7, 9, 5) };
  const done = await runShortRadarChat({ workspaceId: 'book', prompt: order }, services);
  expect(parseShortRadar(done.reply).result?.candidates).toHaveLength(3);

  refusals = 1;
  const stopped = runShortRadarChat(
    { workspaceId: 'book', prompt: order, isCancelled: () => refusals === 0 },
    services,
  );
  await expect(stopped).rejects.toThrow('已停止');
});

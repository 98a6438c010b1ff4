// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { StageAudio } from './audio';
import { cfg, type RuntimeConfig } from './config';
import { Music } from './music';
import { Timeline } from './timeline';
import { itemsOf, Voice } from './voice';

/** The element that plays the music. */
class Track {
  static last: Track;
  volume = 1;
  readonly play = vi.fn(async () => {
    if (Track.refuses) throw new Error('no gesture');
  });
  readonly pause = vi.fn();
  static refuses = false;

  constructor() {
    Track.last = this;
  }
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('Audio', Track);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const config = (more: Partial<RuntimeConfig> = {}): RuntimeConfig => ({ ...cfg(), bgmVolume: 0.4, ...more });
const music = (more?: Partial<RuntimeConfig>) =>
  new Music(
    config(more),
    () => false,
    () => 'bgm.mp3',
  );

test('the music comes in, steps back under speech, and ends once', async () => {
  const bgm = music();
  bgm.start();
  await vi.advanceTimersByTimeAsync(960);
  expect(Track.last.volume).toBeCloseTo(0.4);
  bgm.duck(true);
  await vi.advanceTimersByTimeAsync(240);
  expect(Track.last.volume).toBeCloseTo(0.14);
  bgm.stop(1700);
  bgm.stop(0);
  bgm.duck(false);
  await vi.advanceTimersByTimeAsync(1859);
  expect(Track.last.pause).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(Track.last.volume).toBe(0);
  expect(Track.last.pause).toHaveBeenCalledOnce();
});

test('music that may not play yet starts with the next try', async () => {
  Track.refuses = true;
  const bgm = music();
  bgm.start();
  await vi.advanceTimersByTimeAsync(60);
  expect(Track.last.volume).toBe(0);
  Track.refuses = false;
  bgm.stop();
  bgm.start();
  await vi.advanceTimersByTimeAsync(900);
  expect(Track.last.volume).toBeCloseTo(0.4);
});

test('no music is asked for where it is off', () => {
  const created = vi.fn();
  vi.stubGlobal('Audio', created);
  for (const more of [{ bgm: false }, { bgmVolume: 0 }, { sound: false }]) music(more).start();
  expect(created).not.toHaveBeenCalled();
});

test.each([
  ['zh', ['zh-CN']],
  ['both', ['zh-CN', 'en-US']],
  ['en', ['en-US']],
])('the voice speaks "%s"', (voiceLang, langs) => {
  expect(itemsOf('Hello', '你好', voiceLang).map(({ lang }) => lang)).toEqual(langs);
});

test('a line that never reports its end is over all the same, and a silent screen waits for none', async () => {
  const speak = vi.fn();
  vi.stubGlobal('speechSynthesis', { speak, getVoices: () => [], cancel() {} });
  vi.stubGlobal('SpeechSynthesisUtterance', class {});
  const voiceWith = (more: Partial<RuntimeConfig>) => {
    const used = config({ voiceLead: 5000, voiceCue: false, ...more });
    return new Voice(used, new Timeline(1), new StageAudio(used), music());
  };
  expect(await voiceWith({ voice: false }).ttsLine('', '你好')).toBe(0);
  const done = vi.fn();
  void voiceWith({ voice: true }).ttsLine('', '你好').then(done);
  await vi.advanceTimersByTimeAsync(1199);
  expect(speak).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(speak).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(3000);
  expect(done).toHaveBeenCalledOnce();
});

test('a line that is cut short leaves the meter to the one that speaks now', async () => {
  const spoken: { onstart(): void; onerror(): void }[] = [];
  const speak = (utterance: (typeof spoken)[number]) => spoken.push(utterance);
  vi.stubGlobal('speechSynthesis', { speak, getVoices: () => [], cancel() {} });
  vi.stubGlobal('SpeechSynthesisUtterance', class {});
  const used = config({ voice: true, voiceCue: false });
  const voice = new Voice(used, new Timeline(1), new StageAudio(used), music());
  const meter = document.createElement('div');
  voice.attach(meter);
  for (const text of ['正在连接', '正在获取']) {
    void voice.say('', text);
    await vi.advanceTimersByTimeAsync(200);
    spoken.at(-1)!.onstart();
  }
  spoken[0]!.onerror();
  expect(meter.className).toBe('kru-on');
  spoken[1]!.onerror();
  expect(meter.className).toBe('');
});

test('a recording is fetched once, whether it comes or not', async () => {
  const fetched = vi.fn(async () => ({ ok: false }));
  vi.stubGlobal('fetch', fetched);
  const audio = new StageAudio(config(), (name) => `${name}.mp3`);
  expect(await Promise.all([audio.ensureAsset('line-6'), audio.ensureAsset('line-6')])).toEqual([
    false,
    false,
  ]);
  expect(await audio.ensureAsset('line-6')).toBe(false);
  expect(fetched).toHaveBeenCalledOnce();
  expect(await new StageAudio(config({ voiceSource: 'tts' }), () => 'x').ensureAsset('line-6')).toBe(false);
  expect(fetched).toHaveBeenCalledOnce();
});

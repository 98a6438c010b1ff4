import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { JobContext, WritingJobMessage } from '../../common/records/writing-job';
import { COCKPIT_MAX_CHARS, type JobPage, WritingJobHost, writeCockpitSnapshot } from './writing-job-host';

class Page extends EventEmitter implements JobPage {
  readonly sent: WritingJobMessage[] = [];
  destroyed = false;
  isDestroyed = () => this.destroyed;
  send = (_channel: string, message: WritingJobMessage) => void this.sent.push(message);
  destroy() {
    this.destroyed = true;
    this.emit('destroyed');
  }
}

const context: JobContext = {
  taskId: 't1',
  shortId: 'T-1',
  workspaceId: 'w1',
  annotationId: 'a1',
  annotationShortId: 'A-1',
  job: { v: 1, kind: 'anchor' },
  replies: [],
};

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

describe('compose', () => {
  it('takes the first answer of the page and ignores one that comes after the time-out', async () => {
    const host = new WritingJobHost();
    const page = new Page();
    host.register(page);
    const first = host.compose(context);
    const second = host.compose(context);
    const [one, two] = page.sent as { requestId: string }[];
    host.reply(one!.requestId, { prompt: '写' });
    await expect(first).resolves.toEqual({ prompt: '写' });
    vi.advanceTimersByTime(30_000);
    host.reply(two!.requestId, { prompt: '迟到' });
    await expect(second).resolves.toEqual({ error: '电脑端界面 30 秒内没有组装好提示词', fatal: false });
  });

  it('fails at once without a window', async () => {
    await expect(new WritingJobHost().compose(context)).resolves.toEqual({
      error: '电脑端栖墨的主窗口没有打开',
      fatal: false,
    });
  });
});

describe('run', () => {
  it('lives as long as the page reports, and fails as retryable when it falls silent', async () => {
    const host = new WritingJobHost();
    host.register(new Page());
    const seen: string[] = [];
    const result = host.run(context, (text) => void seen.push(text));
    vi.advanceTimersByTime(299_000);
    host.progress('t1', '  ');
    vi.advanceTimersByTime(299_000);
    host.progress('t1', ' 第一章 ');
    vi.advanceTimersByTime(300_000);
    await expect(result).resolves.toMatchObject({ ok: false, retryable: true });
    expect(seen).toEqual(['第一章']);
  });

  it('ends as cancelled when stopped; a late result changes nothing', async () => {
    const host = new WritingJobHost();
    const page = new Page();
    host.register(page);
    const result = host.run(context, () => undefined);
    host.stop('t1');
    host.finish('t1', { ok: true, replyBody: '好了', annotationStatus: 'resolved' });
    await expect(result).resolves.toMatchObject({ ok: false, cancelled: true });
    expect(page.sent.at(-1)).toEqual({ type: 'stop', taskId: 't1', workspaceId: 'w1', job: context.job });
  });

  it('is dropped when the page loads again or its window goes, but not by an earlier window', async () => {
    const host = new WritingJobHost();
    const [old, page] = [new Page(), new Page()];
    host.register(old);
    const reloaded = host.run(context, () => undefined);
    host.register(page);
    await expect(reloaded).resolves.toMatchObject({ error: '电脑端界面重新载入了，请重新下发' });
    const closed = host.run(context, () => undefined);
    old.destroy();
    expect(host.available()).toBe(true);
    page.destroy();
    await expect(closed).resolves.toMatchObject({ error: '电脑端栖墨的主窗口关掉了' });
  });
});

it('opens the main window when it is needed and waits until its page has registered', async () => {
  const host = new WritingJobHost();
  host.setOpener(() => void setTimeout(() => host.register(new Page()), 1000));
  const waiting = host.ensureAvailable();
  await vi.advanceTimersByTimeAsync(1300);
  await expect(waiting).resolves.toBe(true);
});

describe('the cockpit snapshot', () => {
  it.each([
    ['not json', '驾驶舱快照不是 JSON'],
    ['', '驾驶舱快照不是 JSON'],
    ['x'.repeat(COCKPIT_MAX_CHARS + 1), '驾驶舱快照过大'],
  ])('refuses %.10s', async (text, message) => {
    const target = { resolveSafe: async (path: string) => path, writeLocal: vi.fn() };
    await expect(writeCockpitSnapshot(text, target)).rejects.toMatchObject({
      code: 'INVALID_ARGUMENT',
      message,
    });
    expect(target.writeLocal).not.toHaveBeenCalled();
  });

  it('writes through the hosted folder, and says so when there is none', async () => {
    const target = { resolveSafe: async (path: string) => path, writeLocal: vi.fn() };
    await expect(writeCockpitSnapshot('{"v":1}', target)).resolves.toEqual({ ok: true });
    expect(target.writeLocal).toHaveBeenCalledWith('写作任务/驾驶舱快照.json', '{"v":1}');
    await expect(writeCockpitSnapshot('{}', null)).resolves.toEqual({ ok: false, reason: 'not-hosted' });
  });
});

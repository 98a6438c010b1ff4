import { readFileSync } from 'node:fs';
import { extname, join } from 'node:path';
import { type CDPSession, chromium } from 'playwright-core';
import { findBrowser } from '../../stand-ins/desktop/find-browser';
import type { Figure } from './figure';

const QUARTER = 2_500;
const PIECE = '雨点落在瓦上，起初疏，后来连成一片。';
const UI = join(process.cwd(), 'dist/ui');
const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
};

/** A core in whose only chat a turn runs. */
const ANSWERS: Readonly<Record<string, unknown>> = {
  'auth:restore': { authenticated: true, profile: { userId: 'u' }, keychain: 'os-keychain' },
  'settings:get': { settings: { theme: 'light' }, keychain: 'os-keychain' },
  'workspace:list': [{ id: 'w', name: '夜雨', hostIsMe: true, localPath: '/书稿' }],
  'local-agent:status': {
    runtime: { available: true },
    running: [{ workspaceId: 'w', kind: 'chat', id: 'c' }],
  },
  'local-agent:live': {},
  'local-agent:providers': { providers: [], defaultModel: null },
  'local-agent:chats': [{ id: 'c', workspace_id: 'w', title: '长篇', model_label: '' }],
  'local-agent:chat-messages': [],
  'local-agent:queue': { items: [], paused: null },
  'agent:tasks': [],
  'agent:prompts': [],
};

type Push = (seq: number, delta: string) => void;

/** Runs in the page before its own scripts. */
function standInForCore(answers: Readonly<Record<string, unknown>>) {
  const listeners: ((payload: unknown) => void)[] = [];
  const push: Push = (seq, delta) => {
    for (const tell of listeners) tell({ chatId: 'c', seq, event: { type: 'text', delta } });
  };
  const invoke = async (channel: string) => {
    if (channel in answers) return answers[channel];
    throw { code: 'INTERNAL', message: channel };
  };
  const on = (channel: string, listener: (payload: unknown) => void) => {
    if (channel === 'agent:chat-event') listeners.push(listener);
    return () => {};
  };
  Object.assign(window, { push, nimbra: { invoke, on, setZoomFactor() {} } });
}

/** Streams a quarter of the answer, a dozen pieces in each frame. */
const stream = ({ from, count, piece }: { from: number; count: number; piece: string }) =>
  new Promise<void>((done) => {
    const { push } = window as unknown as { push: Push };
    let seq = from;
    const frame = () => {
      for (let at = 0; at < 12 && seq < from + count; at++) {
        seq += 1;
        push(seq, seq % 8 === 0 ? `${piece}\n\n` : piece);
      }
      if (seq < from + count) requestAnimationFrame(frame);
      else setTimeout(done, 200);
    };
    frame();
  });

/** Milliseconds for which the page's main thread has worked. */
async function worked(session: CDPSession): Promise<number> {
  const { metrics } = await session.send('Performance.getMetrics');
  return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0) * 1000;
}

export default async function (): Promise<Figure[]> {
  const browser = await chromium.launch({ executablePath: findBrowser() });
  try {
    const page = await browser.newPage({ viewport: { width: 1360, height: 880 } });
    await page.addInitScript(standInForCore, ANSWERS);
    await page.route('**/*', (route) => {
      const path = new URL(route.request().url()).pathname;
      const file = join(UI, path === '/' ? 'index.html' : path);
      return route.fulfill({ contentType: TYPES[extname(file)], body: readFileSync(file) });
    });
    await page.goto('https://vellicor.test/#agent-center');
    await page.getByText('正在执行').first().waitFor();
    const session = await page.context().newCDPSession(page);
    await session.send('Performance.enable');
    const quarters: number[] = [];
    for (let quarter = 0; quarter < 4; quarter++) {
      const before = await worked(session);
      await page.evaluate(stream, { from: quarter * QUARTER, count: QUARTER, piece: PIECE });
      quarters.push((await worked(session)) - before);
    }
    const [first = 0, , , last = 0] = quarters;
    return [
      {
        name: 'drawing the last quarter of a long answer against the first',
        ratio: last / first,
        aim: 'under 1.5',
        measured: `${last.toFixed(0)} ms against ${first.toFixed(0)} ms for ${QUARTER} pieces each`,
      },
    ];
  } finally {
    await browser.close();
  }
}

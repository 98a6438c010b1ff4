import { readdirSync, readFileSync } from 'node:fs';
import { extname, join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { build } from 'esbuild';
import { type Browser, chromium } from 'playwright-core';
import type { Requests } from '../../common/channels';
import { findBrowser } from '../../stand-ins/desktop/find-browser';
import type { Figure } from './figure';

const ROUNDS = 15;
const UI = join(process.cwd(), 'dist/ui');
const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
};

const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;

export default async function (): Promise<Figure[]> {
  const browser = await chromium.launch({ executablePath: findBrowser() });
  try {
    return [await start(browser), await firstScript()];
  } finally {
    await browser.close();
  }
}

/** A core that answers at once, so that the window alone is measured. */
const ANSWERS: { readonly [C in keyof Requests]?: unknown } = {
  'auth:restore': {
    authenticated: true,
    profile: { userId: 'u', nickname: '执笔人' },
    keychain: 'os-keychain',
  },
  'settings:get': { settings: { theme: 'light' }, keychain: 'os-keychain' },
  'workspace:list': [],
  'agent:preset-query': {},
  'local-agent:providers': { providers: [] },
  'binding:consume-pending': { path: null },
};

/** Runs in the page before its own scripts. */
function standInForCore(answers: Readonly<Record<string, unknown>>) {
  const invoke = async (channel: string) => {
    if (channel in answers) return answers[channel];
    throw { code: 'INTERNAL', message: channel };
  };
  const usable = new Promise<number>((done) => {
    const look = () => {
      const drawn = document.querySelector('nav') !== null;
      requestAnimationFrame(drawn ? () => done(performance.now()) : look);
    };
    look();
  });
  Object.assign(window, { usable, nimbra: { invoke, on: () => () => {}, setZoomFactor() {} } });
}

async function start(browser: Browser): Promise<Figure> {
  const page = await browser.newPage({ viewport: { width: 1360, height: 880 } });
  await page.addInitScript(standInForCore, ANSWERS);
  await page.route('**/*', (route) => {
    const path = new URL(route.request().url()).pathname;
    if (path === '/empty.html') return route.fulfill({ contentType: 'text/html', body: '<nav>.</nav>' });
    const file = join(UI, path === '/' ? 'index.html' : path);
    return route.fulfill({ contentType: TYPES[extname(file)], body: readFileSync(file) });
  });

  /** From the start of the page until its navigation has been painted. */
  const untilUsable = async (path: string) => {
    await page.goto(`https://vellicor.test/${path}`, { waitUntil: 'commit' });
    return page.evaluate(() => (window as unknown as { usable: Promise<number> }).usable);
  };
  const ours: number[] = [];
  const empty: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    ours.push(await untilUsable(''));
    empty.push(await untilUsable('empty.html'));
  }
  const [full, bare] = [median(ours), median(empty)];
  return {
    name: 'a usable main window against an empty page',
    ratio: full / bare,
    aim: 'under 4',
    measured: `${full.toFixed(0)} ms against ${bare.toFixed(0)} ms`,
  };
}

async function firstScript(): Promise<Figure> {
  const assets = join(UI, 'assets');
  const name = readdirSync(assets).find((file) => /^index-.*\.js$/.test(file))!;
  const ours = gzipSync(readFileSync(join(assets, name))).length;
  const { outputFiles } = await build({
    stdin: {
      contents: "import { createRoot } from 'react-dom/client'; createRoot(document.body).render('.');",
      resolveDir: process.cwd(),
    },
    bundle: true,
    minify: true,
    write: false,
    define: { 'process.env.NODE_ENV': '"production"' },
  });
  const react = gzipSync(outputFiles[0]!.contents).length;
  return {
    name: 'the first script against React alone, compressed',
    ratio: ours / react,
    aim: 'under 2',
    measured: `${(ours / 1000).toFixed(0)} kB against ${(react / 1000).toFixed(0)} kB`,
  };
}

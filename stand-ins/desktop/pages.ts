import { readFile } from 'node:fs/promises';
import { basename, dirname, extname, join, sep } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Route } from 'playwright-core';

/** One fixed origin for the built pages, so that their storage survives a restart. */
const ORIGIN = 'https://vellicor.invalid';

const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
};

/** A player asks for the rest of a film at once; it gets it in pieces of this size. */
const PIECE = 4 * 1024 * 1024;

export type SchemeHandler = (request: Request) => Response | Promise<Response>;

/** What pages load: the built files under the fixed origin, and the schemes that the core answers. */
export class Pages {
  /** The folder of the loaded page. */
  #root = '';
  /** Origins of a development server that a window was told to load. */
  readonly #live = new Set<string>();
  readonly schemes = new Map<string, SchemeHandler>();

  /** The address under which a window loads a built page. */
  addressOf(file: string, hash = ''): string {
    this.#root = dirname(file);
    return `${ORIGIN}/${encodeURIComponent(basename(file))}${hash === '' ? '' : `#${hash}`}`;
  }

  allow(url: string): void {
    this.#live.add(new URL(url).origin);
  }

  /** The address as the core knows it: that of the file on disk. */
  fileUrlOf(url: string): string {
    if (!url.startsWith(`${ORIGIN}/`)) return url;
    const { pathname, search, hash } = new URL(url);
    return pathToFileURL(join(this.#root, decodeURIComponent(pathname))).href + search + hash;
  }

  async serve(route: Route): Promise<void> {
    const request = route.request();
    const url = new URL(request.url());
    const handler = this.schemes.get(url.protocol.slice(0, -1));
    if (handler) return answer(route, handler);
    if (this.#live.has(url.origin)) return route.continue();
    if (url.origin !== ORIGIN) return route.abort('blockedbyclient');
    const file = join(this.#root, decodeURIComponent(url.pathname));
    if (!file.startsWith(this.#root + sep)) return route.abort('accessdenied');
    const body = await readFile(file).catch(() => null);
    if (body === null) return route.fulfill({ status: 404, body: '' });
    return route.fulfill({ body, contentType: TYPES[extname(file)] ?? 'application/octet-stream' });
  }
}

async function answer(route: Route, handler: SchemeHandler): Promise<void> {
  const asked = route.request();
  const response = await handler(
    new Request(asked.url(), { method: asked.method(), headers: await asked.allHeaders() }),
  );
  const headers = Object.fromEntries(response.headers);
  const parts: Uint8Array[] = [];
  let size = 0;
  const limit = response.status === 206 ? PIECE : Number.POSITIVE_INFINITY;
  const reader = response.body?.getReader();
  while (reader && size < limit) {
    const { done, value } = await reader.read();
    if (done) break;
    parts.push(value);
    size += value.length;
  }
  await reader?.cancel();
  const range = /^bytes (\d+)-\d+\/(\d+|\*)$/.exec(headers['content-range'] ?? '');
  if (range) headers['content-range'] = `bytes ${range[1]}-${Number(range[1]) + size - 1}/${range[2]}`;
  headers['content-length'] = String(size);
  await route.fulfill({ status: response.status, headers, body: Buffer.concat(parts) });
}

import { lookup } from 'node:dns';
import { BlockList, isIP, type LookupFunction } from 'node:net';
import { z } from 'zod';
import { loadUndici } from '../network';
import { type ToolContext, tool } from './tool';

const PAGE_MAX_BYTES = 5 * 1024 * 1024;
const PAGE_CHARS = 40_000;
const PAGE_TIMEOUT_MS = 30_000;
const MAX_REDIRECTS = 5;

const PRIVATE = new BlockList();
for (const [net, bits] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
] as const) {
  PRIVATE.addSubnet(net, bits, 'ipv4');
}
PRIVATE.addAddress('::', 'ipv6');
PRIVATE.addAddress('::1', 'ipv6');
PRIVATE.addSubnet('fc00::', 7, 'ipv6');
PRIVATE.addSubnet('fe80::', 10, 'ipv6');

const isPrivate = (address: string) => PRIVATE.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4');
const refusal = (host: string) => new Error(`${host} 是本机或局域网地址，不能用 WebFetch 访问`);

/** A page may name any address: services of this computer and its network are not for the model to read. */
const publicLookup: LookupFunction = (host, options, callback) =>
  lookup(host, options, (error, address, family) => {
    const addresses = Array.isArray(address) ? address.map((one) => one.address) : [address];
    if (!error && addresses.some(isPrivate)) callback(refusal(host), address as string, family);
    else callback(error, address as string, family);
  });

async function openPage(url: string, context: ToolContext): Promise<Response> {
  let fetch = context.fetch;
  if (fetch === globalThis.fetch) {
    const undici = await loadUndici();
    const dispatcher = new undici.Agent({ connect: { lookup: publicLookup } });
    fetch = ((at: string, init: object) =>
      undici.fetch(at, { ...init, dispatcher })) as unknown as typeof fetch;
  }
  const signal = AbortSignal.timeout(PAGE_TIMEOUT_MS);
  let at = new URL(url);
  for (let hops = 0; hops <= MAX_REDIRECTS; hops++) {
    if (!/^https?:$/.test(at.protocol)) throw new Error('只支持 http 和 https 网址');
    const host = at.hostname.replace(/^\[|\]$/g, '');
    if (host === 'localhost' || (isIP(host) && isPrivate(host))) throw refusal(host);
    const response = await fetch(at.href, {
      signal,
      redirect: 'manual',
      headers: { accept: 'text/*,*/*;q=0.5' },
    });
    const next = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null;
    if (!next) return response;
    at = new URL(next, at);
  }
  throw new Error('网页转址次数太多');
}

async function bodyOf(response: Response): Promise<Buffer> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of response.body ?? []) {
    pieces.push(piece);
    size += piece.length;
    if (size > PAGE_MAX_BYTES) break;
  }
  return Buffer.concat(pieces).subarray(0, PAGE_MAX_BYTES);
}

/** The text of a page in the character set that it names. */
export function pageText(bytes: Buffer, contentType: string): string {
  const isHtml =
    /html|xml/i.test(contentType) || /^\s*<(?:!doctype|html)/i.test(bytes.toString('latin1', 0, 200));
  const named = /charset\s*=\s*["']?([\w-]+)/i;
  const charset =
    named.exec(contentType)?.[1] ?? named.exec(bytes.toString('latin1', 0, 2048))?.[1] ?? 'utf-8';
  let text: string;
  try {
    text = new TextDecoder(charset).decode(bytes);
  } catch {
    text = bytes.toString('utf8');
  }
  return isHtml ? textOfHtml(text) : text;
}

const ENTITIES: Readonly<Record<string, string>> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  nbsp: ' ',
};

function textOfHtml(html: string): string {
  return html
    .replace(/<!--[\s\S]*?-->|<(script|style|noscript|svg|template)\b[\s\S]*?<\/\1\s*>/gi, ' ')
    .replace(/<a\b[^>]*\bhref\s*=\s*["'](https?:[^"']+)["'][^>]*>([\s\S]*?)<\/a\s*>/gi, '$2 ($1) ')
    .replace(/<(?:br|\/p|\/div|\/li|\/tr|\/h[1-6]|\/section|\/article)\b[^>]*>/gi, '\n')
    .replace(/<[^>]+>/g, ' ')
    .replace(/&(?:#(\d+)|#x([\da-f]+)|(\w+));/gi, (whole, decimal, hex, name) => {
      if (name) return ENTITIES[name.toLowerCase()] ?? whole;
      const code = decimal ? Number(decimal) : Number.parseInt(hex, 16);
      return code <= 0x10ffff ? String.fromCodePoint(code) : whole;
    })
    .replace(/[^\S\n]+/g, ' ')
    .replace(/ ?\n[ \n]*/g, '\n')
    .trim();
}

export const WebFetch = tool({
  kind: 'looks',
  description: '打开一个网址，返回网页的文字。',
  input: z.object({ url: z.url() }),
  async run({ url }, context) {
    const response = await openPage(url, context);
    const text = pageText(await bodyOf(response), response.headers.get('content-type') ?? '');
    const shown = text.length > PAGE_CHARS ? `${text.slice(0, PAGE_CHARS)}\n（网页太长，只取开头）` : text;
    if (!response.ok) throw new Error(`网页返回 HTTP ${response.status}：${shown.slice(0, 500)}`);
    return shown || '（网页没有文字）';
  },
});

export const WebSearch = tool({
  kind: 'looks',
  description: '在互联网上搜索，返回找到的内容和出处。',
  input: z.object({ query: z.string().min(1) }),
  async run({ query }, { searchWeb }) {
    if (searchWeb) return searchWeb(query);
    throw new Error('所选助手不带联网搜索。可以用 WebFetch 打开搜索引擎的结果页或已知的网址。');
  },
});

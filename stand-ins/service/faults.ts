import type { FastifyReply, FastifyRequest } from 'fastify';
import { fail } from './refusals';

/** What a test can do to the answers of the service. */
type Fault =
  /** the connection breaks without an answer */
  | { readonly kind: 'offline' }
  | { readonly kind: 'slow'; readonly ms: number }
  /** no answer until the rule is taken back */
  | { readonly kind: 'held' }
  | { readonly kind: 'refuse'; readonly status: number; readonly code?: string; readonly detail?: unknown }
  /** a gateway's error page in place of the JSON reply */
  | { readonly kind: 'html'; readonly status: number }
  /** what a hotel's network answers to every address */
  | { readonly kind: 'login-page' };

export type FaultRule = Fault & {
  readonly method?: string;
  /** the beginning of the path, or a pattern for it; every path when missing */
  readonly path?: string | RegExp;
  /** how many requests it hits; until it is taken back when missing */
  readonly times?: number;
};

const LOGIN_PAGE =
  '<!doctype html><html><body><h1>欢迎使用无线网络</h1><form>房间号 <input></form></body></html>';

interface Entry {
  readonly rule: FaultRule;
  left: number;
  /** Resolves when the rule is taken back. */
  readonly lifted: Promise<void>;
  lift(): void;
}

export class Faults {
  private rules: Entry[] = [];

  /** Adds a rule; the function returned takes it back. */
  add(rule: FaultRule): () => void {
    let lift = () => {};
    const lifted = new Promise<void>((done) => {
      lift = done;
    });
    const entry = { rule, left: rule.times ?? Number.POSITIVE_INFINITY, lifted, lift };
    this.rules.push(entry);
    return () => {
      this.rules = this.rules.filter((one) => one !== entry);
      lift();
    };
  }

  clear(): void {
    for (const { lift } of this.rules) lift();
    this.rules = [];
  }

  take(method: string, url: string): Entry | null {
    const path = url.split('?')[0] ?? url;
    const entry = this.rules.find(({ rule, left }) => left > 0 && hits(rule, method, path));
    if (!entry) return null;
    entry.left -= 1;
    return entry;
  }

  async apply(request: FastifyRequest, reply: FastifyReply): Promise<unknown> {
    const entry = this.take(request.method, request.url);
    if (!entry) return;
    const { rule, lifted } = entry;
    switch (rule.kind) {
      case 'offline':
        reply.hijack();
        request.raw.socket.destroy();
        return reply;
      case 'slow':
        await new Promise((resolve) => setTimeout(resolve, rule.ms).unref());
        return;
      case 'held':
        return lifted;
      case 'refuse':
        return fail(rule.status, rule.code ?? `TEST_${rule.status}`, '服务按测试要求拒绝了请求', rule.detail);
      case 'html':
        return reply
          .code(rule.status)
          .type('text/html; charset=utf-8')
          .send(`<html><body><h1>${rule.status} Bad Gateway</h1></body></html>`);
      case 'login-page':
        return reply.code(200).type('text/html; charset=utf-8').send(LOGIN_PAGE);
    }
  }
}

function hits(rule: FaultRule, method: string, path: string): boolean {
  if (rule.method && rule.method !== method) return false;
  if (rule.path === undefined) return true;
  return typeof rule.path === 'string' ? path.startsWith(rule.path) : rule.path.test(path);
}

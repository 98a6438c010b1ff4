import { CodedError } from '../../common/errors';
import type { HookDto } from '../../common/records/hooks';
import { IDLE_ASSISTANT, treeOf } from '../book/testing';
import type { Invoke } from '../state/request';

/** A book that this computer hosts, with its ledgers, all in memory. `down` holds the channels that fail. */
export function memoryBook(texts: Readonly<Record<string, string>>) {
  const files = new Map(Object.entries(texts));
  /** Of files that have moved: the first path stays their id. */
  const ids = new Map<string, string>();
  const withIds = (tree: object) =>
    JSON.parse(JSON.stringify(tree), (key, value) => (key === 'id' ? (ids.get(value) ?? value) : value));
  const hooks: HookDto[] = [];
  const bases: object[] = [];
  const down = new Set<string>();
  const asked: string[] = [];
  const answers: Readonly<Record<string, (arg: never) => unknown>> = {
    ...IDLE_ASSISTANT,
    'node:tree': () => withIds(treeOf(Object.fromEntries(files))),
    'file:read': ({ path }: { path: string }) => {
      if (!files.has(path)) throw new CodedError('NOT_FOUND', '没有这个文件');
      return { text: files.get(path) };
    },
    'file:write': ({ path, text }: { path: string; text: string }) => void files.set(path, text),
    'node:delete': ({ path }: { path: string }) => void files.delete(path),
    'hooks:list': () => ({ items: [...hooks] }),
    'hooks:create': (hook: HookDto) => {
      const created = { ...hook, id: `hook-${hooks.length}`, status: 'planted' as const };
      hooks.push(created);
      return created;
    },
    'knowledge:bases': () => ({ items: [...bases] }),
    'knowledge:entries': () => ({ items: [] }),
    'knowledge:base-create': (base: object) => {
      const created = { ...base, id: `base-${bases.length}` };
      bases.push(created);
      return created;
    },
    'knowledge:entry-create': () => ({ id: 'entry' }),
  };
  const invoke = (async (channel: string, arg: never) => {
    asked.push(channel);
    if (down.has(channel)) throw new CodedError('OFFLINE', '连不上');
    return answers[channel]?.(arg);
  }) as Invoke;
  const stored = new Map<string, string>();
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  };
  return { invoke, files, ids, hooks, bases, down, asked, storage, stored };
}

/** What the application does for a page, written down. */
export function memoryApp() {
  const said: string[] = [];
  const handed: string[] = [];
  return {
    said,
    handed,
    app: () => ({
      workspaces: [],
      showToast: (_: string, text: string) => void said.push(text),
      handleError: (error: unknown) => void said.push((error as Error).message),
      handToAgentWindow: (prompt: string) => void handed.push(prompt),
    }),
  };
}

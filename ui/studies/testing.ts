import { vi } from 'vitest';
import type { Annotation } from '../../common/records/annotation';
import type { KnowledgeBase, KnowledgeEntryDraft } from '../../common/records/knowledge';
import type { ShelfEntry } from '../../common/records/shelf';
import { IDLE_ASSISTANT } from '../book/testing';
import type { Invoke } from '../state/request';

export const WS = 'ws';

export const LOCAL_BOOK: ShelfEntry = {
  id: 'book',
  kind: 'local-file',
  title: '夜航',
  addedAt: 1,
  localName: '夜航.txt',
};

const bases = [
  { id: 'own', name: '我的素材', isOwn: true, kind: 'reference' },
  { id: 'canon', name: '设定集', isOwn: true, kind: 'canon' },
  { id: 'official', name: '官方库', isOwn: false, kind: 'reference' },
] as KnowledgeBase[];

/** A desk with one reference book on its shelf, and a book's folder that a study writes into. */
export function createDesk(bookText: string) {
  const desk = {
    bookText,
    shelf: [LOCAL_BOOK] as ShelfEntry[],
    bases,
    files: {} as Record<string, string>,
    annotation: {} as Partial<Annotation>,
    entries: [] as KnowledgeEntryDraft[],
    /** A turn of the assistant works in the book. */
    working: false,
    /** Runs before each request; what it throws is the request's failure. */
    before: (_channel: string): unknown => undefined,
    invoke: null as unknown as Invoke,
  };
  const requests: Record<string, (arg: never) => unknown> = {
    ...IDLE_ASSISTANT,
    'local-agent:status': () => ({
      running: desk.working ? [{ workspaceId: WS, kind: 'chat', id: 'c' }] : [],
    }),
    'shelf:list': () => ({ items: desk.shelf }),
    'shelf:read': () => ({ text: desk.bookText }),
    'annotation:get': () => ({ workspaceId: WS, status: 'resolved', body: '', ...desk.annotation }),
    'knowledge:bases': () => ({ items: desk.bases }),
    'knowledge:entries': ({ baseId }: { baseId: string }) => ({
      items: desk.entries.filter((entry) => entry.baseId === baseId),
    }),
    'knowledge:entry-create': (entry: KnowledgeEntryDraft) => {
      desk.entries.push(entry);
      return entry;
    },
    'file:read': ({ path }: { path: string }) => {
      if (path in desk.files) return { text: desk.files[path] };
      throw Object.assign(new Error('没有'), { code: 'NOT_FOUND' });
    },
    'file:write': ({ path, text }: { path: string; text: string }) => {
      desk.files[path] = text;
    },
    'node:delete': ({ path }: { path: string }) => {
      delete desk.files[path];
    },
  };
  const invoke = async (channel: string, arg: never) => {
    await desk.before(channel);
    return requests[channel]?.(arg);
  };
  desk.invoke = invoke as Invoke;
  vi.stubGlobal('nimbra', { invoke });
  return desk;
}

export const jobBody = (job: object): string => `请研究<!--nimbra-job ${JSON.stringify({ v: 1, ...job })}-->`;

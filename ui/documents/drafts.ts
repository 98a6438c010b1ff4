/** What was typed and is not in the file yet. It outlives the window, so that no crash takes a sentence with it. */
export interface Draft {
  readonly text: string;
  /** SHA-256 of the file that the text was made from. */
  readonly baseSha: string | null;
  /** The texts of saves whose answer never came: the file may hold one of them. */
  readonly sent: readonly string[];
  readonly path: string;
  readonly at: number;
}

export interface Drafts {
  read(nodeId: string): Promise<Draft | null>;
  write(nodeId: string, draft: Draft): Promise<void>;
  remove(nodeId: string): Promise<void>;
}

const DATABASE = 'nimbra.drafts';
const STORE = 'unsaved';

const answerOf = <T>(request: IDBRequest<T>): Promise<T> =>
  new Promise((done, refuse) => {
    request.onsuccess = () => done(request.result);
    request.onerror = () => refuse(request.error);
  });

let opened: Promise<IDBDatabase> | null = null;

function database(): Promise<IDBDatabase> {
  opened ??= new Promise<IDBDatabase>((done, refuse) => {
    const request = indexedDB.open(DATABASE, 1);
    request.onupgradeneeded = () => request.result.createObjectStore(STORE);
    request.onerror = () => refuse(request.error);
    request.onsuccess = () => {
      request.result.onclose = () => {
        opened = null;
      };
      done(request.result);
    };
  }).catch((error) => {
    opened = null;
    throw error;
  });
  return opened;
}

/** A chapter outgrows the page's key-value storage, so drafts have a database of their own. */
async function inStore<T>(
  mode: IDBTransactionMode,
  act: (store: IDBObjectStore) => IDBRequest<T>,
): Promise<T> {
  const transaction = (await database()).transaction(STORE, mode, { durability: 'strict' });
  return answerOf(act(transaction.objectStore(STORE)));
}

export const windowDrafts: Drafts = {
  read: async (nodeId) =>
    (await inStore<Draft | undefined>('readonly', (store) => store.get(nodeId))) ?? null,
  write: async (nodeId, draft) => void (await inStore('readwrite', (store) => store.put(draft, nodeId))),
  remove: (nodeId) => inStore('readwrite', (store) => store.delete(nodeId)),
};

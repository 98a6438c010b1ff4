import { setImmediate as nextTurn } from 'node:timers/promises';
import { markReferences } from '../../common/chapters';
import type { TreeChange, TreeNode } from '../../common/records/node';
import type { ServerEvent } from '../../common/records/server-event';
import { reuseNodes, stepsBetween, treeTowards } from '../../common/tree';
import { pruneHiddenTree } from './local-files';
import { type Asking, oneAtATime } from './one-at-a-time';

type Nodes = readonly TreeNode[];

/** What the keeper uses of the central object. */
export interface TreeContext {
  readonly api: { tree(workspaceId: string, depth: number): Promise<Nodes> };
  readonly ws: {
    following(workspaceId: string): object | null;
    subscribeWorkspace(workspaceId: string): Promise<void>;
  };
  readonly settings: { readonly showDotFiles: boolean };
  readonly shelf: { pathsIn(workspaceId: string): readonly string[] };
}

interface Version {
  readonly version: number;
  readonly tree: Nodes;
}

/** For how long the last version is what the service would answer. */
interface Hold {
  /** The subscription that tells of changes. */
  readonly following: object | null;
  readonly look: string;
  readonly until: number;
}

interface Book {
  last: Version | null;
  /** What windows may hold, oldest first. They share what they have in common. */
  readonly told: Version[];
  readonly asking: Asking<Version>;
  hold: Hold | null;
  drops: number;
  /** Counts the requests; and the one that gave the last version. */
  asked: number;
  answered: number;
}

/** As deep as any page looks. */
const DEPTH = 12;
/** A window that slept through more changes gets the whole tree again. */
const TOLD_KEPT = 32;
/** More at once would hold up everybody who waits for the core, or for the window. */
const NODES_AT_ONCE = 2000;
const BOOKS_KEPT = 30;
/** A change that the service fails to tell of is seen this much later. */
const HOLD_MS = 60_000;

/** Requests that may change what lies in the book that they name. */
const OF_ONE_BOOK = /^\/api\/v1\/(?:private\/)?workspaces\/([^/]+)/;
/** Requests that may change what lies in some book, or what is said of it. */
const OF_SOME_BOOK =
  /^\/api\/(?:v1\/(?:sync\/(?!manifest|.*\/lock)|annotations|agent-tasks|cloud-writer|private\/proposals)|agent\/v1\/)/;

/**
 * Keeps the tree of each book that windows look at. One request at a time goes out for a book; its answer holds until
 * somebody tells of a change, and windows get only what changed.
 */
export class BookTrees {
  private readonly books = new Map<string, Book>();
  private lastVersion = 0;

  constructor(private readonly ctx: TreeContext) {}

  /** The tree as the service has it now. */
  async read(workspaceId: string): Promise<Nodes> {
    return (await this.latest(workspaceId)).tree;
  }

  /** The tree as far as it is known without asking. */
  known(workspaceId: string): Nodes {
    const book = this.books.get(workspaceId);
    return book?.last && this.holds(workspaceId, book.hold) ? book.last.tree : [];
  }

  /** The number of that tree. */
  async version(workspaceId: string): Promise<number> {
    return (await this.latest(workspaceId)).version;
  }

  /** How the last tree that was read came from an earlier one; from none when that is long past. */
  async changeSince(workspaceId: string, version: number): Promise<TreeChange> {
    const last = this.books.get(workspaceId)?.last ?? (await this.latest(workspaceId));
    const book = this.bookOf(workspaceId);
    const held = book.told.find((one) => one.version === version)?.tree ?? [];
    const tree = treeTowards(held, last.tree, NODES_AT_ONCE);
    const steps = stepsBetween(held, tree);
    if (tree === last.tree) return { version: last.version, steps };
    return { version: this.note(book, tree).version, isPart: true, steps };
  }

  /** Whoever asks from now on gets a tree that was asked for later; without a name, of every book. */
  drop(workspaceId?: string): void {
    for (const [id, book] of this.books) {
      if (workspaceId !== undefined && id !== workspaceId) continue;
      book.hold = null;
      book.drops += 1;
      book.asking.outdate();
    }
  }

  /** Another account has other books. */
  clear(): void {
    this.books.clear();
  }

  /** To be called when a request that changes something has ended, however it ended. */
  noteRequest(path: string): void {
    const workspaceId = OF_ONE_BOOK.exec(path)?.[1];
    if (workspaceId) this.drop(decodeURIComponent(workspaceId));
    else if (OF_SOME_BOOK.test(path)) this.drop();
  }

  noteEvent(event: ServerEvent): void {
    switch (event.t) {
      case 'sync.changed':
      case 'annotation.updated':
      case 'annotation.relocated':
        this.drop(event.workspaceId);
    }
  }

  private latest(workspaceId: string): Promise<Version> {
    const book = this.bookOf(workspaceId);
    if (book.last && this.holds(workspaceId, book.hold)) return Promise.resolve(book.last);
    return book.asking.ask(() => this.fetch(workspaceId, book));
  }

  private holds(workspaceId: string, hold: Hold | null): boolean {
    const following = this.ctx.ws.following(workspaceId);
    if (!hold || !following || performance.now() > hold.until) return false;
    return hold.following === following && hold.look === this.lookOf(workspaceId);
  }

  /** What decides how a book's tree is shown. */
  private lookOf(workspaceId: string): string {
    return JSON.stringify([this.ctx.settings.showDotFiles, this.ctx.shelf.pathsIn(workspaceId)]);
  }

  private async fetch(workspaceId: string, book: Book): Promise<Version> {
    const { drops } = book;
    book.asked += 1;
    const { asked } = book;
    const until = performance.now() + HOLD_MS;
    const following = this.ctx.ws.following(workspaceId);
    if (!following) void this.ctx.ws.subscribeWorkspace(workspaceId);
    const tree = await this.ctx.api.tree(workspaceId, DEPTH);
    // Reading a long reply takes its time, and so does telling it to a window: others come in between.
    await nextTurn();
    // Nobody waited for this answer any longer, and another one came first.
    if (book.last && asked < book.answered) return book.last;
    book.answered = asked;
    const look = this.lookOf(workspaceId);
    const version = this.keep(book, this.shown(workspaceId, tree));
    if (drops === book.drops) book.hold = { following, look, until };
    await nextTurn();
    return version;
  }

  private shown(workspaceId: string, tree: Nodes): Nodes {
    const shown = this.ctx.settings.showDotFiles ? tree : pruneHiddenTree(tree);
    return markReferences(shown, this.ctx.shelf.pathsIn(workspaceId));
  }

  private keep(book: Book, shown: Nodes): Version {
    const { last } = book;
    const tree = reuseNodes(last?.tree ?? [], shown);
    if (last && tree === last.tree) return last;
    book.last = this.note(book, tree);
    return book.last;
  }

  private note({ told }: Book, tree: Nodes): Version {
    this.lastVersion += 1;
    const version = { version: this.lastVersion, tree };
    told.push(version);
    if (told.length > TOLD_KEPT) told.shift();
    return version;
  }

  private bookOf(workspaceId: string): Book {
    const book = this.books.get(workspaceId) ?? {
      last: null,
      told: [],
      asking: oneAtATime<Version>(),
      hold: null,
      drops: 0,
      asked: 0,
      answered: 0,
    };
    // The last in the map is the one that was asked for last.
    this.books.delete(workspaceId);
    this.books.set(workspaceId, book);
    if (this.books.size > BOOKS_KEPT) this.books.delete(this.books.keys().next().value!);
    return book;
  }
}

import { useCallback, useEffect, useRef, useState } from 'react';
import { type ChapterCand, chapterOfPath } from '../../common/chapters';
import { isOutOfReach, reasonOf } from '../../common/errors';
import { nameOf } from '../../common/paths';
import type { TreeNode } from '../../common/records/node';
import { latest } from '../state/latest';
import { recall, remember } from '../state/offline-memory';
import { invoke } from '../state/request';
import type { BookProfile } from './book-profile';
import { auditedChapters, deriveManuscript, settledChapters, taskedChapters } from './manuscript';
import { readTree } from './tree';
import { useCatalogueChanges } from './use-catalogue-changes';
import { readWritingFile } from './writing-file';

/** A book's chapters and what was done for each, as its folder tells. */
export interface BookModel {
  readonly loading: boolean;
  readonly error: string | null;
  readonly chapters: readonly ChapterCand[];
  readonly manuscriptRoot: string;
  /** Chapter files in other folders, which don't count. */
  readonly elsewhere: readonly ChapterCand[];
  /** Parts of the manuscript that no number counts, like 楔子. */
  readonly unnumbered: readonly string[];
  readonly latest: ChapterCand | null;
  readonly currentChapter: number;
  readonly settled: ReadonlySet<number>;
  readonly tasked: ReadonlySet<number>;
  readonly audited: ReadonlySet<number>;
  /** Without the service this is what it last said of the folder. */
  readonly offline?: true;
  refresh(): void;
}

type BookFolder = Omit<BookModel, 'refresh'>;

const LOADING: BookFolder = {
  loading: true,
  error: null,
  chapters: [],
  manuscriptRoot: '',
  elsewhere: [],
  unnumbered: [],
  latest: null,
  currentChapter: 0,
  settled: new Set(),
  tasked: new Set(),
  audited: new Set(),
};

async function readFolder(
  workspaceId: string,
  tree: readonly TreeNode[],
  manuscriptDir?: string,
): Promise<BookFolder> {
  const { root: manuscriptRoot, ...manuscript } = deriveManuscript(tree, manuscriptDir);
  return {
    loading: false,
    error: null,
    ...manuscript,
    manuscriptRoot,
    settled: settledChapters(tree),
    tasked: taskedChapters(tree),
    audited: await auditedChapters(tree, (path) => readWritingFile(invoke, workspaceId, path)),
  };
}

/** A service that takes longer has its last word shown meanwhile. */
const PATIENCE_MS = 3_000;

const memoryOf = (workspaceId: string) => `book.${workspaceId}`;

function rememberFolder(workspaceId: string, folder: BookFolder): void {
  const { settled, tasked, audited } = folder;
  remember(memoryOf(workspaceId), {
    ...folder,
    settled: [...settled],
    tasked: [...tasked],
    audited: [...audited],
  });
}

type RememberedFolder = Omit<BookFolder, 'settled' | 'tasked' | 'audited'> &
  Readonly<Record<'settled' | 'tasked' | 'audited', readonly number[]>>;

function recallFolder(workspaceId: string): BookFolder | null {
  const known = recall<RememberedFolder>(memoryOf(workspaceId));
  if (!known) return null;
  const { settled, tasked, audited } = known;
  return {
    ...LOADING,
    ...known,
    settled: new Set(settled),
    tasked: new Set(tasked),
    audited: new Set(audited),
  };
}

/** Chapters that are saved without the service are in no catalogue yet, and still belong to the book. */
export function rememberSaved(workspaceId: string, path: string, text: string): void {
  const known = recallFolder(workspaceId);
  if (!known) return;
  const listed = known.chapters.find((chapter) => chapter.path === path);
  const size = new TextEncoder().encode(text).length;
  const saved = { id: listed?.id ?? '', path, name: nameOf(path), size };
  const files = [...known.chapters.filter((chapter) => chapter !== listed), saved];
  const { chapters, latest, currentChapter } = deriveManuscript(
    files.map((file) => ({ ...file, type: 'file' })),
    known.manuscriptRoot,
  );
  const chapter = chapterOfPath(path);
  const others = (chapters: ReadonlySet<number>) => new Set([...chapters].filter((ch) => ch !== chapter));
  // Its summary and its audit are about the text before.
  const stale = { settled: others(known.settled), audited: others(known.audited) };
  rememberFolder(workspaceId, { ...known, chapters, latest, currentChapter, ...stale });
}

/** The book model of a screen, read anew when the folder changes; it keeps what it shows meanwhile. */
export function useBookModel(
  workspaceId: string | null | undefined,
  { manuscriptDir }: Pick<BookProfile, 'manuscriptDir'>,
): BookModel {
  const [held, setHeld] = useState({ workspaceId, folder: LOADING });
  const ask = useRef(latest());

  const load = useCallback(async () => {
    const isCurrent = ask.current();
    // Another book never shows the chapters of the one before.
    const change = (next: (folder: BookFolder) => BookFolder) =>
      setHeld((was) => ({
        workspaceId,
        folder: next(was.workspaceId === workspaceId ? was.folder : LOADING),
      }));
    if (!workspaceId) return change((folder) => ({ ...folder, loading: false }));
    change((folder) => ({ ...folder, loading: true }));
    /** Whether there was anything to show. */
    const goOnWithout = () => {
      const known = isCurrent() ? recallFolder(workspaceId) : null;
      if (known) change(() => ({ ...known, offline: true }));
      return known !== null;
    };
    const late = setTimeout(goOnWithout, PATIENCE_MS);
    try {
      const tree = await readTree(invoke, workspaceId);
      const folder = await readFolder(workspaceId, tree, manuscriptDir);
      if (!isCurrent()) return;
      change(() => folder);
      rememberFolder(workspaceId, folder);
    } catch (failure) {
      if (isOutOfReach(failure) && goOnWithout()) return;
      const error = reasonOf(failure, '读取文件树失败');
      if (isCurrent()) change((folder) => ({ ...folder, loading: false, error }));
    } finally {
      clearTimeout(late);
    }
  }, [workspaceId, manuscriptDir]);

  useEffect(() => {
    void load();
    return () => {
      ask.current();
    };
  }, [load]);

  const refresh = useCallback(() => void load(), [load]);
  useCatalogueChanges(workspaceId, refresh);
  return { ...(held.workspaceId === workspaceId ? held.folder : LOADING), refresh };
}

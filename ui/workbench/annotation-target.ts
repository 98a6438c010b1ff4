import { type RefObject, useEffect, useState } from 'react';
import type { TreeNode } from '../../common/records/node';
import { nodeAt } from '../../common/tree';
import { readTree } from '../book/tree';
import type { ChapterDraftEditorHandle } from '../chapter/ChapterDraftEditor';
import type { ChapterFlow } from '../chapter/chapter-flow';
import { useApp } from '../state/app-store';
import { BACKGROUND, invoke } from '../state/request';

/** A stretch of a chapter's file, as its editor knows it. */
interface DraftSelection {
  /** Lines of the whole file, from 1; 0 without a selection. */
  readonly start: number;
  readonly end: number;
  readonly quote: string;
  /** Offsets into the text below the heading. */
  readonly startOffset: number;
  readonly endOffset: number;
}

/** What the annotations beside the text are about. */
interface AnnotationTarget extends DraftSelection {
  readonly chapter: number;
  readonly nodeId: string;
  readonly path: string;
  /** The saved text at that moment. */
  readonly draft: string;
}

const NOTHING_SELECTED: DraftSelection = { start: 0, end: 0, quote: '', startOffset: 0, endOffset: 0 };

/** A chapter's file, if there is one; without an id until the catalogue has it. */
async function findFile(workspaceId: string, path: string): Promise<TreeNode | null> {
  const tree = await readTree(invoke, workspaceId, BACKGROUND);
  const node = nodeAt(tree, path);
  return node?.type === 'file' ? node : null;
}

interface Around {
  readonly workspaceId: string | null;
  readonly flow: ChapterFlow;
  readonly saveFirst: boolean;
  readonly editor: RefObject<ChapterDraftEditorHandle | null>;
  /** Brings the annotations into view. */
  readonly show: () => void;
}

/** Points the annotations beside the text at the chapter's file, or at what is selected in it. */
export function useAnnotationTarget({ workspaceId, flow, saveFirst, editor, show }: Around) {
  const [held, setTarget] = useState<AnnotationTarget | null>(null);
  const [opening, setOpening] = useState(false);
  const { chapter, draftPath, draftText, existing } = flow;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another chapter has another file.
  useEffect(() => setTarget(null), [chapter]);

  const { showToast, handleError } = useApp.getState();
  const target = held?.chapter === chapter ? held : null;
  const listed = existing?.id ? existing : null;
  const notFound = () => showToast('hint', `还没有找到 ${draftPath}，请先保存正文`);
  const point = (nodeId: string, selection: DraftSelection) =>
    setTarget({ chapter, nodeId, path: draftPath, draft: draftText ?? '', ...selection });

  return {
    target,
    /** The entry whose annotations are shown. */
    node: target ? { id: target.nodeId, path: target.path } : listed && { id: listed.id, path: listed.path },
    opening,

    /** Opens the chapter in a window of its own. */
    async openDraft(): Promise<void> {
      if (!workspaceId || !draftPath || opening) return;
      setOpening(true);
      try {
        const node = await findFile(workspaceId, draftPath);
        if (node) await invoke('window:open-doc', { nodeId: node.id, workspaceId, path: draftPath });
        else showToast('hint', `还没有找到 ${draftPath}——正文写完落盘后这里就能直达`);
      } catch (error) {
        handleError(error);
      } finally {
        setOpening(false);
      }
    },

    async annotateDraft(
      start: number,
      end: number,
      quote: string,
      startOffset: number,
      endOffset: number,
    ): Promise<void> {
      if (!workspaceId || !draftPath || saveFirst) return showToast('hint', '请先保存正文，再添加批注');
      try {
        const file = listed ?? (await findFile(workspaceId, draftPath));
        if (!file) return notFound();
        if (!file.id) return showToast('hint', '正文已保存，等待目录同步后即可添加批注');
        point(file.id, { start, end, quote, startOffset, endOffset });
        show();
      } catch (error) {
        handleError(error);
      }
    },

    async viewAnnotations(): Promise<void> {
      if (!workspaceId || !draftPath) return;
      show();
      if (target || listed) return;
      try {
        const file = await findFile(workspaceId, draftPath);
        if (!file) notFound();
        else if (file.id) point(file.id, NOTHING_SELECTED);
      } catch (error) {
        handleError(error);
      }
    },

    dropSelection: () => setTarget((was) => was && { ...was, ...NOTHING_SELECTED }),

    replaceDraftSelection(replacement: string): boolean {
      if (!target || target.startOffset === target.endOffset) return false;
      const { startOffset, endOffset, quote } = target;
      const isDone =
        editor.current?.replaceBodySelection(startOffset, endOffset, quote, replacement) ?? false;
      if (isDone) showToast('ok', '已修改正文；保存后可重新选区提交批注');
      return isDone;
    },
  };
}

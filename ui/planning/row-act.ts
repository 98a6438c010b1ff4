/** The steps at a hook's row that ask for a word first. */

import { chapterNo } from '../book/plan-rows';
import type { Invoke } from '../state/request';

export interface RowAct {
  readonly hookId: string;
  readonly kind: 'resolve' | 'abandon' | 'delete';
  readonly text: string;
}

interface ActTexts {
  /** Accessible name of the strip. */
  readonly name: string;
  readonly confirm: string;
  readonly done: string;
  readonly label?: string;
}

export const ACTS: Readonly<Record<RowAct['kind'], ActTexts>> = {
  resolve: {
    name: '标记回收',
    confirm: '标记已回收',
    done: '已标记回收',
    label: '在第几章回收的？（可留空）',
  },
  abandon: {
    name: '标记放弃',
    confirm: '标记放弃',
    done: '已标记放弃',
    label: '放弃这条伏笔的原因（可留空）',
  },
  delete: { name: '删除伏笔', confirm: '删除', done: '已删除' },
};

/** What is no chapter number counts as left empty. */
export function sendAct(invoke: Invoke, { hookId: id, kind, text }: RowAct): Promise<unknown> {
  const value = text.trim();
  if (kind === 'delete') return invoke('hooks:delete', { id });
  if (kind === 'abandon') return invoke('hooks:abandon', { id, ...(value ? { reason: value } : {}) });
  const chapter = chapterNo(Number(value));
  return invoke('hooks:resolve', { id, ...(chapter === null ? {} : { resolvedChapter: chapter }) });
}

import type { KeyboardEvent, MouseEvent } from 'react';
import type { NodeEntry } from '../../common/records/node';

/** The entry whose menu is open, and where. */
export interface MenuRequest {
  readonly x: number;
  readonly y: number;
  readonly node: NodeEntry;
  /** The one step that a key asked for. */
  readonly start?: 'rename' | 'delete';
}

/** Where a menu opens: at the pointer, or below what has the focus when a key asked for it. */
export function menuAt(event: MouseEvent | KeyboardEvent): { readonly x: number; readonly y: number } {
  event.preventDefault();
  event.stopPropagation();
  if ('clientX' in event && (event.clientX !== 0 || event.clientY !== 0)) {
    return { x: event.clientX, y: event.clientY };
  }
  const { left, bottom } = (event.target as HTMLElement).getBoundingClientRect();
  return { x: left + 24, y: bottom };
}

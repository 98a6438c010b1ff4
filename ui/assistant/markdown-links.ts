import type { MouseEvent } from 'react';
import { invoke } from '../state/request';

/** Opens the web links of a Markdown text in the browser; what else a text links to leads nowhere. */
export function onMdClick(event: MouseEvent): void {
  const link = (event.target as Element).closest('a');
  if (!link) return;
  event.preventDefault();
  const url = link.getAttribute('href') ?? '';
  if (/^https?:\/\//i.test(url)) invoke('shell:open-external', { url }).catch(() => {});
}

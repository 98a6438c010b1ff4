import DOMPurify from 'dompurify';
import { marked } from 'marked';

let linksGuarded = false;

/** A link must never take the place of the application's page. */
function guardLinks() {
  if (linksGuarded) return;
  linksGuarded = true;
  DOMPurify.addHook('afterSanitizeAttributes', (node) => {
    if (node.tagName !== 'A') return;
    node.setAttribute('target', '_blank');
    node.setAttribute('rel', 'noopener noreferrer');
  });
}

/** Sanitised HTML of a Markdown text; a single line break is a line break, as authors write them. */
export function markdownToHtml(source: string | null | undefined): string {
  guardLinks();
  return DOMPurify.sanitize(marked.parse(source ?? '', { async: false, gfm: true, breaks: true }));
}

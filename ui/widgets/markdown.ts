import DOMPurify from 'dompurify';
import { marked } from 'marked';
import { xmlText } from '../../common/quoting';

let linksGuarded = false;

/** A link must never take the place of the application's page. */
function guardLinks() {
  if (linksGuarded) return;
  linksGuarded = true;
  DOMPurify.addHook('afterSanitizeAttributes', (node) => {
    // Drawings and image maps have links as well.
    if (!node.hasAttribute('href') && !node.hasAttribute('xlink:href')) return;
    node.setAttribute('target', '_blank');
    node.setAttribute('rel', 'noopener noreferrer');
  });
}

/** A text has no looks of its own: a style sheet in it would apply to the whole window, and could cover or empty it. */
const WITHOUT_LOOKS = { FORBID_TAGS: ['style'], FORBID_ATTR: ['style', 'class'] };

/** Sanitised HTML of a Markdown text; a single line break is a line break, as authors write them. */
export function markdownToHtml(source: string | null | undefined): string {
  guardLinks();
  return DOMPurify.sanitize(parse(source ?? ''), WITHOUT_LOOKS);
}

function parse(source: string): string {
  try {
    return marked.parse(source, { async: false, gfm: true, breaks: true });
  } catch {
    // A model that repeats one sign for ever nests deeper than the parser can follow. Its text can still be read.
    return `<pre>${xmlText(source)}</pre>`;
  }
}

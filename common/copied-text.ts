interface Copied {
  readonly types: readonly string[];
  getData(type: string): string;
}

/**
 * Whether a copied picture only shows a copied text: spreadsheets and some word processors copy both.
 * Stands alone: its source text also runs in the page.
 */
export const isFormattedText = (copied: Copied): boolean =>
  copied.types.includes('text/html') && copied.getData('text/plain').trim() !== '';

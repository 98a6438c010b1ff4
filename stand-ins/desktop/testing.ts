import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { AxeResults, RunOptions } from 'axe-core';
import type { Page } from 'playwright-core';

const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

const OPTIONS: RunOptions = {
  rules: {
    // The shell's browser lets the keyboard reach whatever scrolls.
    'scrollable-region-focusable': { enabled: false },
    // A button that shows figures may be named after what it does.
    'label-content-name-mismatch': { enabled: false },
  },
};

/**
 * What keeps people out of a page as it stands, each finding with the elements that it is about.
 * `exclude`: selectors of what is left out.
 */
export async function seriousFindings(page: Page, exclude: readonly string[] = []): Promise<string[]> {
  await page.evaluate(axe);
  const run = `axe.run(${JSON.stringify({ include: ['html'], exclude })}, ${JSON.stringify(OPTIONS)})`;
  const { violations } = await page.evaluate<AxeResults>(run);
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .map(({ id, nodes }) => `${id}: ${nodes.map(({ target }) => target).join(', ')}`);
}

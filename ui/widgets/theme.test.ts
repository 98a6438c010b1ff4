import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';

const css = readFileSync(new URL('./theme.css', import.meta.url), 'utf8');

/** The colours of a theme; what it leaves out it takes from the light one. */
function tokensOf(theme: string): Record<string, string> {
  const block = (name: string) =>
    css.match(new RegExp(`\\[data-theme="${name}"\\] \\{([^}]*)`))![1]!.matchAll(/--([\w-]+): (#\w{6})/g);
  return Object.fromEntries([...block('light'), ...block(theme)].map(([, name, value]) => [name, value]));
}

function luminance(colour: string): number {
  const [red, green, blue] = [1, 3, 5].map((at) => {
    const part = Number.parseInt(colour.slice(at, at + 2), 16) / 255;
    return part <= 0.03928 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
}

function contrast(one: string, other: string): number {
  const [dark, light] = [luminance(one), luminance(other)].sort((a, b) => a - b);
  return (light! + 0.05) / (dark! + 0.05);
}

const SURFACES = ['bg', 'surface', 'surface-raised', 'surface-sunken'];
const TEXTS = ['text', 'text-2', 'text-3', 'accent-text', 'danger-text', 'warn-text', 'ok-text'];
const TONES = ['accent', 'danger', 'warn', 'ok'];

const READ = [
  ...SURFACES.flatMap((surface) => TEXTS.map((text) => [text, surface] as const)),
  ...TONES.flatMap((tone) => [
    [`${tone}-text`, `${tone}-soft`] as const,
    ['text-2', `${tone}-soft`] as const,
  ]),
  ['on-accent', 'accent'],
  ['on-accent', 'accent-hover'],
  ['on-danger', 'danger'],
  ['on-danger', 'danger-hover'],
] as const;

/** What must be told apart without being read: the focus ring, the edge of a field, the colours of books. */
const SEEN = ['bg', 'surface'].flatMap((surface) =>
  ['focus', 'line-control', 'hue-0', 'hue-1', 'hue-2', 'hue-3', 'hue-4', 'hue-5'].map(
    (mark) => [mark, surface] as const,
  ),
);

test.each(['light', 'dark', 'green', 'sepia'])('the %s theme can be read', (theme) => {
  const tokens = tokensOf(theme);
  const weak = (pairs: readonly (readonly [string, string])[], least: number) =>
    pairs.filter(([mark, ground]) => contrast(tokens[mark]!, tokens[ground]!) < least);
  expect(weak(READ, 4.5)).toEqual([]);
  expect(weak(SEEN, 3)).toEqual([]);
});

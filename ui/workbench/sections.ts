/** The steps of a chapter as places on the page. Two tabs can hold the same ones: each looks in its own. */

export const sectionId = (step: number): string => `cw-sec-${step + 1}`;

export const sectionAt = (page: HTMLElement | null, step: number): HTMLElement | null =>
  page?.querySelector<HTMLElement>(`#${sectionId(step)}`) ?? null;

/** Brings a part of the page to the top of the view; the keyboard goes on from there. */
export function showPart(part: HTMLElement | null | undefined): void {
  const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches;
  part?.scrollIntoView({ behavior: isCalm ? 'auto' : 'smooth', block: 'start' });
  part?.focus({ preventScroll: true });
}

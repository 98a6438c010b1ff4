type Content = Node | string;

/** An element with its classes. */
export function element<Tag extends keyof HTMLElementTagNameMap = 'div'>(
  classes: string,
  content: readonly Content[] = [],
  tag: Tag = 'div' as Tag,
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag);
  made.className = classes;
  made.append(...content);
  return made;
}

export function svg(
  name: string,
  attributes: Readonly<Record<string, string | number>>,
  content: readonly Node[] = [],
): SVGElement {
  const made = document.createElementNS('http://www.w3.org/2000/svg', name);
  for (const [attribute, value] of Object.entries(attributes)) made.setAttribute(attribute, String(value));
  made.append(...content);
  return made;
}

/** Shows layers: each knows how it comes in. */
export const show = (...layers: readonly Element[]): void => {
  for (const layer of layers) layer.classList.add('kru-in');
};

export const hide = (...layers: readonly Element[]): void => {
  for (const layer of layers) layer.classList.remove('kru-in');
};

/** Starts a movement that plays once. */
export const go = (layer: Element): void => layer.classList.add('kru-go');

export const isCalm = (): boolean => {
  try {
    return matchMedia('(prefers-reduced-motion: reduce)').matches;
  } catch {
    return false;
  }
};

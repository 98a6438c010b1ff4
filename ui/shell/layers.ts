/**
 * What lies open above the page. Whatever opened last lies on top, and only the top answers Escape and
 * keeps the keyboard focus inside.
 */
export type LayerKind = 'dialog' | 'drawer' | 'prompt';

export interface OpenLayer {
  readonly kind: LayerKind;
  readonly z: number;
}

/** The stacking order of the first drawer; each further one lies two higher, with room for a dialog between. */
export const BASE_Z = 1000;
const DIALOG_Z = 999;
const PROMPT_Z = 1200;

export const layers: OpenLayer[] = [];

const baseOf = (kind: LayerKind) => {
  switch (kind) {
    case 'dialog':
      return DIALOG_Z;
    case 'prompt':
      return PROMPT_Z;
    case 'drawer':
      return BASE_Z + 2 * layers.filter((layer) => layer.kind === 'drawer').length;
  }
};

export function openLayer(kind: LayerKind): OpenLayer {
  const layer = { kind, z: Math.max(baseOf(kind), ...layers.map(({ z }) => z)) };
  layers.push(layer);
  return layer;
}

export function closeLayer(layer: OpenLayer): void {
  const at = layers.indexOf(layer);
  if (at >= 0) layers.splice(at, 1);
}

export const isTopLayer = (layer: OpenLayer | null): boolean => layer !== null && layers.at(-1) === layer;

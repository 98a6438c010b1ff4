/**
 * What lies open above the page. Whatever opened last lies on top, and only the top answers Escape and
 * keeps the keyboard focus inside.
 */
export type LayerKind = 'dialog' | 'drawer' | 'prompt';

export interface OpenLayer {
  readonly kind: LayerKind;
  /** Stacking order. */
  readonly z: number;
}

/** The stacking order of the first drawer; each further one lies two higher, with room for a dialog between. */
const BASE_Z = 1000;
const DIALOG_Z = 999;
const PROMPT_Z = 1200;

/** The open layers, the top one last. */
export const layers: OpenLayer[] = [];

function baseOf(kind: LayerKind): number {
  switch (kind) {
    case 'dialog':
      return DIALOG_Z;
    case 'prompt':
      return PROMPT_Z;
    case 'drawer':
      return BASE_Z + 2 * layers.filter((layer) => layer.kind === 'drawer').length;
  }
}

/** A layer above all open ones and above the one around it, which may be opening just now. */
export function nextLayer(kind: LayerKind, around: OpenLayer | null = null): OpenLayer {
  const step = kind === 'drawer' ? 2 : 1;
  return { kind, z: Math.max(baseOf(kind), (layers.at(-1)?.z ?? 0) + 1, (around?.z ?? 0) + step) };
}

export function openLayer(layer: OpenLayer): void {
  layers.push(layer);
  layers.sort((a, b) => a.z - b.z);
}

export function closeLayer(layer: OpenLayer): void {
  const at = layers.indexOf(layer);
  if (at >= 0) layers.splice(at, 1);
}

export const isTopLayer = (layer: OpenLayer): boolean => layers.at(-1) === layer;

export interface PopoverPlacement {
  readonly placement: 'down' | 'up';
  readonly left: number;
  /** From the window's top, when it opens downwards. */
  readonly top?: number;
  /** From the window's bottom, when it opens upwards. */
  readonly bottom?: number;
  /** The room on the chosen side. */
  readonly maxHeight: number;
}

interface PopoverWish {
  readonly width: number;
  readonly height: number;
  readonly prefer: 'down' | 'up';
  readonly gap?: number;
  readonly margin?: number;
}

/** How far everything stays from the window's edges. */
const MARGIN = 8;

/** The place nearest to the wanted one where something of this size lies inside the window. */
export const placeInside = (at: number, size: number, room: number, margin = MARGIN): number =>
  Math.max(margin, Math.min(at, room - margin - size));

/** Beside the trigger on the preferred side, or on the other one where only that has the room. */
export function placePopover(
  trigger: { readonly left: number; readonly top: number; readonly bottom: number },
  view: { readonly width: number; readonly height: number },
  { width, height, prefer, gap = 6, margin = MARGIN }: PopoverWish,
): PopoverPlacement {
  const room = {
    down: Math.max(0, view.height - trigger.bottom - gap - margin),
    up: Math.max(0, trigger.top - gap - margin),
  };
  const other = prefer === 'down' ? 'up' : 'down';
  const moves = room[prefer] < height && (room[other] >= height || room[other] > room[prefer]);
  const placement = moves ? other : prefer;
  return {
    placement,
    left: placeInside(trigger.left, width, view.width, margin),
    ...(placement === 'down' ? { top: trigger.bottom + gap } : { bottom: view.height - trigger.top + gap }),
    maxHeight: room[placement],
  };
}

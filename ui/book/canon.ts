/** A book's setting collection as the book page shows it. */

import { type CanonEntry, type Characters, parseCharacters } from './characters';
import type { GrowthLadder } from './growth-ladder';
import { type Outline, parseOutline } from './outline';
import { parseWorld, type World } from './world';

export interface Canon extends Characters, World, Outline {}

export const parseCanon = (
  entries: readonly CanonEntry[],
  ladder: Pick<GrowthLadder, 'roles'> | null,
): Canon => ({ ...parseCharacters(entries, ladder), ...parseWorld(entries), ...parseOutline(entries) });

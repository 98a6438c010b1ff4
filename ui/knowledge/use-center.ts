import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import type { Center, CenterState } from './center';

/** The parts of the page's state that a component draws. Typing into the form must not draw a long list again. */
export function useCenter<Key extends keyof CenterState>(
  center: Center,
  ...keys: readonly Key[]
): Pick<CenterState, Key> {
  return useStore(
    center.store,
    useShallow((state) => Object.fromEntries(keys.map((key) => [key, state[key]])) as Pick<CenterState, Key>),
  );
}

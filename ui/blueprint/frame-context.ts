import { createContext, useContext, useEffect } from 'react';

interface DrawerFrame {
  /** Where the buttons of a step go; null until it is drawn. */
  readonly foot: HTMLElement | null;
  /** Keeps the drawer open while something is written. */
  hold(isBusy: boolean): void;
}

export const DrawerFrameContext = createContext<DrawerFrame>({ foot: null, hold: () => {} });

export const useDrawerFrame = (): DrawerFrame => useContext(DrawerFrameContext);

/** While `isBusy`, the drawer neither closes nor changes its book. */
export function useHold(isBusy: boolean): void {
  const { hold } = useDrawerFrame();
  useEffect(() => {
    hold(isBusy);
    return () => hold(false);
  }, [hold, isBusy]);
}

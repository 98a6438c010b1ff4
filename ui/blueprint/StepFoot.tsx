import type { ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { useDrawerFrame } from './frame-context';

/** Buttons of a step at the drawer's foot, which does not scroll. */
export function StepFoot({ children }: { children: ReactNode }) {
  const { foot } = useDrawerFrame();
  return foot && createPortal(children, foot);
}

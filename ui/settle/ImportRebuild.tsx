import type { ReactNode } from 'react';

export function ImportRebuild({ tabs }: { tabs: ReactNode }) {
  return <div>{tabs}</div>;
}

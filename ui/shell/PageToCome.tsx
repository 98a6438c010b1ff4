import { EmptyState } from './EmptyState';

/** Names a page that is still to be built. */
export const PageToCome = ({ label }: { label: string }) => (
  <EmptyState title={label}>这一页还在建设中。</EmptyState>
);

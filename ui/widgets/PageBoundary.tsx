import { Component, type ErrorInfo, type ReactNode } from 'react';
import { Button } from './Button';
import { EmptyState } from './EmptyState';
import { errorLine } from './ErrorBoundary';

/** Keeps the failure of one page to its tab: the others may hold text that is not saved yet. */
export class PageBoundary extends Component<{ children: ReactNode }, { caught: { error: unknown } | null }> {
  override state: { caught: { error: unknown } | null } = { caught: null };

  static getDerivedStateFromError = (error: unknown) => ({ caught: { error } });

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('[PageBoundary caught error]', error, componentStack);
  }

  override render() {
    const { caught } = this.state;
    if (!caught) return this.props.children;
    const reopen = <Button onClick={() => this.setState({ caught: null })}>重新打开这一页</Button>;
    return (
      <EmptyState kind="failed" title="这一页出了错" action={reopen}>
        别的页面不受影响。{errorLine(caught.error)}
      </EmptyState>
    );
  }
}

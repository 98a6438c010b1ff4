import { Component, type ErrorInfo, type ReactNode } from 'react';
import { clearDisposable } from '../state/storage';
import { Button } from './Button';
import styles from './ErrorBoundary.module.css';

interface Caught {
  readonly error: unknown;
  readonly stack?: string;
}

/** Shows a way on when drawing the window failed, instead of leaving it empty. */
export class ErrorBoundary extends Component<{ children: ReactNode }, { caught: Caught | null }> {
  override state: { caught: Caught | null } = { caught: null };

  static getDerivedStateFromError = (error: unknown) => ({ caught: { error } });

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('[ErrorBoundary caught error]', error, componentStack);
    this.setState({ caught: { error, stack: componentStack ?? undefined } });
  }

  override render() {
    const { caught } = this.state;
    return caught ? <ErrorPanel {...caught} /> : this.props.children;
  }
}

function ErrorPanel({ error, stack }: Caught) {
  const clearAndReload = () => {
    clearDisposable();
    location.reload();
  };
  return (
    <main className={styles.screen} role="alert">
      <div className={styles.panel}>
        <p className={styles.sign} aria-hidden>
          ⚠️
        </p>
        <h1>界面加载异常</h1>
        <p className={styles.lead}>渲染引擎遇到了未捕获的错误</p>
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a box that scrolls must be reachable by keyboard. */}
        <pre className={styles.trace} tabIndex={0}>
          {errorLine(error)}
          {stack && `\n\n组件栈:\n${stack.trim()}`}
        </pre>
        <div className={styles.actions}>
          <Button title="清掉界面缓存；书稿、运行记录和书籍档案都会保留" onClick={clearAndReload}>
            清除缓存并重试
          </Button>
          <Button variant="primary" onClick={() => location.reload()}>
            重新加载页面
          </Button>
        </div>
      </div>
    </main>
  );
}

/** The error's kind and message; thrown values may be anything. */
export function errorLine(error: unknown): string {
  try {
    return (error === null || error === undefined ? '' : String(error)) || '未知渲染错误';
  } catch {
    return '未知渲染错误';
  }
}

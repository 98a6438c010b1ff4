import { type ComponentType, useEffect, useState } from 'react';
import { Button } from './Button';
import { EmptyState } from './EmptyState';
import styles from './LazyPage.module.css';
import { PageBoundary } from './PageBoundary';

/** Loads the module of a page, whose default export takes no inputs. */
export type PageLoader = () => Promise<{ readonly default: ComponentType }>;

const loaded = new Map<PageLoader, ComponentType>();

/**
 * A page whose module is loaded when it is first shown. React's own `lazy` would hold a page that is there
 * within milliseconds back for a third of a second.
 */
export function LazyPage({ load }: { load: PageLoader }) {
  const [state, setState] = useState<'loading' | 'ready' | 'failed'>('loading');
  const Page = loaded.get(load);

  useEffect(() => {
    if (state !== 'loading' || loaded.has(load)) return;
    let shown = true;
    load().then(
      (module) => {
        loaded.set(load, module.default);
        if (shown) setState('ready');
      },
      (error) => {
        console.error('[nimbra] 页面载入失败', error);
        if (shown) setState('failed');
      },
    );
    return () => {
      shown = false;
    };
  }, [load, state]);

  if (Page) {
    return (
      <PageBoundary>
        <Page />
      </PageBoundary>
    );
  }
  if (state === 'failed') {
    const retry = <Button onClick={() => setState('loading')}>重试</Button>;
    return <EmptyState kind="failed" title="这一页没能打开" action={retry} />;
  }
  return (
    <div className={styles.late}>
      <EmptyState kind="loading" title="正在打开…" />
    </div>
  );
}

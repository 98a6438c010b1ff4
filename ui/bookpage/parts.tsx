/** Small pieces that the tabs of the book page share. */

import { type ReactNode, useId } from 'react';
import { useApp } from '../state/app-store';
import { Button } from '../widgets/Button';
import { EmptyState } from '../widgets/EmptyState';
import { Note } from '../widgets/Note';
import styles from './parts.module.css';
import { READ_LATER } from './tab-context';

interface SectionProps {
  title: string;
  /** At the end of the title's row. */
  actions?: ReactNode;
  children: ReactNode;
}

export function Section({ title, actions, children }: SectionProps) {
  const id = useId();
  return (
    <section className={styles.section} aria-labelledby={id}>
      <header className={styles.sectionHead}>
        <h2 id={id}>{title}</h2>
        {actions}
      </header>
      {children}
    </section>
  );
}

/** In place of a tab whose resources are not there. */
export const NoResources = ({ loading }: { loading: boolean }) =>
  loading ? <EmptyState kind="loading" title="读取中…" /> : <EmptyState kind="failed" title={READ_LATER} />;

/** Over what could be read of a book's setting. */
export const CanonUnread = () => <Note>部分设定暂时读不到或未更新，已显示能读取的内容；请点页头刷新。</Note>;

/** Where a book without chapters goes on. */
export const NoText = ({ workspaceId }: { workspaceId: string }) => (
  <p className={styles.row}>
    还没有正文。去「逐章写作」写第 1 章
    <Button size="sm" onClick={() => useApp.getState().openTab('chapter', { bookId: workspaceId })}>
      去逐章写作
    </Button>
  </p>
);

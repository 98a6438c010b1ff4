import type { ReactNode } from 'react';
import { moveFocus } from './focus';
import styles from './Tabs.module.css';

interface TabsProps<V extends string> {
  /** Accessible name of the row. */
  label: string;
  value: V;
  tabs: readonly { readonly value: V; readonly label: string; readonly badge?: ReactNode }[];
  onChange: (value: V) => void;
}

/** The views of one page. The arrow keys move along the row and show what they reach. */
export const Tabs = <V extends string>({ label, value, tabs, onChange }: TabsProps<V>) => (
  <div
    role="tablist"
    aria-label={label}
    className={styles.tabs}
    onKeyDown={(event) => moveFocus(event, '[role="tab"]')?.click()}
  >
    {tabs.map((tab) => (
      <button
        key={tab.value}
        type="button"
        role="tab"
        aria-selected={tab.value === value}
        tabIndex={tab.value === value ? 0 : -1}
        className={styles.tab}
        onClick={() => onChange(tab.value)}
      >
        {tab.label}
        {tab.badge}
      </button>
    ))}
  </div>
);

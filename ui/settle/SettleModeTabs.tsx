import type { ReactNode } from 'react';
import { Tabs } from '../widgets/Tabs';
import styles from './parts.module.css';

export type SettleMode = 'single' | 'batch';

const about = (text: string) => <span className={styles.about}>{text}</span>;

const MODES = [
  { value: 'single', label: '逐章结算', badge: about('写完一章就结算一次') },
  { value: 'batch', label: '导入与批量重建', badge: about('已有书稿一次性接进来') },
] as const;

export const isSettleMode = (text: string | null): text is SettleMode =>
  text === 'single' || text === 'batch';

/** What stands above either mode: the book that is settled, and the tabs that lead to the other one. */
export interface SettleModeProps {
  bookBar: ReactNode;
  tabs: ReactNode;
}

interface SettleModeTabsProps {
  mode: SettleMode;
  onChange: (mode: SettleMode) => void;
}

export const SettleModeTabs = ({ mode, onChange }: SettleModeTabsProps) => (
  <Tabs label="结算方式" value={mode} tabs={MODES} onChange={onChange} />
);

import type { ReactNode } from 'react';
import { useApp } from '../state/app-store';
import { IconButton } from '../widgets/IconButton';
import { IconChevronRight, IconRefresh } from '../widgets/icons';
import styles from './BrowserBar.module.css';
import { CAT_LABEL } from './file-kinds';

interface BrowserBarProps {
  spaceName: string;
  /** Of what is listed below; null while that is not known. */
  count: number | null;
}

/** The way back to every folder above, and how much lies in this one. */
export function BrowserBar({ spaceName, count }: BrowserBarProps) {
  const currentPath = useApp((app) => app.currentPath);
  const fileCategory = useApp((app) => app.fileCategory);
  const { browse, setWsHome, setFileCategory } = useApp.getState();
  const isGathered = fileCategory !== 'all';
  const segments = isGathered || currentPath === '' ? [] : currentPath.split('/');
  return (
    <nav className={styles.bar} aria-label="当前位置">
      <ol className={styles.crumbs}>
        <Crumb title="返回全部空间" onClick={() => setWsHome(true)}>
          我的云盘
        </Crumb>
        <Crumb
          isCurrent={!isGathered && segments.length === 0}
          onClick={() => (isGathered ? setFileCategory('all') : void browse(''))}
        >
          {spaceName}
        </Crumb>
        {segments.map((name, at) => {
          const path = segments.slice(0, at + 1).join('/');
          return (
            <Crumb key={path} isCurrent={at === segments.length - 1} onClick={() => void browse(path)}>
              {name}
            </Crumb>
          );
        })}
        {isGathered && <Crumb isCurrent>{CAT_LABEL[fileCategory]}</Crumb>}
      </ol>
      {isGathered && <span className={styles.note}>全空间分类视图</span>}
      {count !== null && (
        <span className={styles.count}>{isGathered ? `共 ${count} 个文件` : `共 ${count} 个项目`}</span>
      )}
      {!isGathered && (
        <IconButton label="刷新当前目录" size="sm" onClick={() => void browse(currentPath)}>
          <IconRefresh size={13} />
        </IconButton>
      )}
    </nav>
  );
}

interface CrumbProps {
  title?: string;
  isCurrent?: boolean;
  onClick?: () => void;
  children: ReactNode;
}

const Crumb = ({ title, isCurrent = false, onClick, children }: CrumbProps) => (
  <li>
    <button
      type="button"
      title={title}
      className={styles.crumb}
      aria-current={isCurrent ? 'location' : undefined}
      onClick={onClick}
    >
      {children}
    </button>
    <IconChevronRight size={12} className={styles.separator} />
  </li>
);

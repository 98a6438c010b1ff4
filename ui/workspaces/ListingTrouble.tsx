import { parentOf } from '../../common/paths';
import { useApp } from '../state/app-store';
import { Button } from '../widgets/Button';
import { EmptyState } from '../widgets/EmptyState';
import styles from './ListingTrouble.module.css';

const browse = (path: string) => void useApp.getState().browse(path);

/** Stands where a folder's entries would be. */
export const Unreachable = ({ path }: { path: string }) => (
  <EmptyState
    kind="failed"
    title="没能读到这个文件夹"
    action={
      <>
        <Button variant="primary" onClick={() => browse(path)}>
          重试
        </Button>
        {path && <Button onClick={() => browse(parentOf(path))}>返回上一级</Button>}
      </>
    }
  >
    文件都还在，只是目录暂时取不到。请检查网络，然后再试一次。
  </EmptyState>
);

/** Stands above entries that may have changed meanwhile. */
export const StaleNote = ({ path }: { path: string }) => (
  <p className={styles.stale} role="alert">
    目录没能刷新，下面是上次读到的内容。
    <Button size="sm" onClick={() => browse(path)}>
      重试
    </Button>
  </p>
);

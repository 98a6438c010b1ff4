import { useBlueprintDrawer } from '../blueprint/drawer-store';
import type { BookRow } from '../book/book-state';
import { Button } from '../widgets/Button';
import { IconBook, IconSparkles } from '../widgets/icons';
import { MiniMenu } from '../widgets/MiniMenu';
import styles from './PlanLaunchCard.module.css';
import type { PlanMode } from './PlanStartDrawer';
import type { PlanStart } from './WriteCenter';

interface PlanLaunchCardProps {
  /** The current book, when it is on the shelf. */
  book: BookRow | null;
  onStart: (mode: PlanMode, start: PlanStart) => void;
  onPlanCurrent: (workspaceId: string) => void;
}

/** The ways to a plan. */
export function PlanLaunchCard({ book, onStart, onPlanCurrent }: PlanLaunchCardProps) {
  const newBook = {
    label: '＋ 新建一本书并规划',
    hint: '从零开一本',
    onClick: () => onStart('wizard', 'new'),
  };
  const shelfBook = {
    label: '选择书架上的书',
    hint: '规划已有的一本',
    onClick: () => onStart('wizard', 'choose'),
  };
  return (
    <section className={styles.card}>
      <IconBook size={28} />
      <div className={styles.body}>
        <h2>
          一键成书 · 新书规划 <IconSparkles size={15} />
        </h2>
        <p>
          贴上简介，一次做完锚点卡、成长阶梯与九步规划，到成长阶梯后停下来等你确认；也可以逐步确认每一项。
        </p>
        <div className={styles.buttons}>
          <Button variant="primary" onClick={() => onStart('oneclick', 'choose')}>
            基于简介一键成书
          </Button>
          {book ? (
            <Button title={`打开《${book.name}》的规划`} onClick={() => onPlanCurrent(book.id)}>
              规划当前书
            </Button>
          ) : (
            <Button title="新建一本，从第一步开始走" onClick={newBook.onClick}>
              {newBook.label}
            </Button>
          )}
          <Button
            title={book ? `用蓝图模式规划《${book.name}》` : '先选一本书或新建一本'}
            onClick={() => useBlueprintDrawer.getState().show(book?.id ?? null)}
          >
            蓝图模式（新）
          </Button>
          <MiniMenu
            label={<span aria-hidden>⋯</span>}
            title="其他方式"
            items={book ? [newBook, shelfBook] : [shelfBook]}
          />
        </div>
        {book && <p>当前书：《{book.name}》</p>}
      </div>
    </section>
  );
}

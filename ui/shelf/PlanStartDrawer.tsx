import { useState } from 'react';
import { loadBookProfile } from '../book/book-profile';
import { useBooks } from '../book/book-state';
import { NO_RUN_IN_CLOUD } from '../oneclick/use-run-setup';
import { Button } from '../widgets/Button';
import { Drawer } from '../widgets/Drawer';
import { IconPlus, IconSparkles } from '../widgets/icons';
import { NewBookBody, NewBookFooter, NewBookTabs } from '../workspaces/NewBook';
import { useNewBookForm } from '../workspaces/new-book';
import { PlanBookCard } from './PlanBookCard';
import styles from './PlanBookCard.module.css';
import { useKnownStats } from './use-known-stats';

/** "oneclick": the whole plan in one run from a synopsis; "wizard": step by step. */
export type PlanMode = 'oneclick' | 'wizard';

const TEXTS = {
  oneclick: {
    title: '一键成书 · 基于简介',
    subtitle: '选一本书，用你的简介一键生成立项全套',
    note: '已有规划会从原来的进度接着自动做。你的简介是这本书最高优先级的事实源，会原样放进锚点卡。',
    create: '新建一本书并一键成书',
    open: '用这本书一键成书',
    newTitle: '一键成书 · 新建一本书',
    newSubtitle: '建好书之后直接进入「基于简介一键成书」',
    newCreate: '创建并开始一键成书',
  },
  wizard: {
    title: '一键成书 · 新书规划',
    subtitle: '选一本书，进入九步规划并选择创作方向',
    note: '已有规划会从原来的进度继续；每一步都能查看提示词，发送由你按。',
    create: '新建一本书并规划',
    open: '打开这本书的规划',
    newTitle: '一键成书 · 新建一本书并规划',
    newSubtitle: '建好书之后直接进入九步规划',
    newCreate: '创建并开始规划',
  },
} as const;

interface PlanStartDrawerProps {
  mode: PlanMode;
  /** Begins with a new book; absent: when the shelf is empty. */
  initialNew?: boolean;
  /** What a new book is called unless its author says otherwise. */
  initialTitle?: string;
  onClose: () => void;
  /** `name`: of a book that was added on the way. */
  onPlan: (workspaceId: string, name?: string) => void;
}

/** Asks which book is to be planned: one of the shelf, or a new one. */
export function PlanStartDrawer({ mode, initialNew, initialTitle, onClose, onPlan }: PlanStartDrawerProps) {
  const { books, current } = useBooks();
  const [isNew, setNew] = useState(initialNew ?? books.length === 0);
  const [selectedId, setSelectedId] = useState(current?.id ?? books[0]?.id ?? null);
  const form = useNewBookForm({
    initialTab: 'new',
    initialTitle,
    active: isNew,
    onClose,
    onDone: (id) => onPlan(id, loadBookProfile(id).title),
  });
  const { byId } = useKnownStats(books);
  const texts = TEXTS[mode];

  if (isNew) {
    return (
      <Drawer
        key="new"
        title={texts.newTitle}
        subtitle={texts.newSubtitle}
        ariaLabel="一键成书 · 新书规划"
        icon={<IconSparkles />}
        subhead={<NewBookTabs form={form} />}
        dismissible={!form.busy}
        onClose={onClose}
        footer={
          <>
            {books.length > 0 && (
              <Button
                variant="ghost"
                className={styles.back}
                disabled={form.busy}
                onClick={() => setNew(false)}
              >
                ← 选书架上的书
              </Button>
            )}
            <NewBookFooter form={form} onCancel={onClose} createLabel={texts.newCreate} />
          </>
        }
      >
        <NewBookBody form={form} notInCloud={mode === 'oneclick' ? NO_RUN_IN_CLOUD : undefined} />
      </Drawer>
    );
  }
  const selected = books.find(({ id }) => id === selectedId);
  return (
    <Drawer
      key="choose"
      title={texts.title}
      subtitle={texts.subtitle}
      icon={<IconSparkles />}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>关闭</Button>
          <Button variant="primary" disabled={!selected} onClick={() => selected && onPlan(selected.id)}>
            {texts.open}
          </Button>
        </>
      }
    >
      <div className={styles.body}>
        <p className={styles.note}>{texts.note}</p>
        <Button variant="primary" icon={<IconPlus size={15} />} onClick={() => setNew(true)}>
          {texts.create}
        </Button>
        {books.length > 0 && (
          <>
            <h3>或继续书架上的书（{books.length}）</h3>
            <div className={styles.grid}>
              {books.map((book) => (
                <PlanBookCard
                  key={book.id}
                  book={book}
                  stats={byId.get(book.id)}
                  selected={book.id === selected?.id}
                  onSelect={() => setSelectedId(book.id)}
                />
              ))}
            </div>
          </>
        )}
      </div>
    </Drawer>
  );
}

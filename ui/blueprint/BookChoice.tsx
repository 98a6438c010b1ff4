import { useState } from 'react';
import { useBooks } from '../book/book-state';
import { folderText } from '../state/host-state';
import { Button } from '../widgets/Button';
import { IconPlus } from '../widgets/icons';
import { NewBookBody, NewBookFooter } from '../workspaces/NewBook';
import { useNewBookForm } from '../workspaces/new-book';
import { useBlueprintDrawer } from './drawer-store';
import { useHold } from './frame-context';
import styles from './LaunchStep.module.css';
import screen from './Screen.module.css';
import { StepFoot } from './StepFoot';

/** Which book the blueprint is for. */
export function BookChoice() {
  const { books, switchTo } = useBooks();
  const [isNew, setNew] = useState(false);
  const choose = (id: string) => {
    switchTo(id);
    useBlueprintDrawer.getState().pick(id);
  };
  if (isNew) return <NewBook onCreated={choose} onCancel={() => setNew(false)} />;
  return (
    <div className={screen.screen}>
      <h3>选一本书</h3>
      {books.length > 0 ? (
        <ul className={styles.books}>
          {books.map((book) => (
            <li key={book.id}>
              <button type="button" onClick={() => choose(book.id)}>
                <b className="book-title">《{book.name}》</b>
                <span>{folderText(book.workspace, '文件夹不在本机')}</span>
              </button>
            </li>
          ))}
        </ul>
      ) : (
        <p className={screen.note}>书架上还没有书。先新建一本，选好它的文件夹。</p>
      )}
      <div>
        <Button
          variant={books.length > 0 ? 'secondary' : 'primary'}
          icon={<IconPlus size={15} />}
          aria-label="＋ 新建一本书"
          onClick={() => setNew(true)}
        >
          新建一本书
        </Button>
      </div>
    </div>
  );
}

interface NewBookProps {
  onCreated: (workspaceId: string) => void;
  onCancel: () => void;
}

function NewBook({ onCreated, onCancel }: NewBookProps) {
  const form = useNewBookForm({ initialTab: 'new', onClose: onCancel, onDone: onCreated });
  useHold(form.busy);
  return (
    <>
      <NewBookBody form={form} notInCloud="云空间的书暂不支持蓝图模式，可以用「逐步确认」规划它。" />
      <StepFoot>
        <NewBookFooter form={form} createLabel="创建并选用" onCancel={onCancel} />
      </StepFoot>
    </>
  );
}

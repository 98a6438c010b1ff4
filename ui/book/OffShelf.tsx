import { Button } from '../widgets/Button';
import { IconAlert } from '../widgets/icons';
import { useBooks } from './book-state';
import styles from './OffShelf.module.css';

/** Says that a space does not stand on the shelf yet, where only a book of the shelf can be worked on. */
export function OffShelf({ workspaceId }: { workspaceId: string }) {
  const { others, addToShelf } = useBooks();
  const space = others.find(({ id }) => id === workspaceId);
  if (!space) return null;
  return (
    <p className={styles.off}>
      <IconAlert size={15} />《{space.name}》还没加入书架。
      <Button size="sm" variant="primary" onClick={() => addToShelf(workspaceId)}>
        加入书架
      </Button>
    </p>
  );
}

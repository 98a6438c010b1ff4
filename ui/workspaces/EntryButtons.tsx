import type { NodeEntry } from '../../common/records/node';
import { IconButton } from '../widgets/IconButton';
import { IconExternalLink, IconTrash } from '../widgets/icons';
import { Spinner } from '../widgets/Spinner';
import type { EntryActions } from './entry-view';

interface EntryButtonsProps {
  entry: NodeEntry;
  actions: Pick<EntryActions, 'deletingPath' | 'reveal' | 'remove'>;
  /** Files of the whole workspace: their folder may not be here. */
  withReveal?: boolean;
  tabIndex: 0 | -1;
}

/** What can be done with an entry without opening it. */
export function EntryButtons({ entry, actions, withReveal = true, tabIndex }: EntryButtonsProps) {
  const isGoing = actions.deletingPath === entry.path;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only keeps clicks from the entry around it.
    // biome-ignore lint/a11y/useKeyWithClickEvents: as above.
    <span onClick={(event) => event.stopPropagation()}>
      {withReveal && (
        <IconButton
          label="在访达 / 资源管理器中显示"
          size="sm"
          tabIndex={tabIndex}
          onClick={() => actions.reveal(entry)}
        >
          <IconExternalLink size={13} />
        </IconButton>
      )}
      <IconButton
        label={isGoing ? '删除中' : '删除'}
        size="sm"
        disabled={isGoing}
        tabIndex={tabIndex}
        onClick={() => actions.remove(entry)}
      >
        {isGoing ? <Spinner size={12} /> : <IconTrash size={13} />}
      </IconButton>
    </span>
  );
}

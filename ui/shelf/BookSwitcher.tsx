import { useBooks } from '../shell/book-state';
import { hueColor } from '../shell/hue';
import { Option, OptionList, PopoverFoot, PopoverNote } from '../shell/PopoverParts';

interface BookSwitcherProps {
  /** Called once the book is the one that is worked on. */
  onPick: (workspaceId: string) => void;
  /** Leads to where the shelf is managed. */
  onShelf: () => void;
}

/** The books of the shelf; picking one makes it the book to write. */
export function BookSwitcher({ onPick, onShelf }: BookSwitcherProps) {
  const { books, workspaceId, switchTo } = useBooks();
  const pick = (id: string) => {
    switchTo(id);
    onPick(id);
  };
  return (
    <>
      {books.length === 0 && <PopoverNote>书架还是空的</PopoverNote>}
      {books.length > 0 && (
        <OptionList label="切换书">
          {books.map(({ id, name, workspace }) => (
            <Option
              key={id}
              selected={id === workspaceId}
              icon={<span style={{ color: hueColor(workspace.name) }}>●</span>}
              onPick={() => pick(id)}
            >
              {name}
            </Option>
          ))}
        </OptionList>
      )}
      <PopoverFoot note={`共 ${books.length} 本`} link="管理书架" onLink={onShelf} />
    </>
  );
}

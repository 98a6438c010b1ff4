import { bookTitle, type ScopeRow, spaceLine, type UnhostedScopeRow } from '../state/scope-rows';
import { AnchoredPopover } from './AnchoredPopover';
import styles from './BookScopePicker.module.css';
import { hueColor } from './hue';
import { IconBook, IconCheck, IconChevronDown } from './icons';
import { Option, OptionList, PopoverFoot, PopoverHead } from './PopoverParts';
import { usePopover } from './use-popover';

interface BookScopePickerProps {
  rows: readonly ScopeRow[];
  others: readonly UnhostedScopeRow[];
  value: string;
  onChange: (workspaceId: string) => void;
  /** Opens the hosting centre. */
  onManage: () => void;
}

const CoverTile = ({ name }: { name?: string }) => (
  <span className={styles.tile} style={{ color: name === undefined ? 'var(--text-3)' : hueColor(name) }}>
    <IconBook size={15} />
  </span>
);

const titleClass = ({ isBook }: { isBook: boolean }) => (isBook ? 'book-title' : '');

/** The book that an assistant conversation works in; nothing while this computer hosts none. */
export function BookScopePicker({ rows, others, value, onChange, onManage }: BookScopePickerProps) {
  const { toggle, ...popover } = usePopover();
  const current = rows.find(({ id }) => id === value) ?? rows[0];
  if (!current) return null;

  const title = bookTitle(current.title, current.isBook);
  const space = spaceLine(current);
  return (
    <>
      <button
        ref={popover.anchorRef}
        type="button"
        className={styles.trigger}
        title={`${title}\n空间：${current.spaceName}\n${current.path}`}
        aria-label={`当前：${title}，点击换书 / 空间`}
        aria-haspopup="dialog"
        aria-expanded={popover.open}
        onClick={toggle}
      >
        <CoverTile name={current.spaceName} />
        <span className={styles.text}>
          <b className={`${styles.title} ${titleClass(current)}`}>{title}</b>
          <span className={styles.place}>
            {space && <span className="seen-only" data-text={space} />}
            <span className={styles.hosted}>
              <IconCheck size={11} /> <span className="seen-only" data-text="本机托管" />
            </span>
          </span>
        </span>
        <IconChevronDown size={14} />
      </button>
      <AnchoredPopover {...popover} width={372} ariaLabel="选择书 / 空间">
        <PopoverHead title="在哪本书里工作" hint="云端助手读写的是这本书在本机的文件夹" />
        <OptionList label="书 / 空间">
          {rows.map((row) => (
            <Option
              key={row.id}
              selected={row === current}
              icon={<CoverTile name={row.spaceName} />}
              sub={
                <>
                  {spaceLine(row)}
                  <span className={styles.path} title={row.path}>
                    <bdi>{row.path}</bdi>
                  </span>
                </>
              }
              onPick={() => {
                if (row.id !== value) onChange(row.id);
                popover.onClose(true);
              }}
            >
              <span className={titleClass(row)}>{bookTitle(row.title, row.isBook)}</span>
            </Option>
          ))}
          {others.length > 0 && (
            <div className={styles.section} role="presentation">
              不在本机托管 · 云端助手改不了
            </div>
          )}
          {others.map((row) => (
            <Option key={row.id} disabled icon={<CoverTile />} sub={row.reason}>
              <span className={titleClass(row)}>{bookTitle(row.title, row.isBook)}</span>
            </Option>
          ))}
        </OptionList>
        <PopoverFoot
          note="只能操作由本机托管的空间文件夹"
          link="目录与托管 →"
          onLink={() => {
            popover.onClose(false);
            onManage();
          }}
        />
      </AnchoredPopover>
    </>
  );
}

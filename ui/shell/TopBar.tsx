import { type ReactNode, type RefObject, useRef, useState } from 'react';
import type { WorkspaceListItem } from '../../common/records/workspace';
import { AnchoredPopover } from './AnchoredPopover';
import { Avatar } from './Avatar';
import { fmtBytes } from './amounts';
import { useApp } from './app-store';
import { useWriteWorkspace } from './book-state';
import { type Icon, IconChevronRight, IconCloud, IconHardDrive, IconSearch, IconSettings } from './icons';
import { isEnterSubmit } from './keys';
import { Option, OptionList, PopoverNote } from './PopoverParts';
import styles from './TopBar.module.css';

/** Which space, what to search for, what waits for an answer, and who is here. */
export function TopBar() {
  const [menu, setMenu] = useState<'space' | 'account' | null>(null);
  const close = () => setMenu(null);
  const toggle = (name: 'space' | 'account') => () => setMenu(menu === name ? null : name);
  return (
    <header className={styles.bar}>
      <SpaceSwitcher open={menu === 'space'} onToggle={toggle('space')} onClose={close} />
      <GlobalSearch />
      <AnnotationBell />
      <AccountMenu open={menu === 'account'} onToggle={toggle('account')} onClose={close} />
    </header>
  );
}

interface MenuProps {
  open: boolean;
  onToggle: () => void;
  onClose: () => void;
}

/** Closes the menu, and gives the focus back to its button when the keyboard did it. */
const closing = (button: RefObject<HTMLElement | null>, onClose: () => void) => (restoreFocus: boolean) => {
  onClose();
  if (restoreFocus) button.current?.focus();
};

function SpaceSwitcher({ open, onToggle, onClose }: MenuProps) {
  const button = useRef<HTMLButtonElement>(null);
  const workspaces = useApp((app) => app.workspaces);
  const currentId = useApp((app) => app.currentWorkspaceId);
  const current = workspaces.find(({ id }) => id === currentId) ?? workspaces[0];
  const { workspaceId: writingId } = useWriteWorkspace();

  const pick = (id: string) => {
    closing(button, onClose)(true);
    if (id !== current?.id) useApp.getState().openWorkspace(id);
  };
  return (
    <>
      <button
        ref={button}
        type="button"
        className={styles.space}
        aria-haspopup="listbox"
        aria-expanded={open}
        title="切换空间"
        onClick={onToggle}
      >
        <span className={styles.name}>{current?.name ?? '选择空间'}</span>
        <IconChevronRight size={14} />
      </button>
      <AnchoredPopover
        anchorRef={button}
        open={open}
        width={320}
        ariaLabel="切换空间"
        onClose={closing(button, onClose)}
      >
        {workspaces.length === 0 && <PopoverNote>还没有空间</PopoverNote>}
        {workspaces.length > 0 && (
          <OptionList label="空间">
            {workspaces.map((workspace) => (
              <SpaceOption
                key={workspace.id}
                workspace={workspace}
                selected={workspace.id === current?.id}
                writing={workspace.id === writingId}
                onPick={() => pick(workspace.id)}
              />
            ))}
          </OptionList>
        )}
      </AnchoredPopover>
    </>
  );
}

interface SpaceOptionProps {
  workspace: WorkspaceListItem;
  selected: boolean;
  writing: boolean;
  onPick: () => void;
}

function SpaceOption({ workspace, selected, writing, onPick }: SpaceOptionProps) {
  const { name, nodeCount, storageUsed, storageMode } = workspace;
  const Kept = storageMode === 'cloud' ? IconCloud : IconHardDrive;
  return (
    <Option
      selected={selected}
      icon={<Kept size={15} className={styles.kept} />}
      sub={`${nodeCount} 个文件 · ${fmtBytes(storageUsed)}`}
      onPick={onPick}
    >
      {name}
      {writing && <span className={styles.tag}>在写</span>}
    </Option>
  );
}

function GlobalSearch() {
  const [text, setText] = useState('');
  return (
    <search className={styles.search}>
      <IconSearch size={15} />
      <input
        type="text"
        value={text}
        placeholder="搜索文件、内容或功能…"
        aria-label="全局搜索"
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => {
          if (isEnterSubmit(event)) useApp.getState().requestGlobalSearch(text);
        }}
      />
    </search>
  );
}

const IconBell: Icon = ({ size = 16, className, style }) => (
  <svg
    viewBox="0 0 24 24"
    width={size}
    height={size}
    className={className}
    style={style}
    fill="none"
    stroke="currentColor"
    strokeWidth={1.8}
    strokeLinecap="round"
    strokeLinejoin="round"
    aria-hidden
  >
    <path d="M18 9.5a6 6 0 0 0-12 0c0 5-2 6.5-2 7.5h16c0-1-2-2.5-2-7.5M10 20.5a2.2 2.2 0 0 0 4 0" />
  </svg>
);

function AnnotationBell() {
  const waiting = useApp(
    ({ annotations }) =>
      annotations.filter(({ status }) => status === 'pending' || status === 'waiting_user').length,
  );
  const label = waiting > 0 ? `${waiting} 条批注待处理` : '批注与审阅';
  return (
    <button
      type="button"
      className={styles.bell}
      title={label}
      aria-label={label}
      onClick={() => useApp.getState().setRoute('reviews')}
    >
      <IconBell />
      {waiting > 0 && <span className={styles.count}>{waiting > 99 ? '99+' : waiting}</span>}
    </button>
  );
}

function AccountMenu({ open, onToggle, onClose }: MenuProps) {
  const button = useRef<HTMLButtonElement>(null);
  const nickname = useApp(({ profile }) => profile?.nickname);
  const { setRoute, logout } = useApp.getState();
  const item = (content: ReactNode, act: () => void, className = '') => (
    <button
      type="button"
      className={`${styles.item} ${className}`}
      onClick={() => {
        onClose();
        act();
      }}
    >
      {content}
    </button>
  );
  return (
    <>
      <button
        ref={button}
        type="button"
        className={styles.account}
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={onToggle}
      >
        <Avatar nickname={nickname} />
        <span className={styles.name}>{nickname || '创作者'}</span>
      </button>
      <AnchoredPopover
        anchorRef={button}
        open={open}
        width={200}
        ariaLabel="账号"
        onClose={closing(button, onClose)}
      >
        <p className={styles.who}>{nickname || '创作者'}</p>
        <div className={styles.items}>
          {item(
            <>
              <IconSettings size={15} />
              设置
            </>,
            () => setRoute('settings'),
          )}
          {item('退出登录', () => void logout(), styles.danger)}
        </div>
      </AnchoredPopover>
    </>
  );
}

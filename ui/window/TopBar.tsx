import { useState } from 'react';
import type { WorkspaceListItem } from '../../common/records/workspace';
import { useWriteWorkspace } from '../book/book-state';
import { fmtBytes } from '../state/amounts';
import { useApp } from '../state/app-store';
import { AnchoredPopover } from '../widgets/AnchoredPopover';
import { Avatar } from '../widgets/Avatar';
import { Badge } from '../widgets/Badge';
import { IconButton } from '../widgets/IconButton';
import {
  type Icon,
  IconChevronRight,
  IconCloud,
  IconHardDrive,
  IconSearch,
  IconSettings,
} from '../widgets/icons';
import { isEnterSubmit } from '../widgets/keys';
import { MiniMenu } from '../widgets/MiniMenu';
import { Option, OptionList, PopoverNote } from '../widgets/PopoverParts';
import { usePopover } from '../widgets/use-popover';
import styles from './TopBar.module.css';

/** Which space, what to search for, what waits for an answer, and who is here. */
export const TopBar = () => (
  <header className={styles.bar}>
    <div className={styles.start}>
      <SpaceSwitcher />
    </div>
    <GlobalSearch />
    <div className={styles.end}>
      <AnnotationBell />
      <AccountMenu />
    </div>
  </header>
);

function SpaceSwitcher() {
  const { toggle, ...popover } = usePopover();
  const workspaces = useApp((app) => app.workspaces);
  const currentId = useApp((app) => app.currentWorkspaceId);
  const current = workspaces.find(({ id }) => id === currentId) ?? workspaces[0];
  const { workspaceId: writingId } = useWriteWorkspace();

  const pick = (id: string) => {
    popover.onClose(true);
    if (id !== current?.id) useApp.getState().openWorkspace(id);
  };
  return (
    <>
      <button
        ref={popover.anchorRef}
        type="button"
        className={styles.space}
        aria-haspopup="listbox"
        aria-expanded={popover.open}
        title="切换空间"
        onClick={toggle}
      >
        <span className={styles.name}>{current?.name ?? '选择空间'}</span>
        <IconChevronRight size={14} />
      </button>
      <AnchoredPopover {...popover} width={320} ariaLabel="切换空间">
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
      {writing && <Badge tone="accent">在写</Badge>}
    </Option>
  );
}

function GlobalSearch() {
  const { workspaceId } = useWriteWorkspace();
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
          if (isEnterSubmit(event)) useApp.getState().requestGlobalSearch(text, workspaceId);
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
  return (
    <IconButton
      label={waiting > 0 ? `${waiting} 条批注待处理` : '批注与审阅'}
      className={styles.bell}
      onClick={() => useApp.getState().setRoute('reviews')}
    >
      <IconBell />
      {waiting > 0 && <span className={styles.count}>{waiting > 99 ? '99+' : waiting}</span>}
    </IconButton>
  );
}

function AccountMenu() {
  const nickname = useApp(({ profile }) => profile?.nickname);
  const name = nickname || '创作者';
  const { setRoute, logout } = useApp.getState();
  return (
    <MiniMenu
      title={`账号：${name}`}
      head={name}
      className={styles.account}
      label={
        <>
          <Avatar nickname={nickname} />
          <span className={styles.name}>{name}</span>
        </>
      }
      items={[
        { label: '设置', icon: <IconSettings size={15} />, onClick: () => setRoute('settings') },
        { label: '退出登录', danger: true, onClick: () => void logout() },
      ]}
    />
  );
}

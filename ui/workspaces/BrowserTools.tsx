import type { ReactNode } from 'react';
import { useApp } from '../state/app-store';
import { AnchoredPopover } from '../widgets/AnchoredPopover';
import { Button } from '../widgets/Button';
import { Checkbox } from '../widgets/Checkbox';
import { IconButton } from '../widgets/IconButton';
import { IconColumns, IconFolder, IconGrid, IconList, IconPlus, IconSettings } from '../widgets/icons';
import { PopoverHead } from '../widgets/PopoverParts';
import { usePopover } from '../widgets/use-popover';
import styles from './BrowserTools.module.css';
import { CAT_LABEL } from './file-kinds';

export type ViewMode = 'list' | 'grid' | 'columns';

const VIEWS = [
  { mode: 'columns', label: '分栏视图（Finder 风）', icon: IconColumns },
  { mode: 'grid', label: '网格卡片视图', icon: IconGrid },
  { mode: 'list', label: '列表明细视图', icon: IconList },
] as const;

interface BrowserToolsProps {
  viewMode: ViewMode;
  onViewMode: (mode: ViewMode) => void;
  onNewFile: () => void;
  onNewDir: () => void;
  /** The search box. */
  children: ReactNode;
}

export function BrowserTools({ viewMode, onViewMode, onNewFile, onNewDir, children }: BrowserToolsProps) {
  const fileCategory = useApp((app) => app.fileCategory);
  const isGathered = fileCategory !== 'all';
  return (
    <div className={styles.tools}>
      <Button size="sm" variant="primary" icon={<IconPlus size={14} />} onClick={onNewFile}>
        新建文件
      </Button>
      {isGathered ? (
        <p className={styles.note}>「{CAT_LABEL[fileCategory]}」覆盖空间内全部目录，点击文件直接进入编辑器</p>
      ) : (
        <Button size="sm" icon={<IconFolder size={14} />} onClick={onNewDir}>
          新建文件夹
        </Button>
      )}
      <div className={styles.right}>
        <DisplayOptions />
        {children}
        {!isGathered && (
          // biome-ignore lint/a11y/useSemanticElements: a group of buttons, not of fields.
          <div role="group" aria-label="视图" className={styles.views}>
            {VIEWS.map(({ mode, label, icon: Glyph }) => (
              <IconButton
                key={mode}
                label={label}
                aria-pressed={mode === viewMode}
                onClick={() => onViewMode(mode)}
              >
                <Glyph size={15} />
              </IconButton>
            ))}
          </div>
        )}
      </div>
    </div>
  );
}

async function toggleDotFiles() {
  const { settings, saveSettings, showToast, refreshCurrentView, handleError } = useApp.getState();
  const showDotFiles = !settings?.showDotFiles;
  try {
    await saveSettings({ showDotFiles });
    showToast('ok', showDotFiles ? '已显示 . 开头的文件' : '已隐藏 . 开头的文件');
    await refreshCurrentView();
  } catch (error) {
    handleError(error);
  }
}

function DisplayOptions() {
  const showDotFiles = useApp((app) => app.settings?.showDotFiles ?? false);
  const { toggle, ...popover } = usePopover();
  return (
    <>
      <IconButton
        ref={popover.anchorRef}
        label="显示选项"
        aria-haspopup="dialog"
        aria-expanded={popover.open}
        aria-pressed={popover.open || showDotFiles}
        onClick={toggle}
      >
        <IconSettings size={15} />
      </IconButton>
      <AnchoredPopover {...popover} width={280} ariaLabel="显示选项">
        <PopoverHead title="显示选项" />
        <div className={styles.options}>
          <Checkbox checked={showDotFiles} onChange={() => void toggleDotFiles()}>
            显示 . 开头的文件
          </Checkbox>
          <p>默认隐藏以 . 开头的文件与文件夹（如 .env、.gitignore）</p>
        </div>
      </AnchoredPopover>
    </>
  );
}

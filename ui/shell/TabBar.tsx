import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { bookTitleOf, loadBookProfile } from '../book/book-profile';
import { peekBookStats } from '../book/book-stats';
import { AnchoredPopover } from './AnchoredPopover';
import { useApp } from './app-store';
import { useProfileChanges, useStatsChanges } from './book-state';
import { moveFocus, useFocusReturn } from './focus';
import { IconChevronRight, IconClose, IconList } from './icons';
import { tabBaseTitle } from './nav';
import styles from './TabBar.module.css';
import type { AppTab } from './tabs';

const NAME_LENGTH = 10;
const MENU_ITEM = '[role="menuitem"]:not(:disabled)';

/** A tab's title: the page, and the book that it belongs to. */
export function tabTitle(route: string, bookName?: string): string {
  const base = tabBaseTitle(route);
  if (bookName === undefined) return base;
  const letters = [...bookName];
  const name = letters.length > NAME_LENGTH ? `${letters.slice(0, NAME_LENGTH).join('')}…` : bookName;
  return `${base} · 《${name}》`;
}

/** Titles tabs from what the window knows already; draws again when a book is renamed. */
function useTabTitles(): (tab: AppTab) => string {
  const workspaces = useApp((app) => app.workspaces);
  useProfileChanges();
  useStatsChanges();
  return ({ route, bookId }) => {
    if (!bookId) return tabTitle(route);
    const listed = workspaces.find(({ id }) => id === bookId)?.name ?? '已移除的书';
    return tabTitle(route, bookTitleOf(loadBookProfile(bookId), listed, peekBookStats(bookId)?.planTitle));
  };
}

/** What a tab's menu offers, with the tabs that each item closes. */
export function closingItems(
  tabs: readonly AppTab[],
  key: string,
): readonly { readonly label: string; readonly keys: readonly string[] }[] {
  const at = tabs.findIndex((tab) => tab.key === key);
  const closable = (which: (index: number) => boolean) =>
    tabs.filter((tab, index) => tab.closable && which(index)).map((tab) => tab.key);
  return [
    { label: '关闭当前', keys: closable((index) => index === at) },
    { label: '关闭其他', keys: closable((index) => index !== at) },
    { label: '关闭右侧所有', keys: closable((index) => index > at) },
    { label: '关闭左侧所有', keys: closable((index) => index < at) },
    { label: '关闭所有', keys: closable(() => true) },
  ];
}

/** Where the strip stands: whether it has more than it shows, and at which end it is. */
function useOverflow(count: number) {
  const strip = useRef<HTMLUListElement>(null);
  const [state, setState] = useState({ overflows: false, atStart: true, atEnd: true });
  // biome-ignore lint/correctness/useExhaustiveDependencies: more tabs take more room.
  useLayoutEffect(() => {
    const element = strip.current;
    if (!element) return;
    const measure = () => {
      const { scrollWidth, clientWidth, scrollLeft } = element;
      setState({
        overflows: scrollWidth > clientWidth + 1,
        atStart: scrollLeft <= 2,
        atEnd: scrollLeft + clientWidth >= scrollWidth - 2,
      });
    };
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(element);
    element.addEventListener('scroll', measure, { passive: true });
    return () => {
      sizes.disconnect();
      element.removeEventListener('scroll', measure);
    };
  }, [count]);
  return { strip, ...state };
}

/** The open pages of the main window. */
export function TabBar() {
  const tabs = useApp((app) => app.tabs);
  const activeTab = useApp((app) => app.activeTab);
  const titleOf = useTabTitles();
  const { strip, overflows, atStart, atEnd } = useOverflow(tabs.length);
  const [menu, setMenu] = useState<{ tabKey: string; x: number; y: number } | null>(null);
  const { setActiveTab, closeTab } = useApp.getState();

  useEffect(() => {
    const shown = strip.current?.querySelector(`[data-tab="${CSS.escape(activeTab)}"]`);
    shown?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [activeTab, strip]);

  /** The focus stays in the strip: on the tab that took over. */
  const closeByKey = (key: string) => {
    closeTab(key);
    const focusActive = () => strip.current?.querySelector<HTMLElement>('[aria-current]')?.focus();
    requestAnimationFrame(focusActive);
  };

  const scroll = (direction: 1 | -1) => {
    const element = strip.current!;
    const left = direction * Math.max(160, element.clientWidth * 0.6);
    element.scrollBy({ left, behavior: 'smooth' });
  };

  return (
    <nav className={styles.bar} aria-label="打开的标签页">
      <ul
        ref={strip}
        className={styles.strip}
        onKeyDown={(event) => moveFocus(event, `.${styles.open}`)}
        onContextMenu={(event) => event.preventDefault()}
        onWheel={({ deltaX, deltaY, currentTarget }) => {
          if (overflows && deltaX === 0) currentTarget.scrollLeft += deltaY;
        }}
      >
        {tabs.map((tab) => {
          const title = titleOf(tab);
          const active = tab.key === activeTab;
          return (
            <li
              key={tab.key}
              data-tab={tab.key}
              data-active={active}
              className={styles.tab}
              onContextMenu={({ clientX, clientY }) => setMenu({ tabKey: tab.key, x: clientX, y: clientY })}
              onAuxClick={({ button }) => {
                if (button === 1) closeTab(tab.key);
              }}
            >
              <button
                type="button"
                className={styles.open}
                title={title}
                aria-current={active ? 'page' : undefined}
                tabIndex={active ? 0 : -1}
                onClick={() => setActiveTab(tab.key)}
                onKeyDown={({ key }) => {
                  if (key === 'Delete') closeByKey(tab.key);
                }}
              >
                {title}
              </button>
              {tab.closable && <CloseButton title={title} onClose={() => closeTab(tab.key)} />}
            </li>
          );
        })}
      </ul>
      {(overflows || tabs.length > 1) && (
        <div className={styles.tools}>
          {overflows && (
            <>
              <ScrollButton label="向左滚动标签" back disabled={atStart} onClick={() => scroll(-1)} />
              <ScrollButton label="向右滚动标签" disabled={atEnd} onClick={() => scroll(1)} />
            </>
          )}
          {tabs.length > 1 && <AllTabs titleOf={titleOf} />}
        </div>
      )}
      {menu && <TabMenu {...menu} onClose={() => setMenu(null)} />}
    </nav>
  );
}

/** For the pointer; the keyboard closes a tab with Delete. */
const CloseButton = ({ title, onClose }: { title: string; onClose: () => void }) => (
  <button
    type="button"
    className={styles.close}
    tabIndex={-1}
    title="关闭标签页"
    aria-label={`关闭标签页：${title}`}
    onClick={onClose}
  >
    <IconClose size={12} />
  </button>
);

interface ScrollButtonProps {
  label: string;
  back?: boolean;
  disabled: boolean;
  onClick: () => void;
}

const ScrollButton = ({ label, back = false, ...button }: ScrollButtonProps) => (
  <button type="button" className={styles.tool} title={label} aria-label={label} {...button}>
    <IconChevronRight size={15} className={back ? styles.back : undefined} />
  </button>
);

function AllTabs({ titleOf }: { titleOf: (tab: AppTab) => string }) {
  const [open, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const tabs = useApp((app) => app.tabs);
  const activeTab = useApp((app) => app.activeTab);
  const { setActiveTab, closeTab } = useApp.getState();
  const close = (restoreFocus: boolean) => {
    setOpen(false);
    if (restoreFocus) button.current?.focus();
  };
  return (
    <>
      <button
        ref={button}
        type="button"
        className={styles.tool}
        title="全部标签"
        aria-label="全部标签"
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <IconList size={15} />
      </button>
      <AnchoredPopover anchorRef={button} open={open} width={280} ariaLabel="全部标签" onClose={close}>
        <ul className={styles.all} onKeyDown={(event) => moveFocus(event, `.${styles.row}`)}>
          {tabs.map((tab) => {
            const title = titleOf(tab);
            const active = tab.key === activeTab;
            return (
              <li key={tab.key} className={styles.entry} data-active={active}>
                <button
                  type="button"
                  className={styles.row}
                  aria-current={active ? 'page' : undefined}
                  data-autofocus={active || undefined}
                  onClick={() => {
                    setActiveTab(tab.key);
                    close(true);
                  }}
                >
                  {title}
                </button>
                {tab.closable && <CloseButton title={title} onClose={() => closeTab(tab.key)} />}
              </li>
            );
          })}
        </ul>
      </AnchoredPopover>
    </>
  );
}

interface TabMenuProps {
  tabKey: string;
  /** Where the pointer asked for it. */
  x: number;
  y: number;
  onClose: () => void;
}

function TabMenu({ tabKey, x, y, onClose }: TabMenuProps) {
  const menu = useRef<HTMLDivElement>(null);
  useFocusReturn(menu);
  useLayoutEffect(() => {
    const element = menu.current!;
    const { offsetWidth, offsetHeight } = element;
    element.style.left = `${Math.max(8, Math.min(x, window.innerWidth - offsetWidth - 8))}px`;
    element.style.top = `${Math.max(8, Math.min(y, window.innerHeight - offsetHeight - 8))}px`;
    element.querySelector<HTMLElement>(MENU_ITEM)?.focus();
  }, [x, y]);

  const items = closingItems(useApp.getState().tabs, tabKey);
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: a pointer's way out; Escape is the keyboard's.
    <div
      className={styles.cover}
      onMouseDown={(event) => {
        if (event.target === event.currentTarget) onClose();
      }}
      onContextMenu={(event) => {
        event.preventDefault();
        event.stopPropagation();
        onClose();
      }}
    >
      <div
        ref={menu}
        role="menu"
        tabIndex={-1}
        aria-label="标签页"
        className={styles.menu}
        onKeyDown={(event) => {
          moveFocus(event, MENU_ITEM);
          if (event.key !== 'Escape' && event.key !== 'Tab') return;
          event.preventDefault();
          event.stopPropagation();
          onClose();
        }}
      >
        {items.map(({ label, keys }) => (
          <button
            key={label}
            type="button"
            role="menuitem"
            tabIndex={-1}
            disabled={keys.length === 0}
            className={styles.item}
            onClick={() => {
              useApp.getState().closeMany(keys);
              onClose();
            }}
          >
            {label}
          </button>
        ))}
        <button type="button" role="menuitem" tabIndex={-1} className={styles.item} onClick={onClose}>
          取消
        </button>
      </div>
    </div>,
    document.body,
  );
}

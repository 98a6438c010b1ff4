import { useCallback, useEffect, useState } from 'react';
import type { OcrCategory, OcrText } from '../../common/records/ocr';
import { CurrentBook } from '../book/CurrentBook';
import { useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { keepUnsaved, placeOf, readUnsaved } from '../state/unsaved';
import { Button } from '../widgets/Button';
import { Chip, ChipGroup } from '../widgets/Chip';
import { Dialog } from '../widgets/Dialog';
import { EmptyState } from '../widgets/EmptyState';
import { InfiniteMore } from '../widgets/InfiniteMore';
import { useInlineConfirm } from '../widgets/InlineConfirm';
import { IconRefresh, IconScan, IconSearch } from '../widgets/icons';
import { TextField } from '../widgets/TextField';
import styles from './OcrHistoryModal.module.css';
import type { BaseRef, BookFiles } from './OcrPanels';
import { OcrRow, type RowPanel } from './OcrRow';
import { useOcrTexts } from './use-ocr-texts';

interface OcrHistoryModalProps {
  mode: 'browse' | 'insert';
  /** Takes the text at the cursor and records its use. */
  onInsert?: (text: string, id: string) => void;
  onClose?: () => void;
  /** The body of a page instead of a dialog. */
  embedded?: boolean;
  /** Each change reads the newest texts. */
  refreshSignal?: number;
}

const SEARCH_DELAY_MS = 300;

/** What the user typed into the form of one text. */
export interface OcrEdit extends Pick<OcrText, 'id' | 'textContent' | 'sourceName' | 'category'> {}

const isChanged = (edit: OcrEdit, text?: OcrText) =>
  !text ||
  edit.textContent !== text.textContent ||
  edit.sourceName !== text.sourceName ||
  edit.category !== text.category;

/** The account's archive of recognised texts, and the ways to put them to use. */
export function OcrHistoryModal({
  mode,
  onInsert,
  onClose,
  embedded = false,
  refreshSignal = 0,
}: OcrHistoryModalProps) {
  const [category, setCategory] = useState<string | null>(null);
  const [search, setSearch] = useState('');
  const [edit, setShownEdit] = useState<OcrEdit | null>(null);
  /** A form that opens takes up what was typed in it before; closing it lets go of that. */
  function setEdit(next: OcrEdit | null): void {
    const place = placeOf(null, `ocr-text/${(next ?? edit)?.id}`);
    const isOpening = next !== null && next.id !== edit?.id;
    if (!isOpening) keepUnsaved(place, next ?? undefined);
    setShownEdit((isOpening && (readUnsaved(place) as OcrEdit | undefined)) || next);
  }
  // A text that is being corrected stays in sight, whatever is searched for meanwhile.
  const list = useOcrTexts({ category, q: search.trim(), keep: ({ id }) => id === edit?.id });
  const { texts, total, loading, error, reload } = list;
  const isFiltered = category !== null || search.trim() !== '';
  const { categories, loadCategories } = useCategories();
  const active = useApp((app) => !embedded || app.route === 'ocr');

  const [expandedId, setExpandedId] = useState<string | null>(null);
  const [historyId, setHistoryId] = useState<string | null>(null);
  const [panel, setPanel] = useState<{ id: string; kind: RowPanel } | null>(null);
  const [armedId, setArmedId] = useState<string | null>(null);
  const [deleting, setDeleting] = useState(false);
  // Read when a panel first needs them, and kept as long as the view.
  const bases = useState<readonly BaseRef[] | null>(null);
  const files = useState<BookFiles | null>(null);
  const { ask, bar } = useInlineConfirm();
  const unsaved =
    edit !== null &&
    isChanged(
      edit,
      texts.find(({ id }) => id === edit.id),
    );

  useEffect(() => {
    if (!active) return;
    const timer = setTimeout(() => void reload(), search ? SEARCH_DELAY_MS : 0);
    return () => clearTimeout(timer);
  }, [active, reload, search]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another filter loads by the effect above.
  useEffect(() => {
    if (refreshSignal > 0) void reload();
  }, [refreshSignal]);

  async function remove(id: string) {
    if (armedId !== id) {
      setArmedId(id);
      return;
    }
    setDeleting(true);
    try {
      await invoke('ocr:text-delete', { id });
      list.remove(id);
      if (edit?.id === id) setEdit(null);
      void reload();
      void loadCategories();
    } catch (failure) {
      useApp.getState().handleError(failure);
    } finally {
      setDeleting(false);
      setArmedId(null);
    }
  }

  async function close() {
    const message = '正在编辑的文本还没有保存，关闭会丢掉这些修改。';
    if (!unsaved || (await ask({ message, okText: '不保存并关闭', danger: true }))) {
      if (edit) setEdit(null);
      onClose?.();
    }
  }

  const reopened = (open: string | null, id: string) => (open === id ? null : id);
  const refresh = (
    <Button size="sm" icon={<IconRefresh size={14} />} disabled={loading} onClick={() => void reload()}>
      刷新
    </Button>
  );
  const body = (
    <>
      <p className={styles.hint}>
        {mode === 'insert'
          ? '点「插入到文档」把文本写入当前编辑位置，每次插入都会记录使用时间与所在文件。'
          : '识别文本不用复制粘贴：直接「交给助手」处理、「存知识库」沉淀，或「插入文档」追加到书里的文件末尾——每一步都会记进使用历史。'}
        {mode === 'browse' && <CurrentBook />}
      </p>
      <div className={styles.tools}>
        <TextField
          icon={<IconSearch size={15} />}
          className={styles.search}
          aria-label="搜索识别文本"
          placeholder="搜索名称或正文…"
          maxLength={120}
          value={search}
          onChange={setSearch}
        />
        <ChipGroup label="分类">
          <Chip pressed={category === null} onClick={() => setCategory(null)}>
            全部
          </Chip>
          <Chip pressed={category === ''} onClick={() => setCategory('')}>
            未分类
          </Chip>
          {categories.map(({ category: name, count }) => (
            <Chip
              key={name}
              pressed={category === name}
              title={`${count} 条`}
              onClick={() => setCategory(name)}
            >
              {name} {count}
            </Chip>
          ))}
        </ChipGroup>
        {!embedded && refresh}
      </div>
      {error && (
        <p role="alert" className={styles.error}>
          {error}，可点击「刷新」重试。
        </p>
      )}
      {loading && texts.length === 0 && <EmptyState kind="loading" title="加载中…" />}
      {!loading && !error && texts.length === 0 && isFiltered && (
        <EmptyState title="没有找到匹配的识别文本">试试其他关键词，或换一个分类</EmptyState>
      )}
      {!loading && !error && texts.length === 0 && !isFiltered && (
        <EmptyState icon={<IconScan size={22} />} title="还没有归档的识别文本">
          用 APK 的「OCR」菜单识别图片后，文字结果会出现在这里
        </EmptyState>
      )}
      <ul>
        {texts.map((text) => (
          <OcrRow
            key={text.id}
            text={text}
            onInsert={mode === 'insert' ? onInsert : undefined}
            appends={mode === 'browse'}
            categories={categories}
            expanded={expandedId === text.id}
            onExpand={() => setExpandedId(reopened(expandedId, text.id))}
            historyOpen={historyId === text.id}
            onHistory={() => setHistoryId(reopened(historyId, text.id))}
            panel={panel?.id === text.id ? panel.kind : null}
            onPanel={(kind) => setPanel(kind && { id: text.id, kind })}
            edit={edit?.id === text.id ? edit : null}
            editLocked={unsaved}
            onEdit={setEdit}
            onSaved={() => void loadCategories()}
            armed={armedId === text.id}
            deleting={deleting}
            onDelete={() => void remove(text.id)}
            onFilter={() => setCategory(text.category || '')}
            onPatch={(change) => list.patch(text.id, change)}
            bases={bases}
            files={files}
          />
        ))}
      </ul>
      {texts.length > 0 && (
        <InfiniteMore hasMore={list.hasMore} busy={loading} onLoadMore={() => void list.loadMore()} />
      )}
    </>
  );
  const isKnown = texts.length > 0 || (!loading && !error);
  const count = <span className={styles.total}>{isKnown && `共 ${total} 条`}</span>;
  if (embedded) {
    return (
      <section aria-labelledby="ocr-archive" className={styles.embedded}>
        <header className={styles.head}>
          <IconScan />
          <h2 id="ocr-archive">OCR 识别结果</h2>
          {count}
          {refresh}
        </header>
        {body}
      </section>
    );
  }
  return (
    <Dialog
      title="OCR 识别结果"
      icon={<IconScan />}
      width={780}
      onClose={() => void close()}
      footer={
        bar ?? (
          <>
            {count}
            <Button onClick={() => void close()}>关闭</Button>
          </>
        )
      }
    >
      {body}
    </Dialog>
  );
}

function useCategories() {
  const [categories, setCategories] = useState<readonly OcrCategory[]>([]);
  const loadCategories = useCallback(async () => {
    try {
      const { items } = await invoke('ocr:text-categories', undefined, { background: true });
      setCategories(items.filter(({ category }) => category !== ''));
    } catch {
      // The filter chips are a shortcut: the list works without them.
    }
  }, []);
  useEffect(() => void loadCategories(), [loadCategories]);
  return { categories, loadCategories };
}

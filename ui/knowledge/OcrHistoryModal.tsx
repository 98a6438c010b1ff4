import { useEffect, useState } from 'react';
import { CurrentBook } from '../book/CurrentBook';
import { useApp } from '../state/app-store';
import { Button } from '../widgets/Button';
import { Chip, ChipGroup } from '../widgets/Chip';
import { Dialog } from '../widgets/Dialog';
import { EmptyState } from '../widgets/EmptyState';
import { InfiniteMore } from '../widgets/InfiniteMore';
import { useInlineConfirm } from '../widgets/InlineConfirm';
import { IconRefresh, IconScan, IconSearch } from '../widgets/icons';
import { TextField } from '../widgets/TextField';
import styles from './OcrHistoryModal.module.css';
import { OcrRow } from './OcrRow';
import { useOcrArchive } from './use-ocr-archive';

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
  const archive = useOcrArchive({ category, q: search.trim() });
  const { list, categories, isUnsaved } = archive;
  const { texts, total, loading, error, reload } = list;
  const isFiltered = category !== null || search.trim() !== '';
  const active = useApp((app) => !embedded || app.route === 'ocr');
  const { ask, bar } = useInlineConfirm();

  useEffect(() => {
    if (!active) return;
    const timer = setTimeout(() => void reload(), search ? SEARCH_DELAY_MS : 0);
    return () => clearTimeout(timer);
  }, [active, reload, search]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another filter loads by the effect above.
  useEffect(() => {
    if (refreshSignal > 0) void reload();
  }, [refreshSignal]);

  async function close() {
    const message = '正在编辑的文本还没有保存，关闭会丢掉这些修改。';
    if (!isUnsaved || (await ask({ message, okText: '不保存并关闭', danger: true }))) {
      if (archive.edit) archive.setEdit(null);
      onClose?.();
    }
  }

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
            archive={archive}
            onInsert={mode === 'insert' ? onInsert : undefined}
            onFilter={() => setCategory(text.category || '')}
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

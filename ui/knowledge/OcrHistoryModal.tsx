import { useCallback, useEffect, useRef, useState } from 'react';
import { messageOf } from '../../common/errors';
import type { OcrText } from '../../common/records/ocr';
import { Badge } from '../shell/Badge';
import { Button } from '../shell/Button';
import { Dialog } from '../shell/Dialog';
import { EmptyState } from '../shell/EmptyState';
import { IconScan, IconSearch } from '../shell/icons';
import { invoke } from '../shell/request';
import { TextField } from '../shell/TextField';
import styles from './OcrHistoryModal.module.css';

interface OcrHistoryModalProps {
  mode: 'insert';
  onInsert: (text: string, id: string) => void;
  onClose: () => void;
}

const PAGE_SIZE = 20;

/** The account's recognised texts, to be put into the open document. */
export function OcrHistoryModal({ onInsert, onClose }: OcrHistoryModalProps) {
  const [query, setQuery] = useState('');
  const { texts, total, error, more } = useOcrTexts(query.trim());
  return (
    <Dialog
      title="OCR 识别结果"
      icon={<IconScan />}
      width={680}
      onClose={onClose}
      footer={
        <>
          <span className={styles.total}>共 {total} 条</span>
          <Button onClick={onClose}>关闭</Button>
        </>
      }
    >
      <p className={styles.hint}>
        点「插入到文档」把文本写入当前编辑位置，每次插入都会记录使用时间与所在文件。
      </p>
      <TextField
        type="search"
        icon={<IconSearch size={15} />}
        aria-label="搜索识别文本"
        placeholder="搜索名称或正文…"
        maxLength={120}
        value={query}
        onChange={setQuery}
      />
      {error && (
        <EmptyState kind="failed" title={error} action={<Button onClick={() => void more()}>刷新</Button>} />
      )}
      {!error && texts === null && <EmptyState kind="loading" title="加载中…" />}
      {!error && texts?.length === 0 && (
        <EmptyState title="还没有归档的识别文本">
          用 APK 的「OCR」菜单识别图片后，文字结果会出现在这里
        </EmptyState>
      )}
      <ul className={styles.list}>
        {texts?.map((text) => (
          <li key={text.id}>
            <div className={styles.head}>
              <b title={text.sourceName}>{text.sourceName}</b>
              <Badge>{text.category || '未分类'}</Badge>
              <span>{text.charCount.toLocaleString('zh-CN')} 字</span>
              <Button size="sm" onClick={() => onInsert(text.textContent, text.id)}>
                插入到文档
              </Button>
            </div>
            <p className={styles.text}>{text.textContent.trim() || '（空文本）'}</p>
          </li>
        ))}
      </ul>
      {texts && texts.length < total && (
        <Button variant="ghost" onClick={() => void more()}>
          加载更多
        </Button>
      )}
    </Dialog>
  );
}

function useOcrTexts(q: string) {
  const [texts, setTexts] = useState<readonly OcrText[] | null>(null);
  const [total, setTotal] = useState(0);
  const [error, setError] = useState('');
  const asked = useRef(0);
  const pages = useRef(0);

  const more = useCallback(async () => {
    asked.current += 1;
    const turn = asked.current;
    const page = pages.current + 1;
    const arg = { page, pageSize: PAGE_SIZE, ...(q ? { q } : {}) };
    try {
      const answer = await invoke('ocr:texts', arg, { background: true });
      if (turn !== asked.current) return;
      pages.current = page;
      setError('');
      setTotal(answer.total);
      setTexts((before) => {
        const earlier = page === 1 ? [] : (before ?? []);
        const ids = new Set(earlier.map(({ id }) => id));
        return [...earlier, ...answer.items.filter(({ id }) => !ids.has(id))];
      });
    } catch (failure) {
      if (turn === asked.current) setError(messageOf(failure) || '加载失败');
    }
  }, [q]);

  useEffect(() => {
    pages.current = 0;
    void more();
    return () => {
      asked.current += 1;
    };
  }, [more]);
  return { texts, total, error, more };
}

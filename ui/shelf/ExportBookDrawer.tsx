import { useState } from 'react';
import { inReadingOrder } from '../../common/chapters';
import type { BookModel } from '../book/book-model';
import { replaceKept } from '../book/keep-copy';
import { exportPath } from '../book/layout';
import { buildExport } from '../book/manuscript-export';
import { pendingDraftChapters } from '../chapter/draft-buffer';
import { countWords } from '../chapter/text-units';
import { grouped } from '../state/amounts';
import { useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { Button } from '../widgets/Button';
import { Checkbox } from '../widgets/Checkbox';
import { Drawer } from '../widgets/Drawer';
import { IconAlert, IconDownload } from '../widgets/icons';
import { Seg } from '../widgets/Seg';
import { TextField } from '../widgets/TextField';
import styles from './BookTool.module.css';
import { ChapterRangeFields } from './ChapterRangeFields';
import {
  chaptersIn,
  copiesText,
  gapsOf,
  gapsText,
  noChapters,
  readChapters,
  unsavedText,
  useChapterRange,
} from './chapter-range';
import { WrittenFile } from './WrittenFile';

const FORMATS = [
  { value: 'md', label: 'Markdown（.md，保留标题层级）' },
  { value: 'txt', label: '纯文本（.txt，去掉 Markdown 记号）' },
] as const;

interface ExportBookDrawerProps {
  workspaceId: string;
  model: BookModel;
  bookTitle: string;
  onClose: () => void;
}

/** Joins chapters into one manuscript in the book's folder. */
export function ExportBookDrawer({ workspaceId, model, bookTitle, onClose }: ExportBookDrawerProps) {
  const { chapters, settled } = model;
  const [title, setTitle] = useState(bookTitle || '未命名');
  const range = useChapterRange(chapters);
  const [onlySettled, setOnlySettled] = useState(false);
  const [format, setFormat] = useState<'md' | 'txt'>('md');
  const [indent, setIndent] = useState(true);
  const [blankBetween, setBlankBetween] = useState(false);
  const [busy, setBusy] = useState(false);
  const [result, setResult] = useState<{ path: string; words: number; count: number } | null>(null);

  const isWanted = (ch: number) => !onlySettled || settled.has(ch);
  const picked = chaptersIn(chapters, range.range).filter(({ ch }) => isWanted(ch));
  const [first, last] = [picked[0], picked.at(-1)];
  const missing = [
    first ? gapsText(gapsOf(picked, range.range), model.unnumbered) : '',
    copiesText(picked),
    unsavedText(pendingDraftChapters(workspaceId).filter(isWanted), range.range, range.whole),
  ].filter(Boolean);

  const run = async () => {
    if (!first || !last) return;
    setBusy(true);
    const { showToast, handleError } = useApp.getState();
    try {
      // Orders the whole book first: only that tells which volumes there are.
      const wanted = new Set(picked);
      const ordered = inReadingOrder(chapters).filter((chapter) => wanted.has(chapter));
      const read = await readChapters(workspaceId, ordered);
      const text = buildExport(read, { title, format, indent, blankBetween });
      const path = exportPath(title, first.ch, last.ch, format);
      const kept = await replaceKept(invoke, workspaceId, path, text);
      setResult({ path, words: countWords(text), count: picked.length });
      showToast('ok', `已导出 ${picked.length} 章 → ${path}${kept ? `；原来的一份存为 ${kept}` : ''}`);
    } catch (error) {
      handleError(error);
    } finally {
      setBusy(false);
    }
  };

  return (
    <Drawer
      title="完稿导出"
      subtitle={`合并成一份 ${format === 'txt' ? '纯文本' : 'Markdown'}，写进工作区「完稿/」`}
      icon={<IconDownload />}
      dismissible={!busy}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>关闭</Button>
          <Button variant="primary" busy={busy} disabled={!first} onClick={run}>
            {busy ? '合并中…' : '导出'}
          </Button>
        </>
      }
    >
      <div className={styles.body}>
        {chapters.length === 0 ? (
          <p className={styles.note}>{noChapters(model, '正文目录里还没有章节可导出。')}</p>
        ) : (
          <>
            <TextField label="书名" value={title} disabled={busy} onChange={setTitle} />
            <ChapterRangeFields range={range} disabled={busy} />
            <Checkbox checked={onlySettled} disabled={busy} onChange={setOnlySettled}>
              只导出已结算的章（没结算 = 还没过伏笔台账的章不进成稿）
            </Checkbox>
            <Seg label="导出格式" value={format} options={FORMATS} disabled={busy} onChange={setFormat} />
            {format === 'txt' && (
              <>
                <Checkbox checked={indent} disabled={busy} onChange={setIndent}>
                  段首缩进两格（全角空格）
                </Checkbox>
                <Checkbox checked={blankBetween} disabled={busy} onChange={setBlankBetween}>
                  段与段之间空一行
                </Checkbox>
              </>
            )}
          </>
        )}
        <p>
          将合并 <b>{picked.length}</b> 章（第 {first?.ch ?? '—'}–{last?.ch ?? '—'} 章）。
        </p>
        {missing.map((text) => (
          <p key={text} className={styles.warn}>
            <IconAlert size={15} />
            {text}
          </p>
        ))}
        {result && (
          <WrittenFile workspaceId={workspaceId} path={result.path}>
            已导出 {result.count} 章 · 约 {grouped(result.words)} 字
          </WrittenFile>
        )}
      </div>
    </Drawer>
  );
}

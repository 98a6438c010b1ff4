import { Fragment, useEffect, useState } from 'react';
import { reasonOf } from '../../common/errors';
import type {
  KnowledgeFolderGroup,
  KnowledgeFolderScan,
  KnowledgeImportResult,
} from '../../common/records/knowledge';
import { useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { Button } from '../widgets/Button';
import { Checkbox } from '../widgets/Checkbox';
import { Drawer } from '../widgets/Drawer';
import { EmptyState } from '../widgets/EmptyState';
import { SelectPopover } from '../widgets/SelectPopover';
import { REF_CATEGORIES } from './categories';
import styles from './KnowledgeImportDrawer.module.css';
import { Notice } from './Notice';
import { sizeText } from './sizes';

const MOST_NAMED = 10;

interface KnowledgeImportDrawerProps {
  baseId: string;
  baseName: string;
  onClose: () => void;
  /** The base may have new entries. */
  onDone: () => void;
}

/** Takes a folder of Markdown notes into a knowledge base. */
export function KnowledgeImportDrawer({ baseId, baseName, onClose, onDone }: KnowledgeImportDrawerProps) {
  const [scan, setScan] = useState<KnowledgeFolderScan | null>(null);
  const [picking, setPicking] = useState(false);
  const [mapping, setMapping] = useState<Readonly<Record<string, string>>>({});
  const [strip, setStrip] = useState(true);
  const [busy, setBusy] = useState(false);
  const [result, setResult] = useState<KnowledgeImportResult | null>(null);
  const [failure, setFailure] = useState('');
  const { handleError, showToast } = useApp.getState();

  async function doScan() {
    setPicking(true);
    try {
      const found = await invoke('knowledge:import-scan', undefined);
      if (!found.dir) return onClose();
      setScan(found);
      setResult(null);
      setMapping(Object.fromEntries(found.folders.map((folder) => [folder.name, folder.suggestedCategory])));
    } catch (error) {
      handleError(error);
    } finally {
      setPicking(false);
    }
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: the drawer asks for a folder once, when it opens.
  useEffect(() => void doScan(), []);

  async function doImport() {
    if (!scan?.dir || busy) return;
    setBusy(true);
    setFailure('');
    try {
      const answer = await invoke('knowledge:import-apply', {
        baseId,
        dir: scan.dir,
        folderCategories: mapping,
        stripTitlePrefix: strip,
      });
      setResult(answer);
      const { created, updated, skipped } = answer;
      showToast(
        'ok',
        `导入完成：新增 ${created} · 更新 ${updated}${skipped > 0 ? ` · 跳过 ${skipped}` : ''}`,
      );
    } catch (error) {
      setResult(null);
      setFailure(reasonOf(error, '导入失败'));
    } finally {
      // What was sent before a failure is in the base all the same.
      onDone();
      setBusy(false);
    }
  }

  return (
    <Drawer
      title="导入知识"
      subtitle={`导入到「${baseName}」`}
      size="lg"
      dismissible={!busy}
      onClose={onClose}
      footer={
        <>
          <Button disabled={busy || picking} onClick={() => void doScan()}>
            换个目录
          </Button>
          <Button disabled={busy} onClick={onClose}>
            关闭
          </Button>
          <Button
            variant="primary"
            busy={busy}
            disabled={picking || !scan?.dir}
            onClick={() => void doImport()}
          >
            {busy ? '导入中…' : '开始导入'}
          </Button>
        </>
      }
    >
      {picking && <EmptyState kind="loading" title="正在扫描目录…" />}
      {!picking && !scan && (
        <EmptyState title="还没有选目录">点「换个目录」选择放 Markdown 笔记的文件夹</EmptyState>
      )}
      {!picking && scan && (
        <div className={styles.body}>
          <ScanSummary scan={scan} />
          <p className={styles.caption}>一级目录 → 用途分类（云端助手检索注入按这个分类判断该不该调它）</p>
          <ul className={styles.folders}>
            {scan.folders.map((folder) => (
              <FolderRow
                key={folder.name}
                folder={folder}
                category={mapping[folder.name] ?? 'method'}
                disabled={busy}
                onChange={(category) => setMapping({ ...mapping, [folder.name]: category })}
              />
            ))}
          </ul>
          <Checkbox checked={strip} disabled={busy} onChange={setStrip}>
            剥掉标题里的编号前缀（<code>栏目03-12-</code> / <code>第4节</code> / <code>01_</code> 等）
            <span className={styles.dim}> —— 原标题会自动存进「别名」，不影响 云端助手关键词召回</span>
          </Checkbox>
          {scan.samples.length > 0 && (
            <p className={styles.dim}>
              抽样文件名：
              {scan.samples.map((name, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: files of several folders may share a name.
                <Fragment key={index}>
                  <code>{name}</code>{' '}
                </Fragment>
              ))}
            </p>
          )}
          {result && <ImportSummary result={result} />}
          {failure && (
            <Notice alert>
              没有全部导入：{failure}。已经送到的笔记留在知识库里，再点「开始导入」会补上其余的，不会重复。
            </Notice>
          )}
        </div>
      )}
    </Drawer>
  );
}

const ScanSummary = ({ scan }: { scan: KnowledgeFolderScan }) => (
  <div>
    <p>
      {scan.scanned} 个 Markdown · {scan.folders.length} 个一级目录 · 共 {sizeText(scan.totalBytes, 1)}
      {scan.skipped > 0 && `（${scan.skipped} 个读不到已跳过）`}
    </p>
    <p className={styles.dim}>
      内容会存到云端（知识库是「内容上云」的例外容器）；原文仍在你本机，<code>source_path</code>{' '}
      保证重复导入只更新不翻倍。
    </p>
  </div>
);

interface FolderRowProps {
  folder: KnowledgeFolderGroup;
  category: string;
  disabled: boolean;
  onChange: (category: string) => void;
}

const FolderRow = ({ folder, category, disabled, onChange }: FolderRowProps) => (
  <li>
    <span className={styles.name} title={folder.name || '根目录'}>
      {folder.name || '（根目录下的文件）'}
    </span>
    <span className={styles.dim}>
      {folder.count} 个 · {sizeText(folder.bytes, 1)}
    </span>
    <SelectPopover<string>
      label={`「${folder.name || '根目录'}」的用途分类`}
      value={category}
      options={REF_CATEGORIES}
      disabled={disabled}
      className={styles.category}
      onChange={onChange}
    />
  </li>
);

const ImportSummary = ({ result }: { result: KnowledgeImportResult }) => (
  <div className={styles.result} role="status">
    <p>
      新增 {result.created} · 更新 {result.updated} · 跳过 {result.skipped}
    </p>
    {result.leftAlone.length > 0 && (
      <p>
        {result.leftAlone.length} 条没有更新，因为知识库里的内容改过，或来自另一个文件夹：
        {result.leftAlone.slice(0, MOST_NAMED).join('、')}
        {result.leftAlone.length > MOST_NAMED && ' 等'}。要换成文件里的内容，请先删除这些条目再导入。
      </p>
    )}
    {result.titleSamples.length > 0 && (
      <>
        <p className={styles.dim}>标题清洗效果（前 {result.titleSamples.length} 条）：</p>
        <ul>
          {result.titleSamples.map(({ from, to }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: files of several folders may share a name.
            <li key={index}>
              {from} → {to}
            </li>
          ))}
        </ul>
      </>
    )}
  </div>
);

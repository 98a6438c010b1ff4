import type { OcrText } from '../../common/records/ocr';
import { useWriteWorkspace } from '../book/book-state';
import { grouped } from '../state/amounts';
import { useApp } from '../state/app-store';
import { BACKGROUND, invoke } from '../state/request';
import { localTime } from '../state/time';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { IconCheck } from '../widgets/icons';
import { AppendPanel, BasePanel, EditForm, NoBookPanel, UsageHistory } from './OcrPanels';
import styles from './OcrRow.module.css';
import { engineOf } from './ocr-archive';
import { useFlash } from './use-flash';
import { isChanged, type OcrArchive, type RowPanel } from './use-ocr-archive';

interface OcrRowProps {
  text: OcrText;
  archive: OcrArchive;
  /** Puts the text at the cursor; absent where there is no document: it can go to the end of a file then. */
  onInsert?: (text: string, id: string) => void;
  /** Shows the texts of the same category. */
  onFilter: () => void;
}

/** One recognised text with what can be done with it. */
export function OcrRow({ text, archive, onInsert, onFilter }: OcrRowProps) {
  const { id } = text;
  const { list, setEdit, isUnsaved } = archive;
  const isExpanded = archive.expandedId === id;
  const isHistoryOpen = archive.historyId === id;
  const isArmed = archive.armedId === id;
  const panel = archive.panel?.id === id ? archive.panel.kind : null;
  const edit = archive.edit?.id === id ? archive.edit : null;
  const showPanel = (kind: RowPanel | null) => archive.setPanel(kind && { id, kind });
  const patch = (change: Partial<OcrText>) => list.patch(id, change);
  const { workspaceId } = useWriteWorkspace();
  const [copied, flashCopied] = useFlash(1_500);
  const { showToast, handleError, handToAgentWindow } = useApp.getState();

  /** Records a use that has been made. It neither waits for the record nor fails with it. */
  const recordUse = (path: string) =>
    void invoke('ocr:text-use', { id, workspaceId, path }).then(
      ({ usageCount }) => patch({ usageCount }),
      () => {},
    );

  function handOver() {
    const prompt = text.textContent.trim();
    if (!prompt) {
      showToast('hint', '这条文本是空的');
      return;
    }
    handToAgentWindow(prompt, { workspaceId, isMaterial: true });
    showToast('ok', '识别文本已填进「云端协助」窗口，发送由你按');
    recordUse('（交给云端助手）');
  }

  function toggleAppend() {
    if (panel !== 'append' && !workspaceId) {
      showPanel(null);
      showToast('hint', '先在「我的书」选一本书，识别文本要落在它的文件夹里');
    } else {
      showPanel(panel === 'append' ? null : 'append');
    }
  }

  const copy = () =>
    invoke('clipboard:write', { text: text.textContent }, BACKGROUND).then(flashCopied, handleError);
  const done = (path: string) => {
    showPanel(null);
    recordUse(path);
  };

  return (
    <li className={styles.row}>
      <Head text={text} onFilter={onFilter} />
      {edit ? (
        <EditForm
          edit={edit}
          isChanged={isChanged(edit, text)}
          categories={archive.categories}
          onChange={setEdit}
          onSaved={(saved) => {
            patch(saved);
            void archive.loadCategories();
          }}
        />
      ) : (
        <button
          type="button"
          className={styles.text}
          aria-expanded={isExpanded}
          title={isExpanded ? '收起' : '点击展开全文'}
          onClick={() => archive.toggleText(id)}
        >
          {text.textContent.trim() || '（空文本）'}
        </button>
      )}
      {isHistoryOpen && <UsageHistory id={id} onRead={({ usageCount }) => patch({ usageCount })} />}
      {panel === 'base' && <BasePanel text={text} kept={archive.bases} onDone={done} />}
      {panel === 'append' &&
        (workspaceId ? (
          <AppendPanel text={text} workspaceId={workspaceId} kept={archive.files} onDone={done} />
        ) : (
          <NoBookPanel />
        ))}
      <div className={styles.foot}>
        {onInsert && (
          <Button size="sm" variant="primary" onClick={() => onInsert(text.textContent, id)}>
            插入到文档
          </Button>
        )}
        <Button size="sm" title="把识别文本填进独立的「云端协助」窗口，发送由你按" onClick={handOver}>
          交给助手
        </Button>
        <Button
          size="sm"
          title="把识别文本存成知识库「素材」条目"
          aria-expanded={panel === 'base'}
          onClick={() => showPanel(panel === 'base' ? null : 'base')}
        >
          {panel === 'base' ? '收起' : '存知识库'}
        </Button>
        {!onInsert && (
          <Button
            size="sm"
            title="把识别文本追加到空间里的一个文本文件末尾"
            aria-expanded={panel === 'append'}
            onClick={toggleAppend}
          >
            {panel === 'append' ? '收起' : '插入文档'}
          </Button>
        )}
        <span className={styles.space} />
        <Button
          size="sm"
          variant="ghost"
          disabled={isUnsaved}
          title={isUnsaved ? '先保存或取消正在编辑的文本' : undefined}
          onClick={() => (edit ? setEdit(null) : archive.openEdit(text))}
        >
          {edit ? '收起编辑' : '编辑'}
        </Button>
        <Button size="sm" variant="ghost" onClick={() => void copy()}>
          {copied ? '已复制' : '复制'}
        </Button>
        <Button
          size="sm"
          variant="ghost"
          aria-expanded={isHistoryOpen}
          onClick={() => archive.toggleHistory(id)}
        >
          {isHistoryOpen ? '收起历史' : '使用历史'}
        </Button>
        <Button
          size="sm"
          variant={isArmed ? 'danger' : 'ghost'}
          title={isArmed ? '再点一次确认删除' : '删除这条归档文本'}
          disabled={archive.isDeleting}
          onClick={() => void archive.remove(id)}
        >
          {isArmed ? '确认删除？' : '删除'}
        </Button>
      </div>
    </li>
  );
}

function Head({ text, onFilter }: { text: OcrText; onFilter: () => void }) {
  const { label, tone } = engineOf(text);
  return (
    <div className={styles.head}>
      <b title={text.sourceName}>{text.sourceName}</b>
      <Badge tone={tone}>{label}</Badge>
      <button type="button" title="点一下按这个分类筛选" onClick={onFilter}>
        <Badge>{text.category || '未分类'}</Badge>
      </button>
      {text.usageCount > 0 && <Badge icon={<IconCheck size={10} />}>已用 {text.usageCount} 次</Badge>}
      <span className={styles.facts}>
        {localTime(text.createdAt)} · {grouped(text.charCount)} 字
        {text.pageCount > 1 && ` · ${text.pageCount} 页`}
      </span>
    </div>
  );
}

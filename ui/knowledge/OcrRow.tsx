import type { OcrCategory, OcrText } from '../../common/records/ocr';
import { useWriteWorkspace } from '../book/book-state';
import { grouped } from '../state/amounts';
import { useApp } from '../state/app-store';
import { invoke } from '../state/request';
import { localTime } from '../state/time';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { IconCheck } from '../widgets/icons';
import type { OcrEdit } from './OcrHistoryModal';
import {
  AppendPanel,
  BasePanel,
  type BaseRef,
  type BookFiles,
  EditForm,
  type Kept,
  UsageHistory,
} from './OcrPanels';
import styles from './OcrRow.module.css';
import { engineOf } from './ocr-archive';
import { useFlash } from './use-flash';

/** What stands open under a row: the bases to store it in, or the files to append it to. */
export type RowPanel = 'base' | 'append';

interface OcrRowProps {
  text: OcrText;
  onInsert?: (text: string, id: string) => void;
  /** It can be put at the end of a file. */
  appends: boolean;
  categories: readonly OcrCategory[];
  expanded: boolean;
  onExpand: () => void;
  historyOpen: boolean;
  onHistory: () => void;
  panel: RowPanel | null;
  onPanel: (panel: RowPanel | null) => void;
  edit: OcrEdit | null;
  /** The open form, of this row or another, holds unsaved changes. */
  editLocked: boolean;
  onEdit: (edit: OcrEdit | null) => void;
  onSaved: () => void;
  armed: boolean;
  deleting: boolean;
  onDelete: () => void;
  onFilter: () => void;
  onPatch: (change: Partial<OcrText>) => void;
  bases: Kept<readonly BaseRef[]>;
  files: Kept<BookFiles>;
}

/** One recognised text with what can be done with it. */
export function OcrRow(props: OcrRowProps) {
  const { text, expanded, panel, edit, onEdit, onPanel, onPatch } = props;
  const { workspaceId } = useWriteWorkspace();
  const [copied, flashCopied] = useFlash(1_500);
  const { showToast, handleError, handToAgentWindow } = useApp.getState();

  /** Comes after what it records, and never delays or fails it. */
  const recordUse = (path: string) =>
    void invoke('ocr:text-use', { id: text.id, workspaceId, path }).then(
      ({ usageCount }) => onPatch({ usageCount }),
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
      onPanel(null);
      showToast('hint', '先在「我的书」选一本书，识别文本要落在它的文件夹里');
    } else {
      onPanel(panel === 'append' ? null : 'append');
    }
  }

  const copy = () =>
    invoke('clipboard:write', { text: text.textContent }, { background: true }).then(
      flashCopied,
      handleError,
    );
  const done = (path: string) => {
    onPanel(null);
    recordUse(path);
  };

  return (
    <li className={styles.row}>
      <Head text={text} onFilter={props.onFilter} />
      {edit ? (
        <EditForm
          edit={edit}
          isChanged={JSON.stringify(edit) !== JSON.stringify(editOf(text))}
          categories={props.categories}
          onChange={onEdit}
          onSaved={(saved) => {
            onPatch(saved);
            props.onSaved();
          }}
        />
      ) : (
        <button
          type="button"
          className={styles.text}
          aria-expanded={expanded}
          title={expanded ? '收起' : '点击展开全文'}
          onClick={props.onExpand}
        >
          {text.textContent.trim() || '（空文本）'}
        </button>
      )}
      {props.historyOpen && (
        <UsageHistory id={text.id} onRead={({ usageCount }) => onPatch({ usageCount })} />
      )}
      {panel === 'base' && <BasePanel text={text} kept={props.bases} onDone={done} />}
      {panel === 'append' && workspaceId && (
        <AppendPanel text={text} workspaceId={workspaceId} kept={props.files} onDone={done} />
      )}
      <div className={styles.foot}>
        {props.onInsert && (
          <Button size="sm" variant="primary" onClick={() => props.onInsert?.(text.textContent, text.id)}>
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
          onClick={() => onPanel(panel === 'base' ? null : 'base')}
        >
          {panel === 'base' ? '收起' : '存知识库'}
        </Button>
        {props.appends && (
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
          disabled={props.editLocked}
          title={props.editLocked ? '先保存或取消正在编辑的文本' : undefined}
          onClick={() => onEdit(edit ? null : editOf(text))}
        >
          {edit ? '收起编辑' : '编辑'}
        </Button>
        <Button size="sm" variant="ghost" onClick={() => void copy()}>
          {copied ? '已复制' : '复制'}
        </Button>
        <Button size="sm" variant="ghost" aria-expanded={props.historyOpen} onClick={props.onHistory}>
          {props.historyOpen ? '收起历史' : '使用历史'}
        </Button>
        <Button
          size="sm"
          variant={props.armed ? 'danger' : 'ghost'}
          title={props.armed ? '再点一次确认删除' : '删除这条归档文本'}
          disabled={props.deleting}
          onClick={props.onDelete}
        >
          {props.armed ? '确认删除？' : '删除'}
        </Button>
      </div>
    </li>
  );
}

const editOf = ({ id, textContent, sourceName, category }: OcrText): OcrEdit => ({
  id,
  textContent,
  sourceName,
  category: category ?? '',
});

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

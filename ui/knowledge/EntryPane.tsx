import { useState } from 'react';
import type { KnowledgeEntry } from '../../common/records/knowledge';
import { fillCardTemplate, GROUP_TAG, missingSections } from '../book/card-sections';
import { splitCards } from '../book/characters';
import { localTime } from '../state/time';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { EmptyState } from '../widgets/EmptyState';
import { useInlineConfirm } from '../widgets/InlineConfirm';
import { MarkdownView } from '../widgets/MarkdownView';
import { SelectPopover } from '../widgets/SelectPopover';
import { TextArea } from '../widgets/TextArea';
import { TextField } from '../widgets/TextField';
import { ALL_CATS, catLabel } from './categories';
import { tagsOf } from './center';
import styles from './EntryPane.module.css';
import type { KnowledgePage } from './KnowledgeCenter';
import { Notice } from './Notice';
import { sizeText } from './sizes';
import { useCenter } from './use-center';

const MAX_TITLE = 256;

/** The selected entry, to read or to write, or the form of a new one. */
export function EntryPane({ page }: { page: KnowledgePage }) {
  const { center } = page;
  const { detail, detailFailed, entryId, mode } = useCenter(
    center,
    'detail',
    'detailFailed',
    'entryId',
    'mode',
  );
  return (
    <section className={styles.pane} aria-label="正文">
      {mode === 'create' && <NewEntry page={page} />}
      {mode !== 'create' && detail && <Entry key={detail.id} page={page} detail={detail} />}
      {mode !== 'create' && !detail && entryId === null && <EmptyState title="选择左侧条目查看" />}
      {mode !== 'create' && !detail && entryId !== null && detailFailed && (
        <Notice alert action="重试读取正文" onAction={() => void center.loadDetail()}>
          正文暂时读不到，请重试。
        </Notice>
      )}
      {mode !== 'create' && !detail && entryId !== null && !detailFailed && (
        <p className={styles.late}>正在读取正文…</p>
      )}
    </section>
  );
}

function NewEntry({ page: { center, changes } }: { page: KnowledgePage }) {
  const { acting, draft } = useCenter(center, 'acting', 'draft');
  const { ask, bar } = useInlineConfirm();
  return (
    <div className={styles.form}>
      <header className={styles.head}>
        <h2>新建条目</h2>
        <Button disabled={acting} onClick={() => void changes.cancel(ask)}>
          取消
        </Button>
        <Button
          variant="primary"
          busy={acting}
          disabled={!draft.title.trim() || !draft.body.trim()}
          onClick={() => void changes.createEntry()}
        >
          保存新条目
        </Button>
      </header>
      {bar}
      <TextField
        label="标题"
        aria-label="条目标题"
        maxLength={MAX_TITLE}
        autoFocus
        readOnly={acting}
        value={draft.title}
        onChange={(title) => changes.setDraft({ title })}
      />
      <div className={styles.pair}>
        <div className={styles.choice}>
          <span>分类</span>
          <SelectPopover
            label="条目分类"
            value={draft.category}
            options={ALL_CATS.map((value) => ({ value, label: catLabel(value) }))}
            disabled={acting}
            onChange={(category) => changes.setDraft({ category })}
          />
        </div>
        <TextField
          label="标签（用逗号分隔）"
          aria-label="条目标签"
          readOnly={acting}
          value={draft.tags}
          onChange={(tags) => changes.setDraft({ tags })}
        />
      </div>
      <TextArea
        aria-label="条目正文"
        placeholder="写下设定或参考内容，支持 Markdown"
        rows={14}
        className={styles.body}
        readOnly={acting}
        value={draft.body}
        onChange={(body) => changes.setDraft({ body })}
      />
    </div>
  );
}

interface EntryProps {
  page: KnowledgePage;
  detail: KnowledgeEntry;
}

function Entry({ page, detail }: EntryProps) {
  const { center, changes } = page;
  const { acting, bases, draft, mode } = useCenter(center, 'acting', 'bases', 'draft', 'mode');
  const [preview, setPreview] = useState(false);
  const { ask, bar, pending } = useInlineConfirm();
  const base = bases?.find(({ id }) => id === detail.baseId);
  const editing = mode === 'edit';

  const edit = () => {
    setPreview(false);
    changes.startEdit();
  };
  return (
    <article className={styles.form}>
      <header className={styles.head}>
        {editing ? (
          <TextField
            aria-label="条目标题"
            className={styles.title}
            maxLength={MAX_TITLE}
            readOnly={acting}
            value={draft.title}
            onChange={(title) => changes.setDraft({ title })}
          />
        ) : (
          <div className={styles.title}>
            <h2>{detail.title}</h2>
            <p>{factsOf(detail)}</p>
          </div>
        )}
        {editing && (
          <>
            <Button variant="ghost" onClick={() => setPreview(!preview)}>
              {preview ? '编辑原文' : '预览渲染'}
            </Button>
            <Button disabled={acting} onClick={() => void changes.cancel(ask)}>
              取消
            </Button>
            <Button variant="primary" busy={acting} onClick={() => void changes.saveEdit(ask)}>
              保存
            </Button>
          </>
        )}
        {!editing && base?.isOwn && (
          <>
            <Button disabled={acting} onClick={edit}>
              编辑
            </Button>
            <Button
              variant="ghost"
              disabled={acting || pending}
              onClick={() => void changes.deleteEntry(ask)}
            >
              删除
            </Button>
          </>
        )}
        {!editing && base && !base.isOwn && (
          <Badge>{base.kind === 'official' ? '官方库 · 只读' : '只读'}</Badge>
        )}
      </header>
      {bar}
      {editing && !preview && <EditFields page={page} category={detail.category} />}
      {editing && preview && <MarkdownView source={draft.body} />}
      {!editing && detail.content.trim() && <MarkdownView source={detail.content} />}
      {!editing && !detail.content.trim() && <p className={styles.blank}>（空条目）</p>}
    </article>
  );
}

function factsOf({ category, tags, contentBytes, updatedAt }: KnowledgeEntry): string {
  return [
    catLabel(category || 'method'),
    ...(tags.length > 0 ? [tags.join(' / ')] : []),
    sizeText(contentBytes),
    `更新 ${localTime(updatedAt)}`,
  ].join(' · ');
}

interface EditFieldsProps {
  page: KnowledgePage;
  category: string;
}

function EditFields({ page: { center, changes }, category }: EditFieldsProps) {
  const { acting, draft } = useCenter(center, 'acting', 'draft');
  const isGroup = tagsOf(draft.tags).includes(GROUP_TAG);
  const isOneCard =
    category === 'character' && splitCards({ title: draft.title, content: draft.body }).length <= 1;
  const missing = isOneCard ? missingSections(draft.body, isGroup).length : 0;
  return (
    <>
      {missing > 0 && (
        <div className={styles.template}>
          <Button
            size="sm"
            disabled={acting}
            onClick={() => changes.setDraft({ body: fillCardTemplate(draft.body, isGroup) })}
          >
            按模板补全（缺 {missing} 项）
          </Button>
          <span>只补缺失小节，不自动保存</span>
        </div>
      )}
      <TextField
        label="标签（用逗号分隔）"
        readOnly={acting}
        value={draft.tags}
        onChange={(tags) => changes.setDraft({ tags })}
      />
      <TextArea
        aria-label="条目正文"
        placeholder="Markdown 正文…"
        rows={14}
        className={styles.body}
        readOnly={acting}
        value={draft.body}
        onChange={(body) => changes.setDraft({ body })}
      />
    </>
  );
}

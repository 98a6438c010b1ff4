import { useEffect, useState } from 'react';
import { reasonOf } from '../../common/errors';
import type { WorkspaceListItem } from '../../common/records/workspace';
import { isActive, progressOf } from '../oneclick/job-run';
import { grouped } from '../state/amounts';
import { toast, useApp } from '../state/app-store';
import { bookFolderOf, otherHostOf } from '../state/host-state';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { askInPage } from '../widgets/confirm';
import { EmptyState } from '../widgets/EmptyState';
import { IconButton } from '../widgets/IconButton';
import { IconAlert, IconBook, IconTrash } from '../widgets/icons';
import { PageHead } from '../widgets/PageHead';
import { Progress } from '../widgets/Progress';
import { BookModeTabs } from './BookModeTabs';
import { ensureShortEngine } from './background';
import { SHORT_DEFAULT_TARGET_WORDS, type ShortRun, shortSectionCount } from './run-model';
import { actionOf, STATE_LABEL, STATE_TONE } from './run-texts';
import { ShortRadarDrawer } from './ShortRadarDrawer';
import { ShortSetupDrawer } from './ShortSetupDrawer';
import styles from './ShortStoryHome.module.css';
import { type ChosenWriter, StartDrawer } from './StartDrawer';
import type { ShortSetupInitial } from './setup';
import type { ShortBook } from './short-books';
import { useShortStory } from './short-store';
import { removeStory, startStory, useStoryList } from './story-list';

type Open =
  | { readonly kind: 'setup'; readonly initial?: ShortSetupInitial }
  | { readonly kind: 'radar' }
  | { readonly kind: 'start'; readonly book: ShortBook };

/** The author's short stories: each in a workspace of its own, with the run that writes it. */
export default function ShortStoryHome({ onSwitchLong }: { onSwitchLong: () => void }) {
  const books = useStoryList();
  const workspaces = useApp((app) => app.workspaces);
  const isListWhole = useApp((app) => app.booted && !app.workspacesMissing);
  const runs = useShortStory((stories) => stories.runs);
  const [open, setOpen] = useState<Open | null>(null);
  useEffect(() => void ensureShortEngine(), []);
  const close = () => setOpen(null);
  const workspaceOf = (id: string) => workspaces.find((workspace) => workspace.id === id);

  function openStory(book: ShortBook) {
    if (runs[book.workspaceId]) useShortStory.getState().open(book.workspaceId);
    else setOpen({ kind: 'start', book });
  }

  function start(book: ShortBook, writer: ChosenWriter) {
    try {
      startStory(book, writer);
      close();
      useShortStory.getState().open(book.workspaceId);
    } catch (error) {
      toast('err', reasonOf(error, '打开短篇失败'));
    }
  }

  async function remove({ workspaceId, title }: ShortBook) {
    if (isActive(runs[workspaceId])) {
      toast('hint', '这次短篇还在进行：先打开它暂停或放弃，再移除。');
      return;
    }
    const sure = await askInPage({
      title: '移除短篇',
      message: `只从短篇列表移除《${title}》，不删空间和文件。确定吗？`,
    });
    if (sure) removeStory(workspaceId);
  }

  return (
    <>
      <PageHead
        title="我的书"
        icon={<IconBook size={20} />}
        note="短篇 = 一个故事想法 + 一个独立空间。一次读完的故事，从创作卡到成稿由同一条流水线完成；长篇在另一个页签，互不影响"
      >
        <BookModeTabs value="short" onChange={(mode) => mode === 'long' && onSwitchLong()} />
      </PageHead>
      <section className={styles.launch}>
        <div>
          <h2>短篇 · 一键创建</h2>
          <p>
            没想法也行：书名、想法都留空创建，助手按知识库和频道 /
            题材出选题候选（避开你已写过的）等你挑；然后创作卡 → 确认 →
            按节写正文、全篇自检、只改最重要的前三处，最后合成一份成稿。
          </p>
        </div>
        <div className={styles.buttons}>
          <Button onClick={() => setOpen({ kind: 'radar' })}>找选题</Button>
          <Button variant="primary" onClick={() => setOpen({ kind: 'setup' })}>
            ＋ 新建短篇
          </Button>
        </div>
      </section>
      <div className={styles.title}>
        <h2>我的短篇{books.length > 0 && `（${books.length}）`}</h2>
        <span className={styles.meta}>{lengthText(SHORT_DEFAULT_TARGET_WORDS, '默认 ')}</span>
      </div>
      {books.length === 0 ? (
        isListWhole && (
          <EmptyState title="还没有短篇。" icon={<IconBook size={22} />}>
            点「新建短篇」直接创建就行——没想法、没书名都可以留空，助手会出选题候选给你挑。
          </EmptyState>
        )
      ) : (
        <ul className={styles.rows}>
          {books.map((book) => (
            <StoryRow
              key={book.workspaceId}
              book={book}
              run={runs[book.workspaceId]}
              workspace={workspaceOf(book.workspaceId)}
              missing={isListWhole && !workspaceOf(book.workspaceId)}
              onOpen={() => openStory(book)}
              onRemove={() => remove(book)}
            />
          ))}
        </ul>
      )}
      <p className={styles.note}>
        <IconAlert size={15} />
        <span>
          短篇空间不会出现在长篇书架上，也不会改掉你正在写的那本长篇的「当前书」。
          每篇的创作卡、正文、自检和成稿都在该空间的 <code>短篇/&lt;书名&gt;/</code> 目录里。
        </span>
      </p>
      {open?.kind === 'setup' && <ShortSetupDrawer initial={open.initial} onClose={close} />}
      {open?.kind === 'radar' && (
        <ShortRadarDrawer
          onClose={close}
          onAdopt={(initial) => setOpen({ kind: 'setup', initial })}
          onCreate={() => setOpen({ kind: 'setup' })}
        />
      )}
      {open?.kind === 'start' && (
        <StartDrawer
          book={open.book}
          isCloud={workspaceOf(open.book.workspaceId)?.storageMode === 'cloud'}
          onStart={(writer) => start(open.book, writer)}
          onClose={close}
        />
      )}
    </>
  );
}

const lengthText = (words: number, before = '') =>
  `${before}${grouped(words)} 字 · ${shortSectionCount(words)} 节`;

interface StoryRowProps {
  book: ShortBook;
  run: ShortRun | undefined;
  workspace: WorkspaceListItem | undefined;
  /** Its workspace is gone. */
  missing: boolean;
  onOpen: () => void;
  onRemove: () => void;
}

function StoryRow({ book, run, workspace, missing, onOpen, onRemove }: StoryRowProps) {
  const { title, channelName, genreName, tagNames, targetWords, folder, updatedAt, createdAt } = book;
  const host = otherHostOf(workspace);
  const here = workspace?.localPath ? '本机文件夹' : folder;
  const place = workspace?.storageMode === 'cloud' ? '云空间' : host === null ? here : `在「${host}」上`;
  const { done, total } = run ? progressOf(run) : { done: 0, total: 0 };
  // Its run is known only there: it may long be finished.
  const isWrittenElsewhere = !run && host !== null;
  const waits = run?.state === 'review' || run?.state === 'paused';
  return (
    <li className={styles.row}>
      <div className={styles.facts}>
        <p className={styles.name}>
          <b>《{title}》</b>
          {!isWrittenElsewhere && (
            <Badge tone={run && STATE_TONE[run.state]}>{run ? STATE_LABEL[run.state] : '未开始'}</Badge>
          )}
          {missing && <Badge tone="danger">空间不存在</Badge>}
        </p>
        <p className={styles.meta}>
          {(channelName || genreName) && <span>{[channelName, genreName].filter(Boolean).join(' · ')}</span>}
          {tagNames && tagNames.length > 0 && <span>{tagNames.join('、')}</span>}
          <span>{lengthText(targetWords)}</span>
          <span title={bookFolderOf(workspace) ?? folder}>{place}</span>
          <span>更新于 {new Date(updatedAt || createdAt).toLocaleDateString('zh-CN')}</span>
        </p>
      </div>
      {run && (
        <div className={styles.progress}>
          <Progress label={`《${title}》的进度`} value={done / Math.max(1, total)} />
          {done}/{total} 步
        </div>
      )}
      <Button
        variant={waits ? 'primary' : 'secondary'}
        disabled={missing || isWrittenElsewhere}
        title={isWrittenElsewhere ? `这篇短篇的文件在「${host}」上，请在那台电脑上开始写` : undefined}
        onClick={onOpen}
      >
        {actionOf(run)}
      </Button>
      <IconButton label={`移除《${title}》`} tip="从短篇列表移除（不删文件）" onClick={onRemove}>
        <IconTrash />
      </IconButton>
    </li>
  );
}

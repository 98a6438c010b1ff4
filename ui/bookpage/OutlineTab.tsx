import { useState } from 'react';
import { head } from '../../common/text';
import { filesElsewhere } from '../book/files-elsewhere';
import { findChapter } from '../book/manuscript';
import type { ChapterOutline, OutlinePart } from '../book/outline';
import { PLANNING_SOURCE } from '../book/planning-docs';
import { isLimited } from '../book/resource-gaps';
import type { BookResources } from '../book/resources';
import { CHAPTER_STATE_LABEL } from '../book/storyline';
import { Button } from '../widgets/Button';
import { Dim } from '../widgets/Dim';
import { Note } from '../widgets/Note';
import { type EntryProps, VirtualEntries } from '../widgets/VirtualEntries';
import { CollapsedText } from './CollapsedText';
import { nearOutlines, positionOf } from './near-chapters';
import styles from './OutlineTab.module.css';
import { PlanningDocuments } from './PlanningDocuments';
import { CanonUnread, NoResources, Section } from './parts';
import parts from './parts.module.css';
import { openChapter, range, type TabProps } from './tab-context';

/** A part of the outline with where it comes from, as soon as it has come. */
const titleOf = (part: string, found: readonly unknown[], source?: keyof typeof PLANNING_SOURCE) =>
  found.length > 0 ? `${part}（来自${source ? PLANNING_SOURCE[source] : '设定集'}）` : part;

/** The planned course of the book, and where its writing stands in it. */
export function OutlineTab({ ctx }: TabProps) {
  const { res, known, loading } = ctx;
  if (!res) return <NoResources loading={loading} />;
  const { canon, outlineSources, canonReadFailed, fileReadFailed, filesKnown } = res;
  const current = known.chapters?.currentChapter;
  return (
    <div className={parts.tab}>
      {canonReadFailed && <CanonUnread />}
      {fileReadFailed?.segments && <Note>部分分段规划暂时读不到或无法解析，章纲可能不完整。</Note>}
      <Section title={titleOf('三幕', canon.acts, outlineSources.outline)}>
        {canon.acts.length > 0 ? (
          <div className={styles.acts}>
            {canon.acts.map((act) => (
              <Act key={act.title} act={act} current={current} />
            ))}
          </div>
        ) : (
          <Dim>{missing(res, 'outline', ACTS)}</Dim>
        )}
      </Section>
      {canon.turns.length > 0 && (
        <Section title="关键转折">
          <ol className={styles.turns}>
            {canon.turns.map((turn) => (
              <li key={turn}>{turn}</li>
            ))}
          </ol>
        </Section>
      )}
      <Section title={titleOf('分卷', canon.volumes, outlineSources.chapters)}>
        {canon.volumes.length > 0 ? (
          <Volumes volumes={canon.volumes} current={current} />
        ) : (
          <Dim>{missing(res, 'chapters', VOLUMES)}</Dim>
        )}
      </Section>
      <Section title="章纲">
        {canon.chapterOutlines.length > 0 ? (
          <ChapterOutlines ctx={ctx} outlines={canon.chapterOutlines} current={current} />
        ) : (
          <Dim>
            {fileReadFailed?.segments ? '章纲暂时读不到或不完整' : missing(res, 'chapters', CHAPTERS)}
          </Dim>
        )}
      </Section>
      <PlanningDocuments ctx={ctx} steps={['outline', 'chapters']} />
      {!filesKnown && <Dim>{filesElsewhere(res.workspaceId, '分段规划')}</Dim>}
    </div>
  );
}

interface Missing {
  readonly unread: string;
  readonly cut: string;
  readonly unrecognised: string;
  readonly none: string;
}

const ACTS: Missing = {
  unread: '主线大纲暂时读不到',
  cut: '主线大纲未全部载入，请在知识库查看',
  unrecognised: '未识别出三幕结构，可在下方查看规划原文',
  none: '暂无主线大纲；可在九步规划第 6 步填写',
};
const VOLUMES: Missing = {
  unread: '分卷暂时读不到',
  cut: '分卷设定未全部载入，请在知识库查看',
  unrecognised: '未识别出卷纲，可在下方查看规划原文',
  none: '暂无卷纲；可在九步规划第 7 步填写',
};
const CHAPTERS: Missing = {
  unread: '章纲暂时读不到或不完整',
  cut: '章纲设定未全部载入，请在知识库查看',
  unrecognised: '未识别出章纲，可在下方查看规划原文',
  none: '暂无章纲：可在九步规划第 7 步填写，写作时也可补分段规划',
};

/** Why a part of the outline is not there. */
function missing(res: BookResources, step: 'outline' | 'chapters', texts: Missing): string {
  if (res.canonReadFailed) return texts.unread;
  if (isLimited(res, [step === 'outline' ? 'outline' : 'chapter'])) return texts.cut;
  return res.planning.some(({ key }) => key === step) ? texts.unrecognised : texts.none;
}

const ACT_STATE = { 正在写: '正在这一幕', 已经写过: '已经写过', 还没到: '', 暂时无法判断: '' } as const;

function Act({ act, current }: { act: OutlinePart; current?: number }) {
  const position = positionOf(act, current);
  return (
    <article className={styles.act} data-current={position === '正在写'}>
      <h3>{act.title}</h3>
      <Dim>{[range(act.from, act.to), ACT_STATE[position]].filter(Boolean).join(' · ')}</Dim>
      <CollapsedText text={act.text} lines={6} />
    </article>
  );
}

const Volumes = ({ volumes, current }: { volumes: readonly OutlinePart[]; current?: number }) => (
  <div className={parts.wide}>
    <table className={parts.table}>
      <thead>
        <tr>
          {['卷名', '章节范围', '内容', '状态'].map((heading) => (
            <th key={heading} scope="col">
              {heading}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {volumes.map((volume) => {
          const position = positionOf(volume, current);
          return (
            <tr key={volume.title} className={styles.volume} data-current={position === '正在写'}>
              <th scope="row">{volume.title}</th>
              <td>{range(volume.from, volume.to)}</td>
              <td>{head(volume.text, 80)}</td>
              <td>{position}</td>
            </tr>
          );
        })}
      </tbody>
    </table>
  </div>
);

/** A longer list scrolls by itself. */
const MOST_PLAIN = 50;

interface ChapterOutlinesProps extends TabProps {
  outlines: readonly ChapterOutline[];
  current?: number;
}

function ChapterOutlines({ ctx, outlines, current }: ChapterOutlinesProps) {
  const [isFull, setFull] = useState(false);
  const near = nearOutlines(outlines, current);
  const shown = isFull ? outlines : near;
  const row = ({ ch, title, text, source }: ChapterOutline, props?: EntryProps) => {
    const chapter = ctx.res && findChapter(ctx.res.rows, ch);
    return (
      <button
        {...props}
        type="button"
        // The arrow keys pass through what is not written yet.
        aria-disabled={!chapter}
        data-current={ch === current}
        onClick={() => openChapter(ctx, ch)}
      >
        <b>
          第 {ch} 章 {title}
        </b>
        <span>{text}</span>
        <small>
          {source === 'segment' ? '分段规划' : '九步规划'} ·{' '}
          {chapter ? CHAPTER_STATE_LABEL[chapter.state] : '未写'}
        </small>
      </button>
    );
  };
  return (
    <>
      {shown.length === 0 && <Dim>第 {current} 章附近还没有章纲</Dim>}
      {shown.length > MOST_PLAIN ? (
        <VirtualEntries
          label="章纲"
          kind="buttons"
          className={`${styles.outlines} ${styles.full}`}
          entries={shown}
          idOf={({ ch }) => String(ch)}
          height={37}
          grows
          startId={String(current)}
        >
          {row}
        </VirtualEntries>
      ) : (
        <ol className={styles.outlines} hidden={shown.length === 0}>
          {shown.map((outline) => (
            <li key={outline.ch}>{row(outline)}</li>
          ))}
        </ol>
      )}
      {near.length < outlines.length && (
        <div>
          <Button size="sm" onClick={() => setFull(!isFull)}>
            {isFull ? '只看附近' : `显示全部（共 ${outlines.length} 章）`}
          </Button>
        </div>
      )}
    </>
  );
}

import { notReadHere } from '../book/files-elsewhere';
import { DRIFT_WARN } from '../book/ledger-stats';
import { lacksSummaries } from '../book/resource-gaps';
import type { BookResources } from '../book/resources';
import type { MainLineNode, MainLineProgress } from '../book/story-tracks';
import { ADVANCE_LABEL } from '../book/summary';
import { Dim } from '../widgets/Dim';
import { Note } from '../widgets/Note';
import { Progress } from '../widgets/Progress';
import { HookLines } from './HookLines';
import { PlanningDocuments } from './PlanningDocuments';
import { NoResources, Section } from './parts';
import parts from './parts.module.css';
import styles from './StorylineTab.module.css';
import { range, type TabProps, whyNoMainLine } from './tab-context';
import { useHooks } from './use-hooks';

/** How far the main line has come, chapter by chapter. */
export function StorylineTab({ ctx }: TabProps) {
  const { res, known, loading } = ctx;
  const hooks = useHooks(ctx);
  if (!res) return <NoResources loading={loading} />;
  const { mainLine } = res;
  return (
    <div className={parts.tab}>
      <Section title="主线（来自锚点卡）">
        {res.filesKnown && mainLine ? <Nodes mainLine={mainLine} /> : <Dim>{whyNoMainLine(res)}</Dim>}
      </Section>
      <Section title="主线推进记录">
        {mainLine && mainLine.strip.length > 0 ? (
          <Strip strip={mainLine.strip} stalled={known.chapters?.progress.stalledStreak ?? 0} />
        ) : (
          <Dim>{noStrip(res)}</Dim>
        )}
      </Section>
      <Section title="伏笔线（按类型）">
        <HookLines state={hooks} />
        <Dim>支线、暗线还没有单独记账，现在只能按伏笔类型看。</Dim>
      </Section>
      <PlanningDocuments ctx={ctx} steps={['outline']} />
    </div>
  );
}

const MARK = { done: '✓', current: '▶', todo: '○' } as const;
const STATE = { done: '锚点卡已标记完成', current: '进行中', todo: '未开始' } as const;

const Nodes = ({ mainLine: { nodes, done, total } }: { mainLine: MainLineProgress }) => (
  <>
    <Dim>
      锚点卡标记完成 {done} / {total} 个节点
    </Dim>
    <ol className={styles.nodes}>
      {nodes.map((node) => (
        <Node key={node.id} node={node} />
      ))}
    </ol>
  </>
);

const Node = ({ node: { id, text, from, to, state, pct } }: { node: MainLineNode }) => (
  <li data-state={state} aria-current={state === 'current' ? 'step' : undefined}>
    <span className={styles.mark}>{MARK[state]}</span>
    <div>
      <p>
        <b>{id}</b> · {text}
      </p>
      <small>
        {range(from, to)} · {STATE[state]}
      </small>
    </div>
    {state === 'current' && (
      <span className={styles.pct}>
        <Progress label={`${id} 的进度`} value={pct / 100} />
        {pct}%
      </span>
    )}
  </li>
);

function Strip({ strip, stalled }: Pick<MainLineProgress, 'strip'> & { stalled: number }) {
  const count = (kind: keyof typeof ADVANCE_LABEL) => strip.filter(({ advance }) => advance === kind).length;
  return (
    <>
      <ol className={styles.strip}>
        {strip.map(({ ch, advance, node }) => (
          <li
            key={ch}
            data-advance={advance}
            title={`第 ${ch} 章：${ADVANCE_LABEL[advance]}${node ? ` ${node}` : ''}`}
          >
            {ch}
          </li>
        ))}
      </ol>
      <Dim>
        推进 {count('main')} · 支线 {count('side')} · 停滞 {count('none')}
      </Dim>
      {stalled >= DRIFT_WARN && <Note tone="danger">连续 {stalled} 章没推进主线</Note>}
    </>
  );
}

function noStrip(res: BookResources): string {
  if (!res.filesKnown) return notReadHere(res.workspaceId);
  if (res.fileReadFailed?.anchor) return '锚点卡暂时读不到，无法展示主线推进记录';
  if (lacksSummaries(res)) return '章节摘要暂时读不全，无法确认主线推进记录';
  if (!res.mainLine) return '需要锚点卡中的主线节点，才能展示推进记录';
  return '结算时会记下每章有没有推进主线，结算过的章才会出现在这里';
}

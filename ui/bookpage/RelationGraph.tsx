import { type KeyboardEvent, useMemo, useState } from 'react';
import { TIER_LABEL, TIER_ORDER } from '../book/characters';
import { layoutEdgeLabels } from '../book/edge-labels';
import { notReadHere } from '../book/files-elsewhere';
import {
  type DrawnEdge,
  type RelationGraph as Layout,
  layoutGraph,
  MAX_NODES,
  type Point,
  type RelationNode,
} from '../book/relation-graph';
import { type EdgeFilter, filterEdges, neighbors } from '../book/relations';
import type { BookResources } from '../book/resources';
import { Dim } from '../widgets/Dim';
import { isEscape } from '../widgets/keys';
import { Note } from '../widgets/Note';
import { Seg } from '../widgets/Seg';
import { RELATION_SOURCE, relationsOf } from './character-texts';
import { edgePath } from './edge-path';
import parts from './parts.module.css';
import styles from './RelationGraph.module.css';
import { TierBadge, tierColour } from './TierBadge';

const FILTERS = [
  { value: 'all', label: '全部' },
  { value: 'main', label: '只看主要人物' },
  { value: 'settle', label: '只看结算推出的' },
] as const;

interface RelationGraphProps {
  res: BookResources;
  title: string;
  /** The character whose relations stand out. */
  focus: string | null;
  onFocus: (name: string | null) => void;
}

/** The characters and who has to do with whom. */
export function RelationGraph({ res, title, focus, onFocus }: RelationGraphProps) {
  const { relations, relationSkipped, filesKnown } = res;
  const { characters } = res.canon;
  const [filter, setFilter] = useState<EdgeFilter>('all');
  const { graph, labels } = useMemo(() => {
    const laidOut = layoutGraph(characters, filterEdges(relations, characters, filter));
    return { graph: laidOut, labels: layoutEdgeLabels(laidOut) };
  }, [relations, characters, filter]);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: hears the Escape of what is inside.
    <div
      className={styles.graph}
      onKeyDown={(event) => {
        if (!isEscape(event) || focus === null) return;
        event.stopPropagation();
        onFocus(null);
      }}
    >
      {filesKnown && relations.length > 0 && (
        <div className={styles.tools}>
          <Seg label="关系图筛选" value={filter} options={FILTERS} onChange={setFilter} />
          <Dim>实线：成长阶梯里的关系{'\u3000'}虚线：由章节结算推出</Dim>
          <div className={parts.row}>
            {TIER_ORDER.map((tier) => (
              <TierBadge key={tier} tier={tier} />
            ))}
          </div>
        </div>
      )}
      {graph.edges.length > 0 && filesKnown ? (
        <>
          <div className={styles.split}>
            <Drawing graph={graph} labels={labels} title={title} focus={focus} onFocus={onFocus} />
            <FocusList edges={graph.edges} focus={focus} />
          </div>
          {graph.hidden > 0 && (
            <Note>
              还有 {graph.hidden} 人没画上（只画关系最多的 {MAX_NODES} 人）
            </Note>
          )}
          {relationSkipped > 0 && (
            <Note>成长阶梯里有 {relationSkipped} 条关系没写成「人物A ↔ 人物B」，没画上</Note>
          )}
        </>
      ) : (
        <Dim>{noGraph(res, filter)}</Dim>
      )}
    </div>
  );
}

function noGraph({ workspaceId, filesKnown, relations }: BookResources, filter: EdgeFilter): string {
  if (!filesKnown) {
    return `关系来自成长阶梯与章节结算。${notReadHere(workspaceId)}`;
  }
  return relations.length === 0 || filter === 'all'
    ? '还没有关系可画：一键成书的成长阶梯「人际关系」、或章节结算「人物状态」里写到的关系，会自动画在这里。'
    : '这个筛选下没有关系';
}

interface DrawingProps extends Omit<RelationGraphProps, 'res'> {
  graph: Layout;
  /** Where the label of each edge stands. */
  labels: readonly Point[];
}

function Drawing({ graph, labels, title, focus, onFocus }: DrawingProps) {
  const near = useMemo(() => (focus === null ? null : neighbors(graph.edges, focus)), [graph, focus]);
  const focused = graph.nodes.find(({ name }) => name === focus);
  const dims = (isNear: boolean) => near !== null && !isNear;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a drawing whose characters can be chosen.
    // biome-ignore lint/a11y/useKeyWithClickEvents: Escape does what a click beside the characters does.
    <svg
      className={styles.drawing}
      viewBox={`0 0 ${graph.width} ${graph.height}`}
      role="group"
      aria-label={`《${title}》人物关系图`}
      onClick={() => onFocus(null)}
    >
      {graph.edges.map((edge, index) => (
        <g
          key={`${edge.a} ${edge.b}`}
          className={styles.edge}
          data-dim={dims(edge.a === focus || edge.b === focus)}
        >
          <title>{edgeText(edge)}</title>
          <path d={edgePath(edge, graph.nodes, labels[index]!)} data-told={edge.source === 'settle'} />
          <text x={labels[index]!.x} y={labels[index]!.y}>
            {edge.label}
          </text>
        </g>
      ))}
      {focused && <circle className={styles.ring} cx={focused.x} cy={focused.y} r={focused.r + 5} />}
      {graph.nodes.map((node) => (
        <Node
          key={node.name}
          node={node}
          isDim={dims(node.name === focus || near?.has(node.name) === true)}
          isFocused={node.name === focus}
          onChoose={() => onFocus(node.name)}
        />
      ))}
    </svg>
  );
}

interface NodeProps {
  node: RelationNode;
  isDim: boolean;
  isFocused: boolean;
  onChoose: () => void;
}

function Node({ node: { name, tier, known, x, y, r, degree }, isDim, isFocused, onChoose }: NodeProps) {
  const chooseByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    event.preventDefault();
    onChoose();
  };
  const { className, ...colour } = tierColour(tier);
  return (
    // biome-ignore lint/a11y/useSemanticElements: there is no button inside a drawing.
    <g
      role="button"
      tabIndex={0}
      aria-label={`${name}，${TIER_LABEL[tier]}，${degree} 条关系`}
      aria-pressed={isFocused}
      className={`${className} ${styles.node}`}
      {...colour}
      data-known={known}
      data-dim={isDim}
      onClick={(event) => {
        event.stopPropagation();
        onChoose();
      }}
      onKeyDown={chooseByKey}
    >
      <title>{known ? name : '设定集里没有这个人的人物卡'}</title>
      <circle className={styles.ground} cx={x} cy={y} r={r} />
      <circle cx={x} cy={y} r={r} />
      <text x={x} y={y + r + 16}>
        {name}
      </text>
    </g>
  );
}

function edgeText({ a, b, label, source, chapter, note, plan }: DrawnEdge): string {
  const from = chapter === null ? '成长阶梯' : `${source === 'both' ? '成长阶梯和' : ''}第 ${chapter} 章结算`;
  return [
    `${a} — ${b}：${label}（${from}）`,
    ...(note ? [`原文：${note}`] : []),
    ...(plan ? [`计划：${plan}`] : []),
  ].join('；');
}

function FocusList({ edges, focus }: { edges: readonly DrawnEdge[]; focus: string | null }) {
  if (focus === null) {
    return (
      <div className={styles.list}>
        <Dim>点一个人，只看他的关系</Dim>
      </div>
    );
  }
  const own = relationsOf(edges, focus);
  return (
    <div className={styles.list} role="status">
      <h3>
        {focus} 的关系（{own.length}）
      </h3>
      <ul>
        {own.map(({ edge: { label, source, chapter, plan }, other }) => (
          <li key={other}>
            <b>{other}</b> · {label} · {RELATION_SOURCE[source]}
            {chapter !== null && ` · 第 ${chapter} 章`}
            {plan && <small> · 计划：{plan}</small>}
          </li>
        ))}
      </ul>
    </div>
  );
}

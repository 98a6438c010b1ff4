import { Dim } from '../widgets/Dim';
import { Note } from '../widgets/Note';
import { Progress } from '../widgets/Progress';
import styles from './HookLines.module.css';
import { type HookKindLine, hookLines } from './hook-lines';
import type { HookState } from './use-hooks';

/** How the hooks of each kind stand. */
export function HookLines({ state: { hooks, loading, error } }: { state: HookState }) {
  const lines = hookLines(hooks);
  return (
    <>
      {error && <Note tone="danger">{error}</Note>}
      {loading && lines.length === 0 && <Dim>读取伏笔中…</Dim>}
      {!loading && !error && lines.length === 0 && (
        <Dim>伏笔台账为空。可以先排伏笔计划；正文结算后才能记录实际埋下和回收的伏笔。</Dim>
      )}
      {lines.length > 0 && (
        <ul className={styles.lines} aria-busy={loading}>
          {lines.map((line) => (
            <li key={line.kind}>
              <b>{line.label}</b>
              <span>{countText(line)}</span>
              <span className={styles.rate}>
                {line.pct === null ? (
                  '—'
                ) : (
                  <>
                    <Progress label={`${line.label}回收进度`} value={line.pct / 100} />
                    {line.pct}%
                  </>
                )}
              </span>
              <small>{line.oldestPlanted !== null && `最早一条第 ${line.oldestPlanted} 章埋`}</small>
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

const countText = ({ planted, resolved, planned, abandoned }: HookKindLine) =>
  [
    `悬置 ${planted}`,
    `已回收 ${resolved}`,
    ...(planned > 0 ? [`计划中 ${planned}`] : []),
    ...(abandoned > 0 ? [`放弃 ${abandoned}`] : []),
  ].join(' · ');

import { useMemo } from 'react';
import type { KnowledgeEntryRow } from '../../common/records/knowledge';
import styles from './CanonGauge.module.css';
import { type CanonDim, type DimLevel, measureCanon } from './canon-gauge';

const RADIUS = 34;
const AROUND = 2 * Math.PI * RADIUS;

interface CanonGaugeProps {
  entries: readonly KnowledgeEntryRow[];
  /** Of the book's setting collection. */
  name: string;
}

/** Which parts of a book's setting are missing or thin. */
export function CanonGauge({ entries, name }: CanonGaugeProps) {
  const { dims, overall } = useMemo(() => measureCanon(entries), [entries]);
  return (
    <section className={styles.gauge} aria-label="设定集体检">
      <figure className={styles.ring}>
        <svg viewBox="0 0 80 80" width="80" height="80" aria-hidden="true">
          <circle cx="40" cy="40" r={RADIUS} className={styles.track} />
          {overall > 0 && (
            <circle
              cx="40"
              cy="40"
              r={RADIUS}
              className={styles.arc}
              strokeDasharray={`${overall * AROUND} ${AROUND}`}
            />
          )}
        </svg>
        <b>{Math.round(overall * 100)}%</b>
        <figcaption>设定完整度</figcaption>
      </figure>
      <div className={styles.dims}>
        <header>
          <h3>设定集体检 · {name}</h3>
          <p>共 {entries.length} 条 · 一块设定写满 1200 字算立住</p>
        </header>
        <ul>
          {dims.map((dim) => (
            <li key={dim.key} title={`${dim.label}：${dim.hint}（${dim.count} 条 · ${dim.size} 字）`}>
              <span>{dim.label}</span>
              <span className={styles.bar}>
                <i data-level={dim.level} style={{ width: `${Math.max(2, dim.fill * 100)}%` }} />
              </span>
              <span className={styles.count}>{dim.count > 0 ? `${dim.count} 条` : '空'}</span>
            </li>
          ))}
        </ul>
        <Verdict dims={dims} />
      </div>
    </section>
  );
}

function Verdict({ dims }: { dims: readonly CanonDim[] }) {
  const labels = (level: DimLevel) =>
    dims
      .filter((dim) => dim.level === level)
      .map(({ label }) => label)
      .join(' · ');
  const [empty, thin] = [labels('empty'), labels('thin')];
  if (!empty && !thin) return <p className={styles.fine}>八块设定都立住了 ✓ 可以开始写</p>;
  return (
    <p>
      {empty && (
        <>
          还缺：<b>{empty}</b>
        </>
      )}
      {empty && thin && '；'}
      {thin && (
        <>
          太薄：<b>{thin}</b>
        </>
      )}
    </p>
  );
}

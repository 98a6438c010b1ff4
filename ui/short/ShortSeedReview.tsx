import { useEffect, useState } from 'react';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { Chip, ChipGroup } from '../widgets/Chip';
import { Disclosure } from '../widgets/Disclosure';
import type { ShortCandidate, ShortSeed } from './documents';
import parts from './parts.module.css';
import styles from './reviews.module.css';

/** A knowledge entry that the creation card can take along. */
export interface OfferedKnowledge {
  readonly entryId: string;
  readonly title: string;
  readonly category: string;
  readonly baseName: string;
  /** Taken along when the author changes nothing. */
  readonly selected: boolean;
}

interface ShortSeedReviewProps {
  seed: ShortSeed;
  onPick: (candidate: ShortCandidate) => void;
  onReseed: () => void;
  kbItems: readonly OfferedKnowledge[] | null;
  onKnowledgeChange?: (entryIds: readonly string[]) => void;
  busy: boolean;
}

/** The topics that the assistant proposes, for the author to choose one. */
export function ShortSeedReview({
  seed,
  onPick,
  onReseed,
  kbItems,
  onKnowledgeChange,
  busy,
}: ShortSeedReviewProps) {
  const [at, setAt] = useState<number | null>(null);
  const { signals, honesty, candidates } = seed;
  // The list may have been read again, and be shorter now.
  const picked = at === null ? undefined : candidates[at];
  const genres = [...new Set(candidates.map(genreOf))];
  return (
    <section className={styles.review}>
      <div>
        <h3>挑一个选题，就开始写创作卡</h3>
        <p className={parts.note}>
          候选是助手调研当下的榜单与热门题材后出的，并避开了你已写过的主题。书名只是暂定——创作卡会再给 6
          个备选，确认前都能换。
        </p>
      </div>
      {(signals.length > 0 || honesty.length > 0) && (
        <Disclosure summary={`本次调研（${signals.length} 条信号）`}>
          <ul className={styles.signals}>
            {signals.map(({ kind, trend, evidence, source }) => (
              <li key={`${trend} ${evidence}`}>
                {kind && <Badge>{kind}</Badge>} {trend}
                {evidence && `：${evidence}`}（来源：{source || '未标'}）
              </li>
            ))}
          </ul>
          {honesty.map((line) => (
            <p key={line} className={parts.note}>
              {line}
            </p>
          ))}
        </Disclosure>
      )}
      {signals.length === 0 && (
        <p className={parts.note}>这次没有调研到趋势信号：候选基于助手的判断，选购时按「推断」看待。</p>
      )}
      {genres.map((genre) => (
        <div key={genre}>
          <h4>{genre}</h4>
          <div className={styles.candidates}>
            {candidates.map((candidate, index) =>
              genreOf(candidate) === genre ? (
                <button
                  key={candidate.title}
                  type="button"
                  className={styles.candidate}
                  aria-pressed={candidate === picked}
                  disabled={busy}
                  onClick={() => setAt(index)}
                >
                  <Candidate candidate={candidate} />
                </button>
              ) : null,
            )}
          </div>
        </div>
      ))}
      {kbItems && <Knowledge items={kbItems} onChange={onKnowledgeChange} busy={busy} />}
      <div className={parts.row}>
        <Button variant="primary" disabled={busy || !picked} onClick={() => picked && onPick(picked)}>
          {picked ? `用《${picked.title}》写创作卡` : '先在上面挑一个'}
        </Button>
        <Button disabled={busy} onClick={onReseed}>
          都不满意？再调研一批
        </Button>
      </div>
    </section>
  );
}

const genreOf = ({ genreName }: ShortCandidate) => genreName || '不限题材';

function Candidate({ candidate }: { candidate: ShortCandidate }) {
  const { title, emotion, logline, whyHot, idea } = candidate;
  const facts = [
    ['读者', candidate.audience],
    ['需求依据', candidate.demandEvidence.join('；')],
    ['对标', candidate.benchmarks.join('；')],
    ['开篇钩子', candidate.hook],
    ['反转与埋线', candidate.twist],
    ['风险', candidate.risks.join('；')],
    ['可投', candidate.opportunities.join('；')],
  ];
  return (
    <>
      <span className={styles.head}>
        <b>《{title}》</b>
        <Badge tone="accent">{emotion}</Badge>
      </span>
      <span>{logline}</span>
      <span className={styles.dim}>{whyHot}</span>
      {facts.map(([label, text]) =>
        text ? (
          <span key={label} className={styles.dim}>
            {label}：{text}
          </span>
        ) : null,
      )}
      <span className={styles.idea}>{idea}</span>
      {candidate.titleCandidates.length > 0 && (
        <span className={styles.dim}>备选书名：{candidate.titleCandidates.slice(0, 6).join(' / ')}</span>
      )}
    </>
  );
}

interface KnowledgeProps {
  items: readonly OfferedKnowledge[];
  onChange?: (entryIds: readonly string[]) => void;
  busy: boolean;
}

function Knowledge({ items, onChange, busy }: KnowledgeProps) {
  const [choice, setChoice] = useState<readonly string[] | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a choice counts for the list that it was made from.
  useEffect(() => setChoice(null), [items]);
  const byDefault = items.filter(({ selected }) => selected).map(({ entryId }) => entryId);
  const ticked = choice ?? byDefault;

  const toggle = (id: string) => {
    const next = ticked.includes(id) ? ticked.filter((one) => one !== id) : [...ticked, id];
    setChoice(next);
    onChange?.(next);
  };
  return (
    <Disclosure summary={`写创作卡时带上的参考知识（默认已按这一步召回 ${byDefault.length} 条，可调整）`}>
      {items.length === 0 && <p className={parts.note}>知识库里暂时没有可挂载的条目。</p>}
      <ChipGroup label="参考知识">
        {items.map(({ entryId, title, baseName, category }) => (
          <Chip
            key={entryId}
            pressed={ticked.includes(entryId)}
            disabled={busy}
            title={`${baseName} · ${category}`}
            onClick={() => toggle(entryId)}
          >
            {title}
            <span className={parts.small}>
              {baseName} · {category}
            </span>
          </Chip>
        ))}
      </ChipGroup>
      <p className={parts.note}>
        全部取消 = 创作卡不带参考知识，全靠助手和它自动带上的写作方法；不调整 = 按默认召回挂载。
      </p>
    </Disclosure>
  );
}

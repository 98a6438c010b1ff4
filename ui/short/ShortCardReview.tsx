import type { ReactNode } from 'react';
import { Badge } from '../widgets/Badge';
import { Chip, ChipGroup } from '../widgets/Chip';
import type { ShortCard } from './documents';
import parts from './parts.module.css';
import styles from './reviews.module.css';

interface ShortCardReviewProps {
  card: ShortCard;
  /** Absent: the title is not to be changed. */
  onPickTitle?: (title: string) => void;
  busy: boolean;
}

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <div>
    <h4>{title}</h4>
    {children}
  </div>
);

/** The creation card, as the author is to confirm it. */
export function ShortCardReview({ card, onPickTitle, busy }: ShortCardReviewProps) {
  const others = [...new Set(card.titleCandidates)].filter((title) => title !== card.title);
  return (
    <section className={styles.review}>
      <div className={parts.part}>
        <h3>《{card.title}》</h3>
        <p className={styles.plain}>{card.logline}</p>
        <p className={parts.row}>
          <Badge tone="accent">核心情绪：{card.coreEmotion}</Badge>
          <Badge>{card.sections.length} 节</Badge>
        </p>
      </div>
      {onPickTitle && others.length > 0 && (
        <div className={parts.part}>
          <p className={parts.note}>不喜欢这个书名？点一个备选换上（确认前都能换）：</p>
          <ChipGroup label="书名抽卡（点一个换上）">
            {others.map((title) => (
              <Chip
                key={title}
                title="点一下就把书名换成这个"
                disabled={busy}
                onClick={() => onPickTitle(title)}
              >
                {title}
              </Chip>
            ))}
          </ChipGroup>
        </div>
      )}
      <Section title="简介">
        <ol className={styles.numbered}>
          {card.intro.map((sentence) => (
            <li key={sentence}>{sentence}</li>
          ))}
        </ol>
      </Section>
      <Section title="人物">
        {card.characters.map(({ name, role, want, secret }) => (
          <p key={name} className={styles.plain}>
            <b>{name}</b>（{role}）：想要 {want}
            {secret && <span className={styles.dim}>；秘密：{secret}</span>}
          </p>
        ))}
      </Section>
      <Section title="分节">
        <div className={styles.sections}>
          {card.sections.map(({ n, title, beat, hook }) => (
            <div key={n}>
              <b>
                第 {n} 节 · {title}
              </b>
              <p>{beat}</p>
              <p className={styles.hook}>节末钩子：{hook}</p>
            </div>
          ))}
        </div>
      </Section>
      <Section title="反转">
        <p className={styles.plain}>{card.twist}</p>
      </Section>
      <Section title="结局">
        <p className={styles.plain}>{card.ending}</p>
      </Section>
    </section>
  );
}

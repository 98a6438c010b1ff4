import type { ReactNode } from 'react';
import { head } from '../../common/text';
import { Badge } from '../widgets/Badge';
import { Note } from '../widgets/Note';
import { hasProblem, type LeakedName, type StyleOutputCheck } from './copy-check';
import styles from './Study.module.css';

interface CopyReportProps {
  check: StyleOutputCheck;
  passed: ReactNode;
  title: string;
  /** What was compared with what. */
  scope: ReactNode;
  /** How to mend copied sentences. */
  copyAdvice: string;
  nameTitle: (count: number) => string;
  nameAdvice: string;
  nameHint: (name: LeakedName) => string;
}

/** What a result has taken over from its source, and how to mend it. Saving stays possible. */
export function CopyReport(props: CopyReportProps) {
  const { check, passed, title, scope, copyAdvice, nameTitle, nameAdvice, nameHint } = props;
  const { grams, names } = check;
  if (!hasProblem(check)) return <Note tone="ok">{passed}</Note>;
  return (
    <Note>
      <div className={styles.report}>
        <p>
          <b>{title}</b>
        </p>
        <p>{scope}</p>
        {grams.length > 0 && (
          <div>
            <b>照搬原文连续 8 字以上（{grams.length} 处）</b>
            <ul className={styles.finds}>
              {grams.map(({ gram }) => (
                <li key={gram}>
                  <span>{gram.length} 字</span>
                  <span title={head(gram, 200)}>{head(gram, 200)}</span>
                </li>
              ))}
            </ul>
            <p>{copyAdvice}</p>
          </div>
        )}
        {names.length > 0 && (
          <div>
            <b>{nameTitle(names.length)}</b>
            <p className={styles.names}>
              {names.map((name) => (
                <Badge key={name.name} tone="warn" title={nameHint(name)}>
                  {name.name}
                </Badge>
              ))}
            </p>
            <p>{nameAdvice}</p>
          </div>
        )}
      </div>
    </Note>
  );
}

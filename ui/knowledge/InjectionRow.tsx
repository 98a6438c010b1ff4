import type { KnowledgeInjectionItem } from '../../common/records/knowledge';
import { Badge } from '../widgets/Badge';
import { Checkbox } from '../widgets/Checkbox';
import { catLabel } from './categories';
import styles from './InjectionRow.module.css';
import { isOverBudget } from './injection';

interface InjectionRowProps {
  it: KnowledgeInjectionItem;
  checked: boolean;
  disabled: boolean;
  onToggle: () => void;
}

/** An entry that the assistant would get, or could. */
export const InjectionRow = ({ it, checked, disabled, onToggle }: InjectionRowProps) => (
  <li className={styles.row} data-checked={checked} data-over={isOverBudget(it)}>
    <Checkbox checked={checked} disabled={disabled} onChange={onToggle}>
      <Badge tone={it.isCanon ? 'accent' : undefined}>{originOf(it)}</Badge> <b>{it.title}</b>{' '}
      <span className={styles.facts}>{catLabel(it.category)}</span>
      <span className={`${styles.facts} ${styles.reason}`}>
        {it.baseName} · {it.reason}
        {it.chars > 0 && ` · 占用 ${it.chars} 字${it.truncated ? '（已截断）' : ''}`}
      </span>
    </Checkbox>
  </li>
);

function originOf({ isCanon, baseKind }: KnowledgeInjectionItem): string {
  if (isCanon) return '设定';
  return baseKind === 'official' ? '官方' : '参考';
}

import type { WritingForm } from '../../common/records/writing-job';
import { type ChapterProblem, WRITING_FORM_LABELS } from '../book/scene-plan';
import {
  METHOD_CARDS,
  METHOD_PROBLEM_LABELS,
  type MethodCard,
  type MethodItem,
  type MethodStage,
  renderMethodBody,
  resolveMethods,
  WRITING_STAGE_LABELS,
} from '../library/method-cards';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { Checkbox } from '../widgets/Checkbox';
import { Disclosure } from '../widgets/Disclosure';
import { MarkdownView } from '../widgets/MarkdownView';
import { Note } from '../widgets/Note';
import styles from './MethodCardPicker.module.css';
import { togglePick } from './picks';

interface MethodCardPickerProps {
  stage: MethodStage;
  form: WritingForm;
  problems: readonly ChapterProblem[];
  /** The author's own choice; absent while the recommendation holds. */
  selectedKeys?: readonly string[];
  /** Without keys the recommendation holds again. */
  onSelect: (keys?: readonly string[]) => void;
}

const named = <Key extends string>(labels: Readonly<Record<Key, string>>, keys: readonly Key[]) =>
  keys.map((key) => labels[key]).join('、');

/** Which method cards one stage of a chapter takes along. */
export function MethodCardPicker({ selectedKeys, onSelect, ...use }: MethodCardPickerProps) {
  const { stage, form } = use;
  const chosen = resolveMethods({ ...use, selectedKeys });
  const recommended = resolveMethods(use);
  const keys = chosen.items.map(({ key }) => key);
  const find = ({ items }: typeof chosen, key: string) => items.find((item) => item.key === key);
  return (
    <div className={styles.picker}>
      <div className={styles.head}>
        <b>本次方法</b>
        <span>
          {keys.length} 张 · {chosen.usedChars} / {chosen.budget} 字
        </span>
        <Button size="sm" variant="ghost" onClick={() => onSelect([])}>
          取消全部
        </Button>
        <Button size="sm" variant="ghost" onClick={() => onSelect()}>
          恢复推荐
        </Button>
      </div>
      <p className={styles.dim}>
        {WRITING_FORM_LABELS[form]} · {WRITING_STAGE_LABELS[stage]}
        。方法是可选参考，案例不作为本书事实。查看完整卡与来源后采用。
      </p>
      {keys.length === 0 && (
        <p className={styles.dim}>
          {selectedKeys
            ? '本次不采用方法卡；此选择会保留到递交。'
            : '当前问题没有适用推荐。可先选择问题，也可以手动采用下方方法。'}
        </p>
      )}
      {chosen.errors.map((error) => (
        <Note key={error} tone="danger">
          {error} 超限时暂停递交。
        </Note>
      ))}
      {chosen.warnings.map((warning) => (
        <Note key={warning} tone="plain">
          {warning}
        </Note>
      ))}
      <ul className={styles.cards}>
        {METHOD_CARDS.map((card) => (
          <Card
            key={card.key}
            card={card}
            use={use}
            chosen={find(chosen, card.key)}
            recommended={find(recommended, card.key)}
            onToggle={() => onSelect(togglePick(keys, card.key))}
          />
        ))}
      </ul>
    </div>
  );
}

interface CardProps {
  card: MethodCard;
  use: Pick<MethodCardPickerProps, 'stage' | 'form'>;
  chosen?: MethodItem;
  recommended?: MethodItem;
  onToggle: () => void;
}

function Card({ card, use: { stage, form }, chosen, recommended, onToggle }: CardProps) {
  const { key, title, version, problems, stages, forms, sources, manualOnly } = card;
  const isUsual = stages.includes(stage) && forms.includes(form);
  const reason = (chosen ?? recommended)?.reason;
  return (
    <li className={styles.card}>
      <Checkbox checked={chosen !== undefined} onChange={onToggle}>
        {key} · {title} {recommended && <Badge tone="accent">推荐</Badge>}
      </Checkbox>
      <div className={styles.about}>
        <p>
          {named(METHOD_PROBLEM_LABELS, problems)}
          {!isUsual && ' · 常用阶段或文体不同，手动采用前请确认'}
          {manualOnly && ' · 需先确认事业成长前提'}
        </p>
        {reason && <p>{reason}</p>}
        <Disclosure summary={`完整方法、适用范围与来源 · v${version}`}>
          <p>
            文体：{named(WRITING_FORM_LABELS, forms)}； 常用阶段：{named(WRITING_STAGE_LABELS, stages)}
          </p>
          <MarkdownView source={renderMethodBody(card, stage, form)} />
          <b>原资料 · CorvelAI 归档</b>
          <p>来源路径相对「番茄小说 / 玄幻知识」；方法由 doc/33 整理，原资料经验保持适用条件。</p>
          {sources.map((source) => (
            <Disclosure key={source.id} summary={`${source.id} · ${source.title}`}>
              <ul>
                {source.paths.map((path) => (
                  <li key={path}>{path}</li>
                ))}
              </ul>
            </Disclosure>
          ))}
        </Disclosure>
      </div>
    </li>
  );
}

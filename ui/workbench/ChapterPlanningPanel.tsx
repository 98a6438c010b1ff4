import { useState } from 'react';
import type { WritingForm } from '../../common/records/writing-job';
import { type PlanningReviewItem, REVIEW_STATUS_LABELS } from '../book/planning-review';
import {
  type ChapterPlan,
  PLAN_TEXT_BUDGET,
  type PlanTexts,
  PROBLEMS,
  planBudgetError,
  planningText,
  WRITING_FORM_LABELS,
} from '../book/scene-plan';
import {
  METHOD_PROBLEM_LABELS,
  METHOD_STAGES,
  type MethodStage,
  resolveMethods,
  WRITING_STAGE_LABELS,
} from '../library/method-cards';
import { Badge } from '../widgets/Badge';
import { Button } from '../widgets/Button';
import { Checkbox } from '../widgets/Checkbox';
import { Chip, ChipGroup } from '../widgets/Chip';
import { Disclosure } from '../widgets/Disclosure';
import { Note } from '../widgets/Note';
import { Seg } from '../widgets/Seg';
import { TextArea } from '../widgets/TextArea';
import styles from './ChapterPlanningPanel.module.css';
import { MethodCardPicker } from './MethodCardPicker';
import { togglePick } from './picks';
import type { useMaterials } from './use-materials';

interface ReviewedChapter {
  readonly chapter: number;
  readonly review: { readonly items: readonly PlanningReviewItem[] };
}

interface ChapterPlanningPanelProps {
  plan: ChapterPlan;
  /** Saves the change; an edited plan has to be adopted anew. */
  onChange: (patch: Partial<ChapterPlan>) => void;
  /** This computer holds the book. */
  hosted: boolean;
  /** A pack is being put together. */
  busy: boolean;
  onPlan: () => void;
  onRead: () => void;
  /** With the structure studies that can be brought in. */
  materials: ReturnType<typeof useMaterials>;
  /** What became of earlier plans, the newest chapter first. */
  history: readonly ReviewedChapter[];
}

const FORMS = Object.entries(WRITING_FORM_LABELS).map(([value, label]) => ({
  value: value as WritingForm,
  label,
}));

/** How a chapter is to be written, beyond what happens in it. */
export function ChapterPlanningPanel(props: ChapterPlanningPanelProps) {
  const { plan, onChange, materials, history } = props;
  return (
    <div className={styles.panel}>
      <div className={styles.form}>
        <span>文体 </span>
        <Seg label="本章文体" value={plan.form} options={FORMS} onChange={(form) => onChange({ form })} />
      </div>
      <p className={styles.hint}>选择本章需要解决的问题；方法与规划仅保存在本机，按书和章区分。</p>
      <fieldset className={styles.checks} aria-label="本章写作问题">
        {PROBLEMS.map((problem) => (
          <Checkbox
            key={problem}
            checked={plan.problems.includes(problem)}
            onChange={() => onChange({ problems: togglePick(plan.problems, problem) })}
          >
            {METHOD_PROBLEM_LABELS[problem]}
          </Checkbox>
        ))}
      </fieldset>
      <Methods plan={plan} onChange={onChange} />
      <PlanTables {...props} />
      <Research plan={plan} onChange={onChange} materials={materials} />
      <LookBack history={history} />
    </div>
  );
}

type PlanProps = Pick<ChapterPlanningPanelProps, 'plan' | 'onChange'>;

function Methods({ plan, onChange }: PlanProps) {
  const [stage, setStage] = useState<MethodStage>('write');
  const { form, problems, selections } = plan;
  const selectedKeys = selections[stage];
  const { items, errors } = resolveMethods({ stage, form, problems, selectedKeys });
  const select = (keys?: readonly string[]) => {
    const { [stage]: _, ...others } = selections;
    onChange({ selections: keys ? { ...others, [stage]: keys } : others });
  };
  const trouble = errors.length > 0 ? ' · 超出预算，请调整' : '';
  return (
    <Disclosure summary={`选择本次方法 · ${WRITING_STAGE_LABELS[stage]} ${items.length} 张${trouble}`}>
      <ChipGroup label="方法使用阶段">
        {METHOD_STAGES.map((each) => (
          <Chip key={each} pressed={each === stage} onClick={() => setStage(each)}>
            {WRITING_STAGE_LABELS[each]}
          </Chip>
        ))}
      </ChipGroup>
      <MethodCardPicker
        stage={stage}
        form={form}
        problems={problems}
        selectedKeys={selectedKeys}
        onSelect={select}
      />
    </Disclosure>
  );
}

const TABLES: readonly {
  readonly field: keyof PlanTexts;
  readonly label: string;
  readonly name: string;
  readonly rows: number;
  readonly placeholder: string;
}[] = [
  {
    field: 'scenes',
    label: '场景表',
    name: '本章场景表',
    rows: 5,
    placeholder: '场景 / 视点 / 目标 / 阻碍 / 选择 / 结果 / 情绪变化 / 下一场连接',
  },
  {
    field: 'expectations',
    label: '读者期待与情绪',
    name: '本章读者期待',
    rows: 3,
    placeholder: '具体事件、人物情绪、预期读者体验；本章建立、推进、兑现或消化什么',
  },
  {
    field: 'knowledge',
    label: '知情表',
    name: '本章知情表',
    rows: 3,
    placeholder: '作者真相 / 读者已见 / 各角色知道或误信什么及依据；未知标为待定',
  },
];

function PlanTables({ plan, onChange, hosted, busy, onPlan, onRead }: ChapterPlanningPanelProps) {
  const { adopted } = plan;
  const size = planningText(plan, false).length;
  const error = planBudgetError(plan);
  const state = adopted ? '已采用' : size > 0 ? '待复核' : '可选';
  return (
    <Disclosure summary={`场景、期待与知情规划 · ${state}`}>
      <p className={styles.hint}>
        手动填写，或递交规划提示词后读回结果。采用后才带进写作与审稿；规划中的结果不作为已发生事实。
      </p>
      {TABLES.map(({ field, name, ...table }) => (
        <TextArea
          key={field}
          {...table}
          aria-label={name}
          value={plan[field]}
          onChange={(text) => onChange({ [field]: text })}
        />
      ))}
      <div className={styles.actions}>
        <Button size="sm" disabled={!hosted || busy || error !== null} onClick={onPlan}>
          交给 云端助手 规划场景
        </Button>
        <Button size="sm" disabled={busy} onClick={onRead}>
          读回规划结果
        </Button>
        <Button
          size="sm"
          variant="primary"
          disabled={size === 0 || error !== null || adopted}
          onClick={() => onChange({ adopted: true })}
        >
          采用本章规划
        </Button>
        {adopted && (
          <Button size="sm" variant="ghost" onClick={() => onChange({ adopted: false })}>
            取消采用
          </Button>
        )}
        <span className={styles.count}>
          {size}/{PLAN_TEXT_BUDGET} 字
        </span>
      </div>
      {error && <Note tone="danger">{error}</Note>}
    </Disclosure>
  );
}

function Research({ plan, onChange, materials }: PlanProps & Pick<ChapterPlanningPanelProps, 'materials'>) {
  const { status, research, reload } = materials;
  const { researchIds } = plan;
  const isThere = (id: string) => research.some((study) => study.id === id);
  return (
    <Disclosure summary={`参考结构研究 · 已选 ${researchIds.length} 项`}>
      <p className={styles.hint}>
        来自素材工坊。只采用抽象机制与适用条件，原书人物、规则与事件顺序不进入本书设定。
      </p>
      {status === 'error' && (
        <Note
          tone="danger"
          action={
            <Button size="sm" onClick={reload}>
              重试
            </Button>
          }
        >
          结构研究没能读到，已选的都还在。
        </Note>
      )}
      {status === 'ready' && research.length === 0 && (
        <p className={styles.hint}>
          还没有结构研究。可在素材工坊选择参考书，研究结构与情绪，再保存到个人参考库。
        </p>
      )}
      {research.map(({ id, title, tags }) => (
        <Checkbox
          key={id}
          checked={researchIds.includes(id)}
          onChange={() => onChange({ researchIds: togglePick(researchIds, id) })}
        >
          {title} {tags.includes('未校验') && <Badge tone="danger">证据未校验</Badge>}
        </Checkbox>
      ))}
      {status === 'ready' && !researchIds.every(isThere) && (
        <Note
          isUrgent
          action={
            <Button size="sm" onClick={() => onChange({ researchIds: researchIds.filter(isThere) })}>
              移除失效选择
            </Button>
          }
        >
          部分研究条目已不可用，递交前请刷新并重选。
        </Note>
      )}
    </Disclosure>
  );
}

const LookBack = ({ history }: Pick<ChapterPlanningPanelProps, 'history'>) => (
  <Disclosure summary="跨章期待复盘 · 近 20 章的作者确认记录">
    {history.length === 0 && (
      <p className={styles.hint}>
        尚无确认记录。章节结算时对照规划与正文，勾选复盘项后会显示在这里；未结算数据不推算成事实。
      </p>
    )}
    <table className={styles.table}>
      <thead>
        <tr>
          <th>章节</th>
          <th>期待</th>
          <th>状态</th>
          <th>实际变化与证据</th>
        </tr>
      </thead>
      <tbody>
        {history.flatMap(({ chapter, review }) =>
          review.items.map(({ expectation, status, actual, evidence }) => (
            <tr key={`${chapter}:${expectation}`}>
              <td>第{chapter}章</td>
              <td>{expectation}</td>
              <td>{REVIEW_STATUS_LABELS[status]}</td>
              <td>
                {actual} {evidence && <small>「{evidence}」</small>}
              </td>
            </tr>
          )),
        )}
      </tbody>
    </table>
  </Disclosure>
);

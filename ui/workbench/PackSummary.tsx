import type { KnowledgeInjectionItem } from '../../common/records/knowledge';
import type { ChapterPack } from '../chapter/pack';
import { oldestFirst, splitHooks } from '../chapter/prompt-blocks';
import { catColor, catLabel } from '../knowledge/categories';
import { WRITING_STAGE_LABELS } from '../library/method-cards';
import { Badge } from '../widgets/Badge';
import { Disclosure } from '../widgets/Disclosure';
import { IconAlert, IconCheck, IconClose } from '../widgets/icons';
import { MarkdownView } from '../widgets/MarkdownView';
import { Note } from '../widgets/Note';
import styles from './PackSummary.module.css';
import { Line } from './parts';

interface PackSummaryProps {
  pack: ChapterPack;
  chapter: number;
  /** Leaves a knowledge entry out of the next pack. */
  onExclude: (entryId: string) => void;
}

/** What the assistant takes along for the present stage. */
export function PackSummary({ pack, chapter, onExclude }: PackSummaryProps) {
  const { stage, methods, skillBudget, story, recaps, injection, research, planning } = pack;
  const { due, rest } = splitHooks(pack.hooks, chapter);
  const known = injection.items.filter(({ selected, chars }) => selected && chars > 0);
  return (
    <div className={styles.pack}>
      <Line label="本次任务">
        {WRITING_STAGE_LABELS[stage]}
        <small>
          方法 {methods.usedChars}/{methods.budget} 字 · Skill {skillBudget.usedChars}/{skillBudget.budget} 字
        </small>
      </Line>
      <Line label="故事状态">
        <small>
          锚点：{story.anchor ? `v${story.anchor.version}` : '无'} · 人物状态：{story.characters.length} 人 ·
          上章未了结：{story.openLoops.length} 条
        </small>
      </Line>
      {pack.blockingErrors.map((error) => (
        <Note key={error} isUrgent>
          {error} · 调整后才能递交
        </Note>
      ))}
      {methods.warnings.map((warning) => (
        <Note key={warning} tone="plain">
          {warning}
        </Note>
      ))}
      {pack.warnings.map((warning) => (
        <Note key={warning}>{warning}</Note>
      ))}
      <Line label="前情">
        {oldestFirst(recaps).map((recap) => (
          <Badge key={recap.chapter}>
            第 {recap.chapter} 章 · {recap.text.length} 字
          </Badge>
        ))}
        {recaps.length === 0 && (
          <span className={chapter > 1 ? styles.warning : undefined}>
            {chapter > 1
              ? '没有找到结算摘要——前面的章节还没结算过，云端助手 会靠自己通读正文'
              : '第一章不需要前情'}
          </span>
        )}
      </Line>
      <Line label="伏笔">
        {pack.hooks.length === 0 && <small>台账里没有悬置中的伏笔</small>}
        {due.length > 0 && (
          <Badge tone="danger" icon={<IconAlert size={12} />}>
            {due.length} 条本章前后该处理
          </Badge>
        )}
        {pack.hooks.length > 0 && <Badge>{rest.length} 条其余悬置</Badge>}
      </Line>
      <Line label="知识">
        {known.map((item) => (
          <Knowledge key={item.entryId} item={item} onExclude={() => onExclude(item.entryId)} />
        ))}
        <small>
          {known.length > 0
            ? `${injection.usedChars}/${injection.budget} 字`
            : '没有可注入的设定（先去「我的书」做立项规划）'}
        </small>
      </Line>
      {methods.items.length > 0 && (
        <Line label="方法">
          {methods.items.map(({ key, title, version, reason, body }) => (
            <Disclosure key={key} summary={`${key} · ${title} · v${version}`}>
              <p>{reason}</p>
              <MarkdownView source={body} />
            </Disclosure>
          ))}
        </Line>
      )}
      {research.length > 0 && (
        <Line label="参考研究">
          {research.map(({ title, text }) => (
            <Disclosure key={title} summary={title}>
              <MarkdownView source={text} />
            </Disclosure>
          ))}
        </Line>
      )}
      {planning && (
        <Line label="本章规划">
          <small>
            {planning.length} 字 · {stage === 'plan' ? '候选' : '作者已采用'}，不是已发生事实
          </small>
        </Line>
      )}
      <Line label="文风">
        <Chosen titles={pack.styles.map(({ title }) => title)} none="未选（在下面挑一本你蒸过的）" />
        <b>声线</b>
        <Chosen titles={pack.personas.map(({ title }) => title)} none="未选" />
        {pack.skills.length > 0 && <b>Skill</b>}
        {pack.skills.map(({ key }) => (
          <Badge key={key}>@{key}</Badge>
        ))}
      </Line>
    </div>
  );
}

const Chosen = ({ titles, none }: { titles: readonly string[]; none: string }) =>
  titles.length === 0 ? (
    <small>{none}</small>
  ) : (
    titles.map((title) => (
      <Badge key={title} tone="ok" icon={<IconCheck size={12} />}>
        {title}
      </Badge>
    ))
  );

function Knowledge({ item, onExclude }: { item: KnowledgeInjectionItem; onExclude: () => void }) {
  const { isCanon, category, title, baseName, reason, chars, truncated } = item;
  const color = catColor(category);
  return (
    <span
      className={styles.entry}
      style={{ borderColor: color }}
      title={`${baseName} · ${reason} · ${chars} 字${truncated ? '（已截断）' : ''}`}
    >
      <i style={{ background: color }} />
      {isCanon ? '本书设定' : '参考'} · {catLabel(category)} · {title}
      <button type="button" title="这次不带这一条" aria-label={`这次不带「${title}」`} onClick={onExclude}>
        <IconClose size={12} />
      </button>
    </span>
  );
}

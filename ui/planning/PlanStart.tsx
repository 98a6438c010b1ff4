/** What an empty plan shows: why one plans, and three ways to begin. */

import type { ReactNode } from 'react';
import { PLAN_EXPLAIN } from '../book/plan-rows';
import { Button } from '../widgets/Button';
import { Disclosure } from '../widgets/Disclosure';
import { IconSparkles } from '../widgets/icons';
import styles from './HookPlan.module.css';
import { currentChapterOf } from './hook-plan-session';
import type { HookPlanView } from './use-hook-plan';

export const PlanIntro = ({ open }: { open: boolean }) => (
  <Disclosure summary="什么是「开写计划」？为什么要排？" open={open}>
    <dl className={styles.terms}>
      <dt>伏笔计划</dt>
      <dd>{PLAN_EXPLAIN.hook}</dd>
      <dt>爽点计划</dt>
      <dd>{PLAN_EXPLAIN.thrill}</dd>
    </dl>
    <p className={styles.prose}>
      开写前把这两张表排好，写到对应章节时系统会提醒你「这一章该埋哪个伏笔、该收哪个、该安排个爽点」，也不会出现埋了忘收、爽点断档。
      不想排也可以直接关掉，以后随时回来；不排计划，写作照常进行，只是少了这些提醒。
    </p>
  </Disclosure>
);

const StartCard = ({
  title,
  actions,
  children,
}: {
  title: string;
  actions: ReactNode;
  children: ReactNode;
}) => (
  <section className={styles.start}>
    <h3>{title}</h3>
    {children}
    <div className={styles.buttons}>{actions}</div>
  </section>
);

export function StartCards({ onClose, ...view }: HookPlanView & { onClose: () => void }) {
  const { inferMode, inferInfo, hostedByMe, inCloud, job, handing, session } = view;
  const current = currentChapterOf(view);
  return (
    <div className={styles.starts}>
      <StartCard
        title="① 照模板自己填"
        actions={
          <>
            <Button variant="primary" onClick={session.applyTemplate}>
              用模板开始
            </Button>
            <Button variant="ghost" onClick={session.startBlank}>
              从空白开始
            </Button>
          </>
        }
      >
        <p>给你几行示例，每一栏该写什么一看就懂，照着改成自己的就行。适合已经心里有数的作者。</p>
      </StartCard>
      <StartCard
        title={inferMode ? '② 让助手接着已写的章节排' : '② 让助手帮我排'}
        actions={
          <Button
            variant="primary"
            icon={<IconSparkles size={15} />}
            busy={handing}
            disabled={!hostedByMe || job !== null}
            onClick={() => void session.generate()}
          >
            {inferMode ? '用 Skill 接着往后排' : '用 Skill 生成'}
          </Button>
        }
      >
        <p>
          {inferMode
            ? `这本书已经写到第 ${current} 章（结算过 ${inferInfo?.settledCount} 章）。助手会参考最近章节的摘要或正文节选，以及已经埋下的伏笔，排出第 ${current + 1} 章往后的伏笔和爽点；已埋伏笔的收章建议由你决定是否采用。`
            : '助手会读你立项规划里的大纲、人物和分卷分章，排出一版伏笔和爽点。排完你可以随便改，不满意可以重排。'}
        </p>
        <small>
          {hostedByMe
            ? '会占用一次本机助手的对话，和平时写作一样消耗你的助手额度。'
            : `${inCloud ? '云空间的书还不能在这里交给助手' : '这本书没有托管在这台电脑上，助手帮不了忙'}：可以照模板自己填。`}
        </small>
      </StartCard>
      <StartCard title="③ 先不排" actions={<Button onClick={onClose}>先跳过，关闭</Button>}>
        <p>写作照常进行，只是少了「该埋 / 该收 / 该有爽点」的提醒。以后想排了，随时从「伏笔台账」里回来。</p>
      </StartCard>
    </div>
  );
}

/** What the assistant can go by. */
export function MaterialsLine({ materials, inferMode }: HookPlanView) {
  if (!materials) return null;
  const labels = materials.sections
    .filter(({ text }) => text.trim())
    .map(({ label }) => label.split('（')[0]);
  const { targetChapters } = materials;
  const none = inferMode
    ? '还没有读到立项规划，生成时会参考近期正文或摘要以及已埋伏笔。'
    : '这本书还没有立项规划的内容，助手只能按书名给通用建议。先去「一键成书 / 立项规划」把前几步做完，排出来的计划会准得多。';
  return (
    <p className={styles.dim}>
      {labels.length > 0
        ? `让助手生成 / 检查时，会参考这本书已有的：${labels.join('、')}；材料较长时会截取。${targetChapters ? `（计划全书 ${targetChapters} 章）` : ''}`
        : none}
    </p>
  );
}

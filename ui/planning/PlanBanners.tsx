import type { ReactNode } from 'react';
import { ONLY_ANSWERED } from '../book/WaitingForResult';
import { Button } from '../widgets/Button';
import { IconAlert, IconSparkles } from '../widgets/icons';
import styles from './HookPlan.module.css';
import type { HookPlanView } from './use-hook-plan';

interface BannerProps {
  tone?: 'warn' | 'danger';
  icon?: ReactNode;
  /** In small print under the message. */
  small?: string;
  actions?: ReactNode;
  children: ReactNode;
}

const Banner = ({ tone, icon, small, actions, children }: BannerProps) => (
  <div className={styles.banner} data-tone={tone} role={tone ? 'alert' : 'status'}>
    {tone ? <IconAlert /> : icon}
    <div>
      <p>{children}</p>
      {small && <small>{small}</small>}
    </div>
    {actions && <span className={styles.buttons}>{actions}</span>}
  </div>
);

/** What the author should know of the plan before working on it. */
export function PlanBanners(view: HookPlanView) {
  const { loadError, isReady, job, offer, adopted, due, note, unreadable, isOnlyAnswered, session } = view;
  const offered = isReady && !job && offer;
  const moves = due.length > 0 ? `；另有 ${due.length} 条已埋伏笔的收章建议，在表格下面，勾了才改` : '';
  return (
    <>
      {loadError !== null && (
        <Banner
          tone="danger"
          small="没读到现有的计划之前不能编辑，免得把已有的内容覆盖掉。"
          actions={<Button onClick={() => void session.reload()}>重试</Button>}
        >
          <b>读取计划失败：</b>
          {loadError}
        </Banner>
      )}
      {job && !unreadable && (
        <Banner
          icon={<IconSparkles />}
          small={
            isOnlyAnswered
              ? `${ONLY_ANSWERED}。`
              : '进度在「云端协助 → 云端助手」里看；它把结果写好后这里会自动读回来（你也可以先去做别的）。'
          }
          actions={
            <>
              <Button size="sm" onClick={() => void session.readNow()}>
                读取结果
              </Button>
              <Button size="sm" variant="ghost" onClick={session.cancelJob}>
                不等了
              </Button>
            </>
          }
        >
          {isOnlyAnswered
            ? '助手回复了，但还没有写出结果。'
            : job.kind === 'generate'
              ? '助手正在排伏笔和爽点计划…'
              : '助手正在检查你的计划…'}
        </Banner>
      )}
      {offered && (
        <Banner
          icon={<IconSparkles />}
          small="读进表格后还只是草稿，你看一遍、改一改，点「保存计划」才会生效。"
          actions={
            <>
              <Button size="sm" variant="primary" onClick={session.takeOffer}>
                读进表格
              </Button>
              <Button size="sm" variant="ghost" onClick={session.dropOffer}>
                不要了
              </Button>
            </>
          }
        >
          这本书的工作区里有一份助手写好的计划草稿：伏笔 {offered.plan.hooks.length} 条、爽点{' '}
          {offered.plan.thrills.length} 个。
        </Banner>
      )}
      {!job && adopted && (
        <Banner
          icon={<IconSparkles />}
          small="这只是草稿：你自己填过的行原样保留，助手新排的追加在后面。看一遍、改一改，满意了再点「保存计划」。"
        >
          已把助手排的计划读进下面的表格（伏笔 {adopted.hooks} 条、爽点 {adopted.thrills} 个{moves}）。
        </Banner>
      )}
      {note && (
        <Banner
          tone="warn"
          actions={
            unreadable && (
              <>
                <Button size="sm" onClick={session.askToRewrite}>
                  让助手重写结果
                </Button>
                <Button size="sm" variant="ghost" onClick={session.cancelJob}>
                  不等了
                </Button>
              </>
            )
          }
        >
          {note}
        </Banner>
      )}
    </>
  );
}

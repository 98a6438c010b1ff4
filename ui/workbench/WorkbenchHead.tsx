import { PREFERENCE_MIN_RECORDS } from '../chapter/edit-log';
import { useOneClick } from '../oneclick/one-click-store';
import { BookBar } from '../shelf/BookBar';
import { Button } from '../widgets/Button';
import { IconButton } from '../widgets/IconButton';
import { IconMore, IconPen, IconRefresh, IconSparkles } from '../widgets/icons';
import { MiniMenu } from '../widgets/MiniMenu';
import { Note } from '../widgets/Note';
import type { Workbench } from './use-workbench';
import styles from './WorkbenchHead.module.css';

/** As in the style sheets: below this height the text needs the room of what stands above it. */
const LOW = 700;

export type WorkbenchDrawer = 'planning' | 'ideation' | 'routes';

interface WorkbenchHeadProps {
  bench: Workbench;
  open: (drawer: WorkbenchDrawer) => void;
  /** Only what stands in the way is shown. */
  isCalm: boolean;
}

/** The page's tools, and what stands in the way of the work. */
export function WorkbenchHead({ bench, open, isCalm }: WorkbenchHeadProps) {
  const { workspaceId, model, flow, editLogCount } = bench;
  const missing = PREFERENCE_MIN_RECORDS - editLogCount;
  return (
    <>
      <header className={styles.head} hidden={isCalm}>
        <h1>
          <IconPen size={17} /> 逐章写作
        </h1>
        <Button size="sm" variant="ghost" onClick={() => open('planning')}>
          本书规划 · 查看 / 编辑 / 交给助手
        </Button>
        {workspaceId && (
          <Button
            size="sm"
            variant="ghost"
            icon={<IconSparkles size={14} />}
            title="点一下连写 3–5 章：每章走完这一页的全流程，有问题就停下来等你；一批做完也停"
            onClick={() => useOneClick.getState().open(workspaceId, 'batch')}
          >
            按批连写
          </Button>
        )}
        <IconButton
          label="刷新（重读规划、章节与草稿）"
          size="sm"
          disabled={model.loading}
          onClick={bench.refreshAll}
        >
          <IconRefresh size={15} />
        </IconButton>
        <MiniMenu
          label={<IconMore size={16} />}
          title="更多：助手分工 / 设定注入 / 提炼偏好"
          width={260}
          items={[
            { label: '助手分工', hint: '按步骤指定助手', onClick: () => open('routes') },
            { label: '调整设定注入', hint: '这一章带哪些设定', onClick: () => open('ideation') },
            {
              label: '提炼我的偏好',
              hint: missing > 0 ? `还差 ${missing} 条修改` : `已完成 ${editLogCount} 条修改`,
              disabled: missing > 0,
              onClick: bench.distillPreferences,
            },
          ]}
        />
      </header>
      <div className={styles.book} hidden={isCalm}>
        <BookBar route="chapter" giveWay={bench.editorDirty && window.innerHeight < LOW} />
      </div>
      <Notes bench={bench} flow={flow} />
    </>
  );
}

function Notes({ bench, flow }: { bench: Workbench; flow: Workbench['flow'] }) {
  const notes = [
    bench.outOfReach,
    bench.model.error,
    flow.isStoryAway &&
      `云端还没有回答：${bench.outOfReach ? '' : '正文在这台电脑上，照常写、照常保存；'}连续性自检等它回答后再看。`,
  ].filter(Boolean);
  const urgent = [
    flow.probeError && `草稿或摘要读取失败：${flow.probeError}。请刷新后继续。`,
    flow.storyError &&
      !flow.isStoryAway &&
      `连续性材料读取失败：${flow.storyError}。请刷新后再查看自检结果。`,
  ].filter(Boolean);
  if (notes.length + urgent.length === 0) return null;
  return (
    <div className={styles.notes}>
      {notes.map((text) => (
        <Note key={String(text)}>{text}</Note>
      ))}
      {urgent.map((text) => (
        <Note key={String(text)} isUrgent>
          {text}
        </Note>
      ))}
    </div>
  );
}

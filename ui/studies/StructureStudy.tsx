import { useStore } from 'zustand';
import { WRITING_FORMS } from '../../common/records/writing-job';
import { useWriteWorkspace } from '../book/book-state';
import { WRITING_FORM_LABELS } from '../book/scene-plan';
import { ReferenceShelf } from '../knowledge/ReferenceShelf';
import { grouped } from '../state/amounts';
import { isLocallyHosted } from '../state/host-state';
import { Button } from '../widgets/Button';
import { Disclosure } from '../widgets/Disclosure';
import { EmptyState } from '../widgets/EmptyState';
import { IconBook, IconRobot } from '../widgets/icons';
import { Note } from '../widgets/Note';
import { NumberField } from '../widgets/NumberField';
import { Seg } from '../widgets/Seg';
import { Spinner } from '../widgets/Spinner';
import { TextArea } from '../widgets/TextArea';
import { TextField } from '../widgets/TextField';
import { StructureResult } from './StructureResult';
import styles from './Study.module.css';
import { CopyPrompt, WaitBanner } from './StudyParts';
import { charsOf, isOverBudget } from './structure-prompt';
import { createStructureSession, type StructureSession, sourcesOf } from './structure-session';
import type { StudyState } from './study-session';
import { useStudySession } from './use-study';

interface StructureStudyProps {
  active: boolean;
}

/** Finds out how a reference book is built, and what another book may take from it. */
export default function StructureStudy({ active }: StructureStudyProps) {
  const { workspaceId, workspace } = useWriteWorkspace();
  const isHosted = isLocallyHosted(workspace);
  return <StudyOfStructure key={workspaceId} workspaceId={workspaceId} isHosted={isHosted} active={active} />;
}

interface StudyOfStructureProps extends StructureStudyProps {
  workspaceId: string | null;
  isHosted: boolean;
}

function StudyOfStructure({ workspaceId, isHosted, active }: StudyOfStructureProps) {
  const { session, study, state, confirmBar } = useStudySession(workspaceId, createStructureSession);
  const title = state.entry?.title ?? '参考书';
  return (
    <div className={styles.study}>
      <p className={styles.dim}>
        <b>分析机制，再为本书重新设计。</b>
        研究单元记录原书观察，可迁移机制另列；短证据最多40字，未知信息如实标为未知。结果保存为个人参考知识，不能作为本书事实。
      </p>
      <WaitBanner study={study} state={state} what={`《${title}》的研究结果`} readLabel="回读研究结果" />
      {workspaceId ? (
        <ReferenceShelf
          workspaceId={workspaceId}
          active={active}
          selectedId={state.entry?.id}
          onPick={(entry) => void session.chooseBook(entry)}
        />
      ) : (
        <EmptyState
          icon={<IconBook size={22} />}
          title="先去「我的书」选一本书，研究结果文件放在该书的工作区。"
        />
      )}
      {confirmBar}
      {state.progress && (
        <p className={styles.row} role="status">
          <Spinner /> {state.progress}
        </p>
      )}
      {state.book && <RangeSection session={session} state={state} />}
      {state.prompt && (
        <section className={styles.pane} aria-label="交给助手">
          <div className={styles.row}>
            <Button
              variant="primary"
              icon={<IconRobot />}
              disabled={!isHosted}
              onClick={() => void study.handToAgent()}
            >
              交给云端助手 研究
            </Button>
            <CopyPrompt text={state.prompt} copied="研究提示词已复制" failed="复制失败" />
          </div>
          <p className={styles.dim}>
            {isHosted
              ? '只填入本机助手输入框，发送由用户按。执行者仅写研究结果文件；参考书、正文与设定集不改动。'
              : '当前书未在本机托管，不能直接交给本机助手。请复制提示词交给助手，完成后将结果粘贴到下方。'}
          </p>
          <Disclosure summary="查看完整提示词">
            <pre className={styles.source}>{state.prompt}</pre>
          </Disclosure>
        </section>
      )}
      <StructureResult session={session} state={state} active={active} />
    </div>
  );
}

const FORMS = WRITING_FORMS.map((value) => ({ value, label: WRITING_FORM_LABELS[value] }));

interface RangeSectionProps {
  session: StructureSession;
  state: StudyState<unknown>;
}

function RangeSection({ session, state }: RangeSectionProps) {
  const range = useStore(session.store);
  const sources = sourcesOf(state.book, range);
  const isTooMuch = isOverBudget(sources);
  return (
    <section className={styles.pane} aria-label="研究范围">
      <h3>研究范围 · 《{state.entry?.title}》</h3>
      <div className={styles.fields}>
        <NumberField label="从第几段" value={range.from} onChange={session.setFrom} />
        <NumberField label="到第几段" value={range.to} onChange={session.setTo} />
        <div>
          <span className={styles.label}>参考书文体</span>
          <Seg
            label="参考书文体"
            value={range.form}
            options={FORMS}
            onChange={(form) => session.change({ form })}
          />
        </div>
        <TextField
          label="题材"
          maxLength={80}
          placeholder="未知可留空，如玄幻、悬疑"
          value={range.genre}
          onChange={(genre) => session.change({ genre })}
        />
      </div>
      <TextArea
        label="本次想研究的问题"
        rows={2}
        maxLength={800}
        placeholder="例如：调查单元怎样推进读者期待，人物为什么选择承担代价？"
        value={range.question}
        onChange={(question) => session.change({ question })}
      />
      <p className={styles.dim}>
        已选 {sources.length} 段 · {grouped(charsOf(sources))}{' '}
        字符。完整保留所选片段；一次最多20段、45000字符，超出请主动缩小范围。
      </p>
      <div className={styles.row}>
        <Button
          variant={state.prompt ? 'secondary' : 'primary'}
          disabled={state.progress !== '' || sources.length === 0 || isTooMuch}
          onClick={session.build}
        >
          组装结构研究提示词
        </Button>
      </div>
      {isTooMuch && <Note tone="danger">材料超出本次研究预算，请缩小章节范围；不会静默截断末尾。</Note>}
      <div>
        {sources.map(({ idx, title, text }) => (
          <Disclosure key={idx} summary={`来源 ${idx} · ${title} · ${grouped(text.length)} 字符`}>
            <pre className={styles.source}>{text}</pre>
          </Disclosure>
        ))}
      </div>
    </section>
  );
}

import { useStore } from 'zustand';
import { head } from '../../common/text';
import { useWriteWorkspace } from '../book/book-state';
import { ReferenceShelf } from '../knowledge/ReferenceShelf';
import { KIND_LABEL } from '../knowledge/workspace-books';
import { grouped } from '../state/amounts';
import { Button } from '../widgets/Button';
import { Card } from '../widgets/Card';
import { EmptyState } from '../widgets/EmptyState';
import { IconBook } from '../widgets/icons';
import { StepBar } from '../widgets/StepBar';
import styles from './Study.module.css';
import { useStepInView, WaitBanner } from './StudyParts';
import distill from './StyleDistill.module.css';
import { ProtocolPane, ShardPane, StylePromptPane } from './StylePanes';
import { StyleSavePane } from './StyleSavePane';
import type { StudyState } from './study-session';
import { createStyleSession, STYLE_STAGES } from './style-session';
import { useStudySession } from './use-study';
import { useStyleBases } from './use-style-bases';

interface StyleDistillProps {
  active: boolean;
}

/** Takes a reference book's way of writing apart, for books of one's own. */
export default function StyleDistill({ active }: StyleDistillProps) {
  const { workspaceId } = useWriteWorkspace();
  if (!workspaceId) {
    return (
      <EmptyState
        icon={<IconBook size={22} />}
        title="先在「我的书」里选一本书（文风基因的落库和结果回读都在这本书的空间里）。"
      />
    );
  }
  return <StudyOfStyle key={workspaceId} workspaceId={workspaceId} active={active} />;
}

function StudyOfStyle({ workspaceId, active }: StyleDistillProps & { workspaceId: string }) {
  const { session, study, state, confirmBar } = useStudySession(workspaceId, createStyleSession);
  const style = useStore(session.store);
  const bases = useStyleBases(active, workspaceId, state.savedAs);
  const { stage } = style;
  const at = STYLE_STAGES.findIndex(({ key }) => key === stage);
  const isClosed = !state.book || state.progress !== '';
  const steps = STYLE_STAGES.map(({ label }, index) => ({ label, disabled: index > at && isClosed }));
  const ref = useStepInView(stage, active);
  const pane = { session, state, style, bases };

  return (
    <div ref={ref} className={styles.study}>
      <StepBar
        label="文风蒸馏的步骤"
        steps={steps}
        current={at}
        onPick={(index) => session.go(STYLE_STAGES[index]!.key)}
      />
      <WaitBanner
        study={study}
        state={state}
        what={`《${state.entry?.title ?? '未命名'}》的蒸馏结果`}
        readLabel="读取"
      />
      {stage === 'book' && (
        <div className={distill.books}>
          <ReferenceShelf
            workspaceId={workspaceId}
            active={active}
            selectedId={state.entry?.id}
            onPick={(entry) => void session.chooseBook(entry)}
          />
          <div className={styles.pane}>
            {confirmBar}
            <CurrentBook state={state} onNext={() => session.go('protocol')} />
          </div>
        </div>
      )}
      {stage === 'protocol' && <ProtocolPane {...pane} />}
      {stage === 'shard' && <ShardPane {...pane} />}
      {stage === 'prompt' && <StylePromptPane {...pane} />}
      {stage === 'save' && <StyleSavePane {...pane} />}
    </div>
  );
}

const EXCERPT = 300;

function CurrentBook({ state, onNext }: { state: StudyState<unknown>; onNext: () => void }) {
  const { entry, book, progress } = state;
  if (progress) {
    return (
      <EmptyState kind="loading" title="正在读取参考书">
        {progress}
      </EmptyState>
    );
  }
  if (!entry || !book) {
    return (
      <EmptyState icon={<IconBook size={22} />} title="选择一本参考书">
        选定后可查看来源和正文节选，再决定是否继续。
      </EmptyState>
    );
  }
  const { sections, totalChars, singleFile } = book;
  const [first] = sections;
  return (
    <Card title="当前参考书">
      <div className={styles.pane}>
        <div>
          <b>{entry.title}</b>
          <p className={styles.dim}>
            {KIND_LABEL[entry.kind]} · 共 {sections.length} {singleFile ? '段' : '章'} · 约{' '}
            {grouped(totalChars)} 字
          </p>
        </div>
        {first && (
          <div>
            <p className={styles.dim}>正文节选 · {first.title}</p>
            <p className={distill.excerpt}>
              {head(first.text, EXCERPT).trim()}
              {first.text.length > EXCERPT && '…'}
            </p>
          </div>
        )}
        <Button variant="primary" onClick={onNext}>
          下一步：选协议
        </Button>
      </div>
    </Card>
  );
}

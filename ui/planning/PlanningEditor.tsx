import type { Ref } from 'react';
import { StageModelPicker } from '../assistant/StageModelPicker';
import { KeptAside } from '../book/KeptAside';
import { ONLY_ANSWERED, useIsOnlyAnswered } from '../book/WaitingForResult';
import { Button } from '../widgets/Button';
import { IconSparkles } from '../widgets/icons';
import { TextArea } from '../widgets/TextArea';
import styles from './BookPlanning.module.css';
import { OPENING } from './plan-states';
import { fileLabel } from './planning-rules';
import type { PlanningSession } from './planning-session';
import {
  canAdopt,
  isDirty,
  isHistory,
  isReadOnly,
  needsSource,
  type PlanningState,
  selectedPath,
  selectedStep,
} from './planning-state';

interface PlanningEditorProps {
  ref: Ref<HTMLElement>;
  workspaceId: string;
  state: PlanningState;
  session: PlanningSession;
  /** Leads to where assistants are added. */
  onAddAssistant: () => void;
}

/** The text that is selected, and what the assistant makes of it. */
export function PlanningEditor({ ref, workspaceId, state, session, onAddAssistant }: PlanningEditorProps) {
  const { sources, draft, aside, suggestion, report } = state;
  const step = selectedStep(state);
  const path = selectedPath(state) ?? '';
  const readOnly = isReadOnly(state);
  const about = isHistory(state)
    ? '历史记录只读。'
    : step?.key === OPENING
      ? '这是规划时保存的开篇记录，正文请在逐章写作中修改。'
      : step
        ? `保存会同步规划记录、设定集和 ${path}。`
        : `文件：${path}`;
  return (
    <section ref={ref} className={styles.editor} aria-label="规划编辑">
      <header>
        <h3>{step?.title ?? fileLabel(path).split('/').at(-1)}</h3>
        <p className={styles.dim}>{about}</p>
      </header>
      {needsSource(state) && (
        <div className={styles.differ}>
          <p>这项内容的来源不一致，请先选择一份作为编辑和助手完善的依据。</p>
          <span>
            {sources.map((source) => (
              <Button key={source.label} size="sm" onClick={() => session.loadSource(source)}>
                载入{source.label}
              </Button>
            ))}
          </span>
        </div>
      )}
      <TextArea
        aria-label="规划内容"
        rows={10}
        readOnly={readOnly}
        value={draft}
        onChange={session.setDraft}
      />
      <KeptAside kept={{ aside, takeAside: session.takeAside, dropAside: session.dropAside }} />
      {step && !readOnly && (
        <AssistPanel
          workspaceId={workspaceId}
          state={state}
          session={session}
          onAddAssistant={onAddAssistant}
          title={step.title}
        />
      )}
      {(suggestion || report) && <Suggestion state={state} session={session} />}
    </section>
  );
}

type AssistPanelProps = Omit<PlanningEditorProps, 'ref'> & { title: string };

function AssistPanel({ workspaceId, state, session, title, onAddAssistant }: AssistPanelProps) {
  const { assist, hint, sending, saving, waiting } = state;
  const isOnlyAnswered = useIsOnlyAnswered(workspaceId, waiting);
  if (!assist) {
    return (
      <div>
        <Button icon={<IconSparkles size={15} />} onClick={session.openAssist}>
          让助手完善这项规划
        </Button>
      </div>
    );
  }
  const dirty = isDirty(state);
  return (
    <section className={styles.assist} aria-label="让助手完善">
      <h3>让助手完善「{title}」</h3>
      <StageModelPicker
        workspaceId={workspaceId}
        stage="plan"
        label="选择助手"
        note="使用本书的规划助手分工，可在这里更换。"
        onAdd={onAddAssistant}
      />
      <TextArea
        label="具体要求"
        placeholder="例如：完善修炼体系，保持现有人物设定不变"
        maxLength={600}
        rows={2}
        value={hint}
        onChange={session.setHint}
      />
      <p className={styles.dim}>
        助手会对照相关规划、设定和正文，先生成建议稿和核对说明。
        {dirty ? '请先保存当前修改，再交给助手。' : '采纳前不会同步正式规划。'}
      </p>
      <div className={styles.buttons}>
        <Button
          variant="primary"
          busy={sending}
          disabled={saving || dirty || needsSource(state)}
          onClick={() => void session.send()}
        >
          {sending ? '准备中…' : '交给助手'}
        </Button>
        <Button onClick={() => void session.refreshSuggestion()}>读取建议稿</Button>
        {waiting && (
          <span role="status" className={styles.dim}>
            {isOnlyAnswered ? `助手回复了，但还没有写出建议稿。${ONLY_ANSWERED}。` : '等待助手写回…'}
          </span>
        )}
      </div>
    </section>
  );
}

function Suggestion({ state, session }: Pick<PlanningEditorProps, 'state' | 'session'>) {
  const { draft, suggestion, report, saving, waiting } = state;
  return (
    <section className={styles.suggestion} aria-label="助手建议">
      <div className={styles.versions}>
        <TextArea label="当前内容" rows={8} readOnly value={draft} onChange={() => {}} />
        <TextArea label="助手建议稿" rows={8} value={suggestion} onChange={session.setSuggestion} />
      </div>
      <h3>核对说明</h3>
      <p className={styles.report}>
        {report || '核对说明尚未写回，请查看助手窗口或稍后重新读取；未读到的正文不能视为已核对。'}
      </p>
      <div className={styles.buttons}>
        <Button variant="primary" disabled={!canAdopt(state)} onClick={() => void session.adopt()}>
          采纳建议并保存
        </Button>
        <Button disabled={saving || waiting !== null} onClick={() => void session.discardSuggestion()}>
          放弃建议
        </Button>
      </div>
    </section>
  );
}

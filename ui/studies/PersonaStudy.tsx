import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { SkillItem } from '../../common/records/library';
import { useWriteWorkspace } from '../book/book-state';
import { ReferenceShelf } from '../knowledge/ReferenceShelf';
import { BACKGROUND, invoke } from '../state/request';
import { Badge } from '../widgets/Badge';
import { EmptyState } from '../widgets/EmptyState';
import { IconBook, IconSparkles } from '../widgets/icons';
import { Spinner } from '../widgets/Spinner';
import { StepBar } from '../widgets/StepBar';
import { EvidencePane, PersonaPromptPane, RolePane } from './PersonaPanes';
import { PersonaSavePane } from './PersonaSavePane';
import { findBuiltinPersona } from './persona';
import { createPersonaSession, PERSONA_STAGES } from './persona-session';
import styles from './Study.module.css';
import { useStepInView, WaitBanner } from './StudyParts';
import { useReferenceBases } from './use-reference-bases';
import { useStudySession } from './use-study';

interface PersonaStudyProps {
  active: boolean;
}

/** Finds out why a character of a reference book holds together, for characters of one's own. */
export default function PersonaStudy({ active }: PersonaStudyProps) {
  const { workspaceId } = useWriteWorkspace();
  if (!workspaceId) {
    return (
      <EmptyState
        icon={<IconBook size={22} />}
        title="先在「我的书」里选一本书（结果回读和落库都在这本书的空间里）。"
      />
    );
  }
  return <StudyOfCharacter key={workspaceId} workspaceId={workspaceId} active={active} />;
}

function useBuiltinPersona(): SkillItem | undefined {
  const [skill, setSkill] = useState<SkillItem>();
  useEffect(() => {
    invoke('skills:list', undefined, BACKGROUND).then(
      ({ items }) => setSkill(findBuiltinPersona(items)),
      () => {},
    );
  }, []);
  return skill;
}

const BASES = {
  preferred: /素材|文风|声线|角色/,
  question: {
    title: '新建参考库',
    label: '参考库名称',
    defaultValue: '素材工坊 · 人物声线',
    okText: '创建',
  },
  created: '参考库已创建',
};

function StudyOfCharacter({ workspaceId, active }: PersonaStudyProps & { workspaceId: string }) {
  const { session, study, state, confirmBar } = useStudySession(workspaceId, createPersonaSession);
  const persona = useStore(session.store);
  const bases = useReferenceBases(active, BASES);
  const skill = useBuiltinPersona();
  const { stage, pack } = persona;
  const at = PERSONA_STAGES.findIndex(({ key }) => key === stage);
  const steps = PERSONA_STAGES.map(({ label }, index) => ({
    label,
    disabled: (index >= 1 && !state.book) || (index >= 3 && !pack),
  }));
  const ref = useStepInView(stage, active);
  const pane = { session, state, persona, bases };

  return (
    <div ref={ref} className={styles.study}>
      <div className={styles.top}>
        <StepBar
          label="角色研究的步骤"
          steps={steps}
          current={at}
          onPick={(index) => session.go(PERSONA_STAGES[index]!.key)}
        />
        {skill && (
          <Badge
            icon={<IconSparkles size={12} />}
            title={`「${skill.name}」是平台内置的 Skill：批注任务和本机助手的 Skill 选择器里都能直接点名，不需要安装`}
          >
            衡镜 Skill 已内置
          </Badge>
        )}
      </div>
      <WaitBanner
        study={study}
        state={state}
        what={`「${session.roleOf() || '角色'}」的角色研究结果`}
        readLabel="读取"
      />
      {stage === 'book' && (
        <>
          <ReferenceShelf
            workspaceId={workspaceId}
            active={active}
            selectedId={state.entry?.id}
            onPick={(entry) => void session.chooseBook(entry)}
          />
          {confirmBar}
          {state.progress && (
            <p className={styles.row} role="status">
              <Spinner /> {state.progress}
            </p>
          )}
        </>
      )}
      {stage === 'role' && <RolePane {...pane} />}
      {stage === 'evidence' && <EvidencePane {...pane} />}
      {stage === 'prompt' && <PersonaPromptPane {...pane} />}
      {stage === 'save' && <PersonaSavePane {...pane} />}
    </div>
  );
}

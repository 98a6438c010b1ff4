import { useEffect, useState } from 'react';
import { loadProseState, type ProseSkillState } from '../library/prose-skill';
import { invoke } from '../state/request';
import { proseNoteText } from './prose-note';

interface ProseSkillNoteProps {
  workspaceId: string;
  bookName: string;
}

/** One line on the writing skill that comes along by itself. */
export function ProseSkillNote({ workspaceId, bookName }: ProseSkillNoteProps) {
  const [state, setState] = useState<ProseSkillState>({ kind: 'unavailable' });
  useEffect(() => {
    let isCurrent = true;
    void loadProseState(invoke, workspaceId, 'write').then((answer) => isCurrent && setState(answer));
    return () => {
      isCurrent = false;
    };
  }, [workspaceId]);
  const text = proseNoteText(state, bookName);
  return text && <p style={{ color: 'var(--text-3)', fontSize: 'var(--text-sm)' }}>{text}</p>;
}

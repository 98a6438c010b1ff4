import { originOf, type ProseSkillState, versionedName } from '../library/prose-skill';

/** What the author is told of the writing skill of a book; nothing when the service cannot say. */
export function proseNoteText(state: ProseSkillState, bookName: string): string | null {
  const book = bookName.trim() ? `《${bookName}》` : '这本书';
  if (state.kind === 'unavailable') return null;
  if (state.kind === 'on') {
    const skill = state.block;
    return `${book}写正文和修订时自动带上「${versionedName(skill)}」（${originOf(skill)}），本机自检也按它多查一组；在「编辑书」里可以关。`;
  }
  switch (state.reason) {
    case 'OFF':
      return `${book}没带正文文笔 Skill；在「编辑书」里可以打开。`;
    case 'MISSING':
      return `${book}设置的正文文笔 Skill「${state.skillKey}」找不到，这次照常写、不带它。`;
    case 'DISABLED':
      return `${book}设置的正文文笔 Skill「${state.skillKey}」已被停用，这次照常写、不带它。`;
    default:
      return null;
  }
}

import type { ProseSkillState } from '../library/prose-skill';

/** What the author is told of the writing skill of a book; nothing when the service cannot say. */
export function proseNoteText(state: ProseSkillState, bookName: string): string | null {
  const book = bookName.trim() ? `《${bookName}》` : '这本书';
  if (state.kind === 'unavailable') return null;
  if (state.kind === 'on') {
    const { name, version, source } = state.block;
    const whose = source === 'user' ? '你自己的写作 Skill' : '套餐内置的写作 Skill';
    const skill = version ? `${name} ${version}` : name;
    return `${book}写正文和修订时自动带上「${skill}」（${whose}），本机自检也按它多查一组；在「编辑书」里可以关。`;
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

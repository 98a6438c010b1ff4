import { buildAnchorCardPrompt } from '../book/anchor-card-prompt';
import { loadBookProfile } from '../book/book-profile';
import { ANCHOR_PATH } from '../book/layout';
import { readWritingFile } from '../book/writing-file';
import { genreBlock, genreRulesFor } from '../library/genres';
import { boundSkillBlock, resolveBoundSkills } from '../library/skill-binding';
import type { Invoke } from '../state/request';
import { localDay } from '../state/time';

interface AnchorCardInput {
  /** The book's title. */
  readonly title: string;
  readonly autoSkillsOff?: boolean;
  /** The local date, YYYY-MM-DD. */
  readonly today?: string;
}

/** Asks the assistant to write a book's anchor card, or to revise the one that is there. */
export async function anchorCardTask(
  invoke: Invoke,
  workspaceId: string,
  { title, autoSkillsOff, today = localDay() }: AnchorCardInput,
): Promise<{ readonly prompt: string; readonly skills: readonly string[] }> {
  const card = await readWritingFile(invoke, workspaceId, ANCHOR_PATH);
  const { skills } = await resolveBoundSkills(invoke, 'anchor', { off: autoSkillsOff });
  const parts = [
    buildAnchorCardPrompt({ title, exists: Boolean(card?.trim()), today }),
    genreBlock(genreRulesFor(loadBookProfile(workspaceId)), 'anchor'),
    boundSkillBlock(skills),
  ];
  return {
    prompt: parts
      .map((part) => part.trim())
      .filter(Boolean)
      .join('\n\n'),
    skills: skills.map(({ name }) => name),
  };
}

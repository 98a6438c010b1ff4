/** What the runners of several jobs share. */

import { messageOf } from '../../common/errors';
import { replaceFile } from '../chapter/chapter-files';
import { countWords } from '../chapter/text-units';
import { patchJob } from '../oneclick/job-run';
import type { JobOutcome } from '../oneclick/run-driver';
import { parseShortCard, type ShortCard } from './documents';
import { shortPaths } from './folder';
import type { ShortEngineContext } from './run-context';
import { autoRepair, type ShortJob, type ShortRun, shortSectionWords } from './run-model';
import { type SectionText, stripLeadingHeading } from './section-text';

export type JobRunner = (
  context: ShortEngineContext,
  workspaceId: string,
  job: ShortJob,
) => Promise<JobOutcome>;

/** Pauses the run with a message for the author, and ends the job. */
export function pauseJob(
  { pauseWith }: ShortEngineContext,
  workspaceId: string,
  message: string,
  resetJobId?: string,
): 'stop' {
  return pauseWith(workspaceId, 'error', message, resetJobId);
}

export const lengthsOf = ({ targetWords, sectionCount }: ShortRun) => ({
  targetWords,
  sectionCount,
  sectionWords: shortSectionWords(targetWords, sectionCount),
});

/** Has the assistant mend its result once; after that the author is to say how it goes on. */
export function retryOrPause(
  context: ShortEngineContext,
  workspaceId: string,
  job: ShortJob,
  error: string,
  message: string,
): JobOutcome {
  const run = context.get(workspaceId);
  // Paused while the result was read: it is looked at again when the run goes on.
  if (run?.state !== 'running') return 'stop';
  const repair = autoRepair(run, job.id, context.now(), error);
  if (repair) {
    context.commit(repair);
    return 'next';
  }
  context.update(workspaceId, (current) => patchJob(current, job.id, { retryNote: error }, context.now()));
  const { kept } = run.jobs.find(({ id }) => id === job.id) ?? {};
  const told = kept ? `${message}原来的存为 ${kept}。` : message;
  return pauseJob(context, workspaceId, told, job.id);
}

export async function readCard(
  context: ShortEngineContext,
  workspaceId: string,
  { folder, sectionCount }: ShortRun,
): Promise<ShortCard | null> {
  const text = await context.read(workspaceId, shortPaths(folder).cardJson);
  const card = text ? parseShortCard(text, sectionCount) : null;
  return card?.ok ? card.value : null;
}

export interface SectionFile extends SectionText {
  /** As the file has it, heading and all. */
  readonly raw: string;
}

export function readSections(
  context: ShortEngineContext,
  workspaceId: string,
  { folder }: ShortRun,
  card: ShortCard,
): Promise<SectionFile[]> {
  const paths = shortPaths(folder);
  return Promise.all(
    card.sections.map(async ({ n, title }) => {
      const raw = (await context.read(workspaceId, paths.section(n))) ?? '';
      return { n, title, raw, text: stripLeadingHeading(raw) };
    }),
  );
}

export const numbersOf = (sections: readonly { readonly n: number }[]): string =>
  sections.map(({ n }) => n).join('、');

export const blankOnes = <Section extends SectionText>(sections: readonly Section[]): Section[] =>
  sections.filter(({ text }) => countWords(text) === 0);

/** The same document for the author to read; the JSON file is what counts. */
export const writeCompanion = (
  { deps }: ShortEngineContext,
  workspaceId: string,
  path: string,
  text: string,
): Promise<void> => replaceFile(deps.invoke, workspaceId, path, text).catch(() => undefined);

/** Writes a text that the story cannot do without; answers with the pause when it fails. */
export async function writeOrPause(
  { deps, pauseWith }: ShortEngineContext,
  workspaceId: string,
  path: string,
  text: string,
  failure: string,
): Promise<'stop' | null> {
  try {
    await replaceFile(deps.invoke, workspaceId, path, text);
    return null;
  } catch (error) {
    return pauseWith(workspaceId, 'error', `${failure}${messageOf(error)}`);
  }
}

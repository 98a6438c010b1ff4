/** The core as the phone's jobs meet it: it sends them to the window, and hears how they end. */

import type { JobContext, WritingJob, WritingJobMessage } from '../../common/records/writing-job';
import { MemoryStorage } from '../oneclick/testing';
import { memoryBook } from '../settle/testing';
import type { Invoke, On } from '../state/request';
import { startPhoneJobs } from './jobs';
import type { PhoneDeps } from './phone-deps';

export const WS = 'book';
export const ID = '0123abcd-0123-4567-89ab-0123456789ab';

export const human = (body: string, createdAt = '1') => ({ authorKind: 'human', body, createdAt });
export const agent = (body: string, createdAt = '1') => ({ authorKind: 'agent', body, createdAt });

type Answers = Readonly<Record<string, (arg: never) => unknown>>;

/**
 * Starts the phone's jobs on a book in memory and returns the means to send them messages and to
 * see what they sent. Each call replaces the global storage, so nothing stored by an earlier link
 * is seen.
 */
export function phoneLink(
  files: Readonly<Record<string, string>>,
  answers: Answers = {},
  deps: Partial<PhoneDeps> = {},
) {
  // Not every test runs in a window.
  globalThis.localStorage = new MemoryStorage();
  const book = memoryBook(files);
  const told: Record<string, unknown>[] = [];
  const notices: string[] = [];
  const invoke = (async (channel: string, arg: never) => {
    // Tested before the prepared answers, so an answer given for one of these channels is not
    // used. The message is recorded under its short channel name and always acknowledged.
    if (channel.startsWith('writing-job:')) {
      told.push({ ...(arg as object), channel: channel.slice('writing-job:'.length) });
      return { ok: true };
    }
    // A prepared answer goes before the book in memory, which handles the channels that have none.
    const answer = answers[channel];
    return answer ? answer(arg) : (book.invoke as (name: string, arg: never) => unknown)(channel, arg);
  }) as Invoke;
  // Only one listener is held, whatever channel it was registered for. A second registration
  // replaces the first, and undoing either leaves none.
  let listener: (message: WritingJobMessage) => void = () => {};
  const on = ((_: string, callback: typeof listener) => {
    listener = callback;
    return () => {
      listener = () => {};
    };
  }) as unknown as On;
  const nothing = () => {};
  const jobs = startPhoneJobs({
    invoke,
    on,
    engine: () => null,
    loadProfile: () => ({}),
    bookTitle: () => '夜雨',
    notify: ({ title }) => void notices.push(title),
    openSettle: nothing,
    openChapter: nothing,
    openPlan: nothing,
    // Opens at once, without a window to bring forward. The given deps are spread after these
    // defaults and can replace any of them.
    show: (open) => open(),
    ...deps,
  });
  // The version stands before the job's own fields, so a test can pass another one.
  const contextOf = (job: object, replies: JobContext['replies'] = []): JobContext => ({
    taskId: 'task',
    shortId: 'T',
    workspaceId: WS,
    annotationId: ID,
    annotationShortId: 'P',
    job: { v: 1, ...job } as WritingJob,
    replies,
  });
  return {
    book,
    invoke,
    told,
    notices,
    jobs,
    /** What was sent on one of the job's channels. */
    of: (channel: string) => told.filter((each) => each.channel === channel),
    tell: (message: object) => listener(message as WritingJobMessage),
    // The extra fields come last and can overwrite the type or any part of the context.
    run: (job: object, replies?: JobContext['replies'], more: object = {}) =>
      listener({ type: 'run', ...contextOf(job, replies), ...more }),
    compose: (job: object) => listener({ type: 'compose', requestId: 'r', ...contextOf(job) }),
  };
}

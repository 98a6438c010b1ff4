import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import type { AnnotationReplyEntry } from '../common/records/annotation';
import { type Book, hostBook, takePhone } from './book';
import type { World } from './world';

export const LATE = { timeout: 240_000, interval: 500 };

interface Answer {
  readonly body: string;
  readonly status: string;
}

/** The writer's phone with a book open: it speaks to the desktop in annotations alone. */
export async function openOnPhone(world: World, book: Book, path: string) {
  const call = await takePhone(world);
  const annotation = async (id: string) => (await call('GET', `/api/v1/annotations/${id}`)).data;

  /** Answers the id of the annotation. */
  async function send(job: object): Promise<string> {
    const { id: fileId } = await book.node(path);
    const body = `请处理\n<!--nimbra-job ${JSON.stringify({ v: 1, ...job })}-->`;
    const { data } = await call('POST', '/api/v1/annotations', {
      fileId,
      startLine: 0,
      endLine: 0,
      body,
      assignToAgent: true,
      executor: 'desktop',
    });
    return data.annotation.id;
  }

  /** The desktop's answer to the author's last word, or why the task failed. */
  async function answered(id: string): Promise<Answer> {
    const isAnswered = async () => {
      const { replies, agentTaskStatus } = await annotation(id);
      const last = (replies as AnnotationReplyEntry[]).at(-1);
      const isOver = agentTaskStatus === 'dead' || agentTaskStatus === 'failed';
      return isOver || (last !== undefined && last.authorKind !== 'human');
    };
    await expect.poll(isAnswered, LATE).toBe(true);
    const { replies, status, agentError, agentTaskStatus } = await annotation(id);
    return { body: agentTaskStatus === 'succeeded' ? replies.at(-1)!.body : agentError, status };
  }

  const textOf = (file: string) => book.bytes(file).toString();
  return {
    call,
    annotation,
    send,
    answered,
    textOf,
    has: (file: string) => existsSync(join(book.folder, file)),
    jsonOf: (file: string) => JSON.parse(textOf(file)),
    ask: async (job: object) => answered(await send(job)),

    /** Replies to the desktop, and waits for its next answer. */
    async say(id: string, label: string, command?: object): Promise<Answer> {
      const body = `${label}${command ? JSON.stringify(command) : ''}`;
      await call('POST', `/api/v1/annotations/${id}/replies`, { body });
      return answered(id);
    },
  };
}

export type Phone = Awaited<ReturnType<typeof openOnPhone>>;

/** The phone in a book that has only notes, with a text beside them that can be taken for a reference. */
export async function planOnPhone(world: World): Promise<{ readonly book: Book; readonly phone: Phone }> {
  const scene = '「船开了。」林风说。他把残卷收进怀里，雨水顺着竹篙往下流。老船夫看了他一眼，没有作声。';
  const chapters = Array.from({ length: 5 }, (_, at) => `第${at + 1}章 渡口\n\n${`${scene}\n`.repeat(30)}`);
  const notes = '想法.md';
  const book = await hostBook(world, {
    [notes]: '雨夜、渡口、残卷。\n',
    '参考/江上.txt': chapters.join('\n'),
  });
  return { book, phone: await openOnPhone(world, book, notes) };
}

/** What the desktop tells the phone of a run, at the end of a reply. */
export const markerIn = (body: string) => JSON.parse(/<!--nimbra-run (.*)-->$/.exec(body)![1]!);

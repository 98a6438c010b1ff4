import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import type { AnnotationReplyEntry } from '../common/records/annotation';
import { type Book, takePhone } from './book';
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
      ...{ fileId, startLine: 0, endLine: 0, body, assignToAgent: true, executor: 'desktop' },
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
    ...{ call, annotation, send, answered, textOf },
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

/** What a page says of a book doesn't wait for a service that is silent. */

import { CodedError } from '../../common/errors';

const PATIENCE_MS = 2_000;
/** Whoever is told of a late answer asks for it at once. */
const KEPT_MS = 5_000;

/** Questions that took too long, until somebody has their answers. */
const late = new Map<string, Promise<unknown>>();

/**
 * The answer when it comes soon, else a failure. When it comes after all, `onLate` is called, and the next to ask the same
 * gets it.
 */
export async function inTime<Answer>(
  name: string,
  ask: () => Promise<Answer>,
  onLate: () => void,
): Promise<Answer> {
  const known = late.get(name) as Promise<Answer> | undefined;
  const answer = known ?? ask();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const silence = new Promise<never>((_, fail) => {
    const failure = new CodedError('TIMEOUT', '服务器响应超时，请稍后重试');
    timer = setTimeout(() => {
      if (!known) keep(name, answer, onLate);
      fail(failure);
    }, PATIENCE_MS);
  });
  try {
    const came = await Promise.race([answer, silence]);
    late.delete(name);
    return came;
  } finally {
    clearTimeout(timer);
  }
}

function keep(name: string, answer: Promise<unknown>, onLate: () => void): void {
  late.set(name, answer);
  const forget = () => {
    if (late.get(name) === answer) late.delete(name);
  };
  answer.then(() => {
    setTimeout(forget, KEPT_MS);
    onLate();
  }, forget);
}

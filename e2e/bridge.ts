import type { Page } from 'playwright-core';
import type { Requests, ResultFor } from '../common/channels';
import { CodedError, type ErrorRecord } from '../common/errors';

declare const nimbra: { invoke(channel: string, arg?: unknown): Promise<unknown> };

/** Asks the core as a page does, over the bridge. */
export async function ask<
  C extends keyof Requests,
  const Arg extends Requests[C]['arg'] = Extract<Requests[C]['arg'], undefined>,
>(
  page: Page,
  channel: C,
  ...[arg]: undefined extends Requests[C]['arg'] ? [arg?: Arg] : [arg: Arg]
): Promise<ResultFor<C, Arg>> {
  return (await send(page, channel, arg)) as ResultFor<C, Arg>;
}

/** The code with which the core refuses a request, whatever a page puts into it. */
export async function refusal(page: Page, channel: keyof Requests, arg?: unknown): Promise<string> {
  return send(page, channel, arg).then(
    (answer) => `answered: ${JSON.stringify(answer)}`,
    ({ code, message }) => `${code} ${message}`,
  );
}

async function send(page: Page, channel: string, arg: unknown): Promise<unknown> {
  const { answer, failure } = await page.evaluate(
    ([name, value]) =>
      nimbra.invoke(name as string, value).then(
        (answer) => ({ answer, failure: null }),
        (failure) => ({ answer: null, failure }),
      ),
    [channel, arg],
  );
  if (!failure) return answer;
  const { code, message, status, detail } = failure as ErrorRecord;
  throw new CodedError(code, message, status, detail);
}

import { CodedError } from '../../common/errors';

/** Ends a request with a status and a code that the client acts on. */
export function fail(status: number, code: string, message: string, detail?: unknown): never {
  throw new CodedError(code, message, status, detail);
}

export const notFound = (what: string): never => fail(404, 'NOT_FOUND', `${what}不存在或已被删除`);

export const invalid = (message: string): never => fail(400, 'INVALID_ARGUMENT', message);

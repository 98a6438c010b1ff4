/** What crosses the bridge of a failure: never a stack. */
export interface ErrorRecord {
  readonly code: string;
  readonly message: string;
  readonly status?: number;
  readonly detail?: unknown;
}

/** An error with an upper-case machine code and a message for the user. */
export class CodedError extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly status?: number,
    readonly detail?: unknown,
  ) {
    super(message);
    this.name = 'CodedError';
  }
}

/** A failure of an operation on a hosted folder; its code travels to the device that asked for it. */
export class HostError extends CodedError {
  constructor(code: string, message: string, detail?: unknown) {
    super(code, message, undefined, detail);
    this.name = 'HostError';
  }
}

/** The code that a thrown value carries (ours or the system's), or null. */
export function codeOf(error: unknown): string | null {
  const code = (error as { code?: unknown } | null | undefined)?.code;
  return typeof code === 'string' ? code : null;
}

/** Whether the service itself said nothing: no network, no answer in time, or an error page in front of it. */
export function isOutOfReach(error: unknown): boolean {
  const { status = 0 } = (error ?? {}) as { readonly status?: number };
  return ['NETWORK', 'TIMEOUT'].includes(codeOf(error) ?? '') || status >= 500;
}

/** What every screen says of a disk without space, where the system would speak English. */
export const DISK_FULL = '磁盘已满';

export function messageOf(error: unknown): string {
  if (codeOf(error) === 'ENOSPC') return DISK_FULL;
  const message = (error as { message?: unknown } | null | undefined)?.message;
  return typeof message === 'string' ? message : String(error);
}

/** What a failure says of itself, or the words for one that says nothing. */
export function reasonOf(error: unknown, otherwise = '读取失败'): string {
  const message = (error as { message?: unknown } | null | undefined)?.message;
  return typeof message === 'string' && message ? message : otherwise;
}

/** The record that stands for a thrown value on the other side of a process border. */
export function toErrorRecord(error: unknown): ErrorRecord {
  const { status, detail } = (error ?? {}) as { status?: unknown; detail?: unknown };
  return {
    code: codeOf(error) ?? 'INTERNAL',
    message: messageOf(error),
    ...(typeof status === 'number' ? { status } : {}),
    ...(detail === undefined ? {} : { detail }),
  };
}

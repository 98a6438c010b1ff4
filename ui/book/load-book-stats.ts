import { CodedError } from '../../common/errors';
import type { BookProfile } from './book-profile';
import type { BookStats, BookStatsDeps } from './book-stats';

/** Reads a book's writing state. Still to be built: every load fails, and screens show no figures. */
export async function loadBookStats(
  _workspaceId: string,
  _profile: BookProfile,
  _deps: BookStatsDeps,
): Promise<BookStats> {
  throw new CodedError('NOT_IMPLEMENTED', '书的进度统计还在建设中');
}

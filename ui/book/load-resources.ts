import { CodedError } from '../../common/errors';
import type { BookProfile } from './book-profile';
import type { BookStatsDeps } from './book-stats';
import type { BookResources } from './resources';

/** Reads what the book page shows. Still to be built: every load fails. */
export async function loadBookResources(
  _workspaceId: string,
  _profile: BookProfile,
  _deps: BookStatsDeps,
): Promise<BookResources> {
  throw new CodedError('NOT_IMPLEMENTED', '作品资料还在建设中');
}

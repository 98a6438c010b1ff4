import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { sessionFile } from '../../../common/agent/session-file';

/** Deletes the runtime's record of a conversation that nobody will go on with; a long book would leave thousands. */
export async function forgetSession(dataDir: string, sessionId: string | null): Promise<void> {
  if (sessionId) await rm(join(dataDir, sessionFile(sessionId)), { force: true }).catch(() => {});
}

import { shellArgument } from '../../../common/quoting';

const TAG = 'NimbraAgent';

/** What the system's timer calls the runner of a workspace; it also names files, so nothing else gets in. */
export const entryName = (workspaceId: string, separator: '-' | '.'): string =>
  `${TAG}${separator}${workspaceId.slice(0, 8).replace(/[^\w-]/g, '_')}`;

/** The line by which cron starts a shell script every minute. Cron would end the command at a bare percent sign. */
export const cronLine = (script: string, log: string): string =>
  `* * * * * /bin/bash ${shellArgument(script).replaceAll('%', '\\%')} >> ${log} 2>&1`;

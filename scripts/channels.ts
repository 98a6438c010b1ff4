import { tmpdir } from 'node:os';
import { Ipc } from '../common/channels';
import type { AppContext } from '../core/app/context';
import { allHandlers } from '../core/app/handlers';

/** Lists the request channels that have no handler yet. */
export default function main(): void {
  const handlers = allHandlers({ userDataDir: tmpdir() } as AppContext, () => null);
  const channels = Object.values(Ipc);
  const left = channels.filter((channel) => channel !== 'writing-job:ready' && !(channel in handlers));
  for (const channel of left) console.log(channel);
  console.log(`${channels.length - left.length} of ${channels.length} answered`);
}

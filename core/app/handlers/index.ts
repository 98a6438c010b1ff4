import type { BrowserWindow, IpcMainInvokeEvent } from 'electron';
import { type Channel, type Handlers, handle, type RawArg } from '../channels';
import type { AppContext } from '../context';
import { askedByOurPage } from '../windows';
import { accountHandlers } from './account';
import { agentHandlers } from './agent';
import { annotationHandlers } from './annotations';
import { appHandlers } from './app';
import { cloudWriterHandlers } from './cloud-writer';
import { coverHandlers } from './covers';
import { fileHandlers } from './files';
import { hookHandlers } from './hooks';
import { hostingHandlers } from './hosting';
import { knowledgeHandlers } from './knowledge';
import { libraryHandlers } from './library';
import { localAgentHandlers } from './local-agent';
import { ocrHandlers } from './ocr';
import { shelfHandlers } from './shelf';
import { shellHandlers } from './shell';
import { syncHandlers } from './sync';
import { workspaceHandlers } from './workspaces';
import { writingJobHandlers } from './writing-jobs';

/** Every channel's handler but that of `writing-job:ready`, which needs the asking window. */
export function allHandlers(
  ctx: AppContext,
  getMainWindow: () => BrowserWindow | null,
): Handlers<Exclude<Channel, 'writing-job:ready'>> {
  return {
    ...accountHandlers(ctx),
    ...workspaceHandlers(ctx, getMainWindow),
    ...shellHandlers(ctx, getMainWindow),
    ...appHandlers(ctx, getMainWindow),
    ...writingJobHandlers(ctx),
    ...fileHandlers(ctx, getMainWindow),
    ...annotationHandlers(ctx),
    ...syncHandlers(ctx),
    ...hostingHandlers(ctx),
    ...shelfHandlers(ctx, getMainWindow),
    ...libraryHandlers(ctx, getMainWindow),
    ...knowledgeHandlers(ctx),
    ...ocrHandlers(ctx),
    ...hookHandlers(ctx),
    ...agentHandlers(ctx),
    ...localAgentHandlers(ctx, getMainWindow),
    ...cloudWriterHandlers(ctx),
    ...coverHandlers(ctx, getMainWindow),
  };
}

export function registerIpc(ctx: AppContext, getMainWindow: () => BrowserWindow | null): void {
  for (const [channel, handler] of Object.entries(allHandlers(ctx, getMainWindow))) {
    handle(channel as Channel, handler, askedByOurPage);
  }
  const ready = (_arg: RawArg, { sender }: IpcMainInvokeEvent) => {
    ctx.writingJobs.register(sender);
    return { ok: true } as const;
  };
  handle('writing-job:ready', ready, askedByOurPage);
}

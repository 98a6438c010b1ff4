import type { WritingJobRequests } from '../../../common/channels/writing-job';
import type { ComposeReply } from '../../../common/records/writing-job';
import { writeCockpitSnapshot } from '../../jobs/writing-job-host';
import { type Handlers, modelRef, optional, type RawArg, str } from '../channels';
import type { AppContext } from '../context';

/** `writing-job:ready` is registered apart: it needs the asking window. */
type Channels = Exclude<keyof WritingJobRequests, 'writing-job:ready'>;

const MAX_SKILLS = 6;

function composeReply(arg: RawArg): ComposeReply {
  const prompt = str(arg.prompt);
  if (prompt.trim() === '') {
    return { error: str(arg.error) || '界面层没有给出提示词', fatal: arg.fatal === true };
  }
  const named = Array.isArray(arg.skills) ? arg.skills.map(str).filter((name) => name !== '') : [];
  const model = modelRef(arg.model);
  return {
    prompt,
    ...(named.length > 0 ? { skills: named.slice(0, MAX_SKILLS) } : {}),
    ...(model ? { model } : {}),
  };
}

export function writingJobHandlers(ctx: AppContext): Handlers<Channels> {
  return {
    'writing-job:reply': (arg) => {
      ctx.writingJobs.reply(str(arg.requestId), composeReply(arg));
      return { ok: true };
    },
    'writing-job:progress': (arg) => {
      ctx.writingJobs.progress(str(arg.taskId), str(arg.text));
      return { ok: true };
    },
    'writing-job:finish': (arg) => {
      ctx.writingJobs.finish(str(arg.taskId), {
        ok: arg.ok === true,
        replyBody: str(arg.replyBody),
        annotationStatus: arg.annotationStatus === 'resolved' ? 'resolved' : 'waiting_user',
        wroteFiles: arg.wroteFiles === true,
        error: optional(arg.error),
        retryable: arg.retryable === true,
      });
      return { ok: true };
    },
    'writing-job:cockpit': (arg) => {
      const workspaceId = str(arg.workspaceId);
      const engine = ctx.engineFor(workspaceId);
      const hosted = ctx.hostedWorkspace(workspaceId);
      const target = engine &&
        hosted && {
          resolveSafe: (path: string) => ctx.host.resolveSafe(hosted, path),
          writeLocal: (path: string, text: string) => engine.writeLocal(path, text, { encoding: 'utf-8' }),
        };
      return writeCockpitSnapshot(str(arg.text), target);
    },
  };
}

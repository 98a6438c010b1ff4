import type { CloudWriterRequests } from '../../../common/channels/cloud-writer';
import { type Handlers, num, str } from '../channels';
import type { AppContext } from '../context';

export function cloudWriterHandlers(ctx: AppContext): Handlers<keyof CloudWriterRequests> {
  return {
    'cloud-writer:create': (arg) =>
      ctx.api.createCloudWriterRun({
        workspaceId: str(arg.workspaceId),
        prompt: str(arg.prompt),
        stage: str(arg.stage),
        model: str(arg.model),
      }),
    'cloud-writer:get': (arg) => ctx.api.cloudWriterRun(str(arg.id)),
    'cloud-writer:events': (arg) => ctx.api.cloudWriterEvents(str(arg.id), num(arg.after)),
    'cloud-writer:cancel': (arg) => ctx.api.cancelCloudWriterRun(str(arg.id)),
    'cloud-writer:revert': (arg) => ctx.api.revertCloudWriterRun(str(arg.id)),
  };
}

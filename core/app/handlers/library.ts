import { type Handlers, str } from '../channels';
import type { AppContext } from '../context';

export function libraryHandlers(ctx: AppContext): Handlers<'writing:prose-skill'> {
  return {
    'writing:prose-skill': (arg) => ctx.api.proseSkill(str(arg.stage), str(arg.workspaceId) || undefined),
  };
}

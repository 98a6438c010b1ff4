import type {
  HookDraft,
  HookDto,
  HookPatch,
  HookPlanting,
  HookResolution,
  HookStatus,
} from '../records/hooks';
import type { ItemList, ServiceReply } from '../records/shared';
import type { ById, InWorkspace } from './table';

export interface HookRequests {
  'hooks:list': { arg: InWorkspace & { readonly status?: HookStatus }; result: ItemList<HookDto> };
  'hooks:create': { arg: HookDraft; result: HookDto };
  'hooks:update': { arg: ById & HookPatch; result: HookDto };
  'hooks:plant': { arg: ById & HookPlanting; result: HookDto };
  'hooks:resolve': { arg: ById & HookResolution; result: HookDto };
  'hooks:abandon': { arg: ById & { readonly reason?: string }; result: HookDto };
  'hooks:reopen': { arg: ById; result: HookDto };
  'hooks:delete': { arg: ById; result: ServiceReply };
}

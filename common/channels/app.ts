import type { KeychainBackend } from '../records/account';
import type { Announcement, AppVersions, FeedbackItem, LatestRelease } from '../records/app';
import type { GatewayCatalogue, GatewayKey, GatewayUsage, RevokedGatewayKey } from '../records/gateway';
import type { ClientSettings } from '../records/settings';
import type { ItemList, Ok, SavedFile } from '../records/shared';
import type { TrafficDay, TrafficToday } from '../records/usage';
import type { ById, NoArg } from './table';

export interface AppRequests {
  'settings:get': {
    arg: NoArg;
    result: { readonly settings: ClientSettings; readonly keychain: KeychainBackend };
  };
  'settings:set': { arg: { readonly patch: Partial<ClientSettings> }; result: ClientSettings };
  /** The core's own credentials are refused, here and in `keychain:set`. */
  'keychain:get': { arg: { readonly key: string }; result: string | null };
  'keychain:set': { arg: { readonly key: string; readonly value: string }; result: Ok };
  'app:check-update': { arg: NoArg; result: LatestRelease };
  'app:versions': { arg: NoArg; result: AppVersions };
  'app:announcements': { arg: NoArg; result: ItemList<Announcement> };
  'dialog:export-logs': { arg: NoArg; result: SavedFile };
  'feedback:submit': {
    arg: { readonly content: string; readonly contact?: string | null };
    result: ById;
  };
  'feedback:mine': { arg: { readonly page?: number } | undefined; result: ItemList<FeedbackItem> };
}

export interface GatewayRequests {
  'gateway:keys': { arg: NoArg; result: readonly GatewayKey[] };
  'gateway:key-revoke': { arg: ById; result: RevokedGatewayKey };
  'gateway:usage': { arg: { readonly days?: number } | undefined; result: GatewayUsage };
  'gateway:models': { arg: NoArg; result: GatewayCatalogue };
  'traffic:today': { arg: NoArg; result: TrafficToday };
  'traffic:daily': {
    arg: { readonly from?: string; readonly to?: string } | undefined;
    result: readonly TrafficDay[];
  };
}

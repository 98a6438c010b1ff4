import type {
  AccountProfile,
  DeviceList,
  KeychainBackend,
  RestoredSession,
  SignedIn,
} from '../records/account';
import type { Ok, ServiceReply } from '../records/shared';
import type { ById, NoArg } from './table';

export interface AccountRequests {
  'auth:login': { arg: { readonly account: string; readonly password: string }; result: SignedIn };
  'auth:register': {
    arg: { readonly email: string; readonly password: string; readonly nickname: string };
    result: SignedIn;
  };
  'auth:otp-send': { arg: { readonly target: string; readonly purpose?: string }; result: ServiceReply };
  'auth:otp-verify': {
    arg: { readonly target: string; readonly code: string; readonly purpose?: string };
    result: Ok & { readonly keychain: KeychainBackend };
  };
  'auth:logout': { arg: NoArg; result: Ok };
  'auth:restore': { arg: NoArg; result: RestoredSession };
  'auth:profile': { arg: NoArg; result: AccountProfile };
  'devices:list': { arg: NoArg; result: DeviceList };
  'devices:revoke': { arg: ById; result: ServiceReply };
}

import type { AccountRequests } from '../../../common/channels/account';
import { CodedError, codeOf } from '../../../common/errors';
import { type Handlers, str } from '../channels';
import type { AppContext } from '../context';
import { updateTray } from '../tray';

export function accountHandlers(ctx: AppContext): Handlers<keyof AccountRequests> {
  /** The tokens of a new sign-in are stored: learn who and where we are, and go online. */
  const signedIn = () => {
    ctx.resetIdentity();
    ctx.adoptDeviceFromAccessToken();
    ctx.ws.start().catch(() => undefined);
  };
  const purposeOf = (value: unknown) => (value ? str(value) : 'login');

  return {
    'auth:login': async (arg) => {
      const profile = await ctx.api.login(str(arg.account), str(arg.password), ctx.deviceInfo());
      signedIn();
      void ctx.startBoundEngines();
      return { profile, keychain: ctx.keychain.backend };
    },
    'auth:register': async (arg) => {
      const profile = await ctx.api.register(
        str(arg.email),
        str(arg.password),
        str(arg.nickname),
        ctx.deviceInfo(),
      );
      signedIn();
      return { profile, keychain: ctx.keychain.backend };
    },
    'auth:otp-send': (arg) => ctx.api.sendOtp(str(arg.target), purposeOf(arg.purpose)),
    'auth:otp-verify': async (arg) => {
      const tokens = await ctx.api.verifyOtp(str(arg.target), str(arg.code), purposeOf(arg.purpose));
      await ctx.api.adoptTokens(tokens);
      signedIn();
      void ctx.startBoundEngines();
      return { ok: true, keychain: ctx.keychain.backend };
    },
    'auth:logout': async () => {
      ctx.localAgent.stop();
      await ctx.stopAllEngines();
      await ctx.ws.stop();
      try {
        await ctx.api.logout();
      } finally {
        ctx.store.clearKnowledgeCache();
        ctx.forgetAccount();
        updateTray();
      }
      return { ok: true };
    },
    'auth:restore': async () => {
      if (!(await ctx.api.checkAuthState())) return { authenticated: false };
      signedIn();
      void ctx.startBoundEngines();
      const known = { authenticated: true, keychain: ctx.keychain.backend } as const;
      try {
        return { ...known, profile: await ctx.api.profile() };
      } catch (error) {
        // Without a network the books on this computer open all the same.
        if (codeOf(error) === 'NETWORK' || codeOf(error) === 'TIMEOUT') return known;
        throw error;
      }
    },
    'auth:profile': () => ctx.api.profile(),
    'devices:list': () => ctx.api.devices(),
    'devices:revoke': (arg) => {
      const id = str(arg.id).trim();
      if (id === '') throw new CodedError('INVALID_ARGUMENT', '缺少设备 id');
      return ctx.api.revokeDevice(id);
    },
  };
}

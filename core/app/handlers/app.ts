import { writeFile } from 'node:fs/promises';
import { app, type BrowserWindow } from 'electron';
import type { AppRequests, GatewayRequests } from '../../../common/channels/app';
import { CodedError } from '../../../common/errors';
import type { ClientSettings } from '../../../common/records/settings';
import { type Handlers, num, optional, str } from '../channels';
import type { AppContext } from '../context';
import { pickTarget } from '../file-dialogs';

type Channels = keyof AppRequests | keyof GatewayRequests;

const OWN_ENTRIES = /^(tokens$|device-approval-key$|agent-provider-key:|agent-gateway-key:|agent-token:)/;

/** The name of an entry that a window may use: the core's own credentials stay with the services that own them. */
function openEntry(value: unknown): string {
  const key = str(value);
  if (OWN_ENTRIES.test(key)) throw new CodedError('INVALID_ARGUMENT', '不能读写应用自己的凭据');
  return key;
}

export function appHandlers(ctx: AppContext, getMainWindow: () => BrowserWindow | null): Handlers<Channels> {
  const diagnostics = () => ({
    time: new Date().toISOString(),
    app: app.getVersion(),
    settings: ctx.settings,
    devices: ctx.deviceInfo(),
    statuses: ctx.engineIds().map((id) => ctx.statusOf(id)),
  });

  return {
    'settings:get': () => ({ settings: ctx.settings, keychain: ctx.keychain.backend }),
    'settings:set': (arg) => ctx.saveSettings((arg.patch ?? {}) as Partial<ClientSettings>),
    'keychain:get': (arg) => ctx.keychain.get(openEntry(arg.key)),
    'keychain:set': (arg) => {
      ctx.keychain.set(openEntry(arg.key), str(arg.value));
      return { ok: true };
    },
    'app:versions': () => ({
      app: app.getVersion(),
      shell: process.versions.electron ?? '',
      node: process.versions.node,
    }),
    'app:check-update': () => ctx.api.latestRelease(),
    'app:announcements': () => ctx.api.activeAnnouncements('desktop'),
    'dialog:export-logs': async () => {
      const window = getMainWindow();
      if (!window) return { canceled: true };
      const path = await pickTarget(window, { defaultPath: 'nimbra-logs.json' });
      if (!path) return { canceled: true };
      await writeFile(path, JSON.stringify(diagnostics(), null, 2));
      return { canceled: false, path };
    },
    'feedback:submit': async (arg) => {
      const { id } = await ctx.api.submitFeedback(str(arg.content), str(arg.contact).trim() || null);
      return { id };
    },
    'feedback:mine': (arg) => ctx.api.myFeedback(typeof arg.page === 'number' ? arg.page : 1),
    'gateway:keys': () => ctx.api.gatewayKeys(),
    'gateway:key-revoke': async (arg) => {
      const revoked = await ctx.api.revokeGatewayKey(str(arg.id));
      if (revoked.deviceId === ctx.deviceId) {
        await ctx.providers.forgetCloudKey();
        await ctx.providers.syncCloud().catch(() => undefined);
        await ctx.localAgent.reportCapability();
        ctx.broadcast('agent:providers-changed', {});
      }
      return revoked;
    },
    'gateway:usage': (arg) => ctx.api.gatewayUsage(num(arg.days, 7)),
    'gateway:models': () => ctx.api.gatewayModels(),
    'traffic:today': () => ctx.api.trafficToday(),
    'traffic:daily': (arg) => ctx.api.trafficDaily(optional(arg.from), optional(arg.to)),
  };
}

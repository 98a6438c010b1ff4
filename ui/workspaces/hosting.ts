/** Which computer hosts a space, and what its screens say of it. */

import type { WorkspaceListItem } from '../../common/records/workspace';

type Hosted = Partial<
  Pick<
    WorkspaceListItem,
    'storageMode' | 'hostIsMe' | 'online' | 'hostDeviceId' | 'hostDeviceName' | 'hostOnline' | 'localPath'
  >
>;

type HostingKind =
  | 'cloud'
  | 'here'
  /** Hosted here, but the engine does not run. */
  | 'here-stopped'
  /** Bound here, and no computer hosts it. */
  | 'waiting'
  | 'none'
  | 'elsewhere'
  | 'elsewhere-offline';

interface Hosting {
  readonly kind: HostingKind;
  readonly pill: string;
  readonly tip: string;
  readonly tone: 'info' | 'ok' | 'warn' | 'neutral';
  /** One line for lists. */
  readonly text: string;
  readonly banner: HostingBanner | null;
}

type HostingBanner =
  | { readonly kind: 'notice'; readonly text: string }
  /** The folder bound here could take the place of the host's. */
  | { readonly kind: 'takeover'; readonly text: string };

const ELSEWHERE_TIP = '该空间的文件保存在这台电脑上';

export function hostingOf(ws: Hosted): Hosting {
  if (ws.storageMode === 'cloud') {
    return {
      kind: 'cloud',
      pill: '云空间',
      tip: '云空间无需托管电脑',
      tone: 'info',
      text: '云空间 · 无需本机托管',
      banner: null,
    };
  }
  if (ws.hostIsMe) {
    return ws.online
      ? {
          kind: 'here',
          pill: '本机托管中',
          tip: '本机保存该空间的权威副本；手机 / 网页的读写都经本机完成',
          tone: 'ok',
          text: '本机托管',
          banner: null,
        }
      : {
          kind: 'here-stopped',
          pill: '本机托管 · 离线',
          tip: '本机是权威副本，但通道未连通',
          tone: 'warn',
          text: '本机托管',
          banner: null,
        };
  }
  if (!ws.hostDeviceId) {
    return ws.localPath
      ? {
          kind: 'waiting',
          pill: '本机待接管',
          tip: '本机已绑定文件夹，但尚未接管托管',
          tone: 'neutral',
          text: '本机已绑定 · 待托管',
          banner: null,
        }
      : {
          kind: 'none',
          pill: '未托管',
          tip: '还没有电脑绑定这个空间',
          tone: 'neutral',
          text: '未托管',
          banner: {
            kind: 'notice',
            text: '这个空间还没有电脑托管：服务端不保存文件内容，请在一台电脑上点右上角「绑定本地文件夹」，手机和其他设备才能看到并打开文件。',
          },
        };
  }
  return hostedElsewhere(ws);
}

function hostedElsewhere({ hostDeviceName, hostOnline, localPath }: Hosted): Hosting {
  const name = hostDeviceName || '另一台电脑';
  const takeover: HostingBanner | null = localPath
    ? {
        kind: 'takeover',
        text: `该空间由「${name}」托管${hostOnline ? '' : '（当前离线）'}，本机的文件夹不是权威副本，不会上报目录。`,
      }
    : null;
  if (hostOnline) {
    return {
      kind: 'elsewhere',
      pill: `托管：${name}`,
      tip: ELSEWHERE_TIP,
      tone: 'info',
      text: `托管于 ${name} · 在线`,
      banner: takeover,
    };
  }
  return {
    kind: 'elsewhere-offline',
    pill: `托管：${name}（离线）`,
    tip: ELSEWHERE_TIP,
    tone: 'warn',
    text: `托管于 ${name} · 离线`,
    banner: takeover ?? {
      kind: 'notice',
      text: `托管电脑「${hostDeviceName || '未知'}」离线：文件内容只保存在那台电脑上，等它上线后才能打开和修改。`,
    },
  };
}

export const workspaceHosting = (ws: Hosted): string => hostingOf(ws).text;

import type { Annotation } from '../../common/records/annotation';
import type { TrafficToday } from '../../common/records/usage';
import type { WorkspaceListItem } from '../../common/records/workspace';
import { fmtBytes } from '../state/amounts';
import { DAY } from '../state/time';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

/** How long ago a service's time was; nothing for one that cannot be read. */
export function timeAgo(iso: string, now = Date.now()): string {
  const time = Date.parse(iso);
  if (!time) return '';
  const age = now - time;
  if (age < MINUTE) return '刚刚';
  if (age < HOUR) return `${Math.floor(age / MINUTE)} 分钟前`;
  if (age < DAY) return `${Math.floor(age / HOUR)} 小时前`;
  if (age < 7 * DAY) return `${Math.floor(age / DAY)} 天前`;
  return new Date(time).toLocaleDateString('zh-CN', { month: '2-digit', day: '2-digit' });
}

/** The end of a path: the last `keep` parts. */
export function shortPath(path: string, keep = 2): string {
  const parts = path.split('/').filter(Boolean);
  return parts.length <= keep ? path : `…/${parts.slice(-keep).join('/')}`;
}

interface HostLine {
  readonly tone: 'accent' | 'muted' | 'ok' | 'warn';
  readonly text: string;
}

/** Where a space's files lie and, while the service can tell, whether they can be reached now. */
export function hostState(workspace: WorkspaceListItem, isOnline: boolean): HostLine {
  const { storageMode, cloudUsedBytes, hostDeviceId, hostOnline, hostIsMe, hostDeviceName } = workspace;
  if (storageMode === 'cloud') return { tone: 'accent', text: `云空间 · 已用 ${fmtBytes(cloudUsedBytes)}` };
  if (!hostDeviceId) return { tone: 'muted', text: '未绑定主设备' };
  if (hostOnline && hostIsMe) return { tone: 'ok', text: '本机托管中 · 可读写' };
  const device = `主设备「${hostDeviceName || '未知'}」`;
  if (!isOnline) return { tone: 'muted', text: device };
  return hostOnline ? { tone: 'ok', text: `${device}在线` } : { tone: 'warn', text: `${device}离线` };
}

/** An estimate of words for a headline; a dash for none. */
export function wordText(words: number | undefined): string {
  if (!words) return '—';
  return words < 10_000 ? String(words) : `${(words / 10_000).toFixed(1)} 万`;
}

export function trafficPercent(
  traffic: Pick<TrafficToday, 'chargedBytes' | 'limitBytes' | 'unlimited'>,
): number {
  const { chargedBytes, limitBytes, unlimited } = traffic;
  return unlimited || limitBytes <= 0 ? 0 : Math.min(100, Math.round((chargedBytes / limitBytes) * 100));
}

/** Where an annotation stands: as a line, and in full. */
export function annotationPlace(
  { file, startLine, endLine }: Pick<Annotation, 'file' | 'startLine' | 'endLine'>,
  spaceName: string | undefined,
): { readonly line: string; readonly full: string } {
  const path = file?.path || file?.name || '';
  const several = endLine > startLine;
  const lines = startLine > 0 ? ` · L${startLine}${several ? `-${endLine}` : ''}` : '';
  const inFull = startLine > 0 ? ` · 第 ${startLine}${several ? `–${endLine}` : ''} 行` : '';
  return {
    line: `${spaceName ?? '空间'} · ${path ? shortPath(path) : '未知文件'}${lines}`,
    full: `${path}${inFull}`,
  };
}

import { contextBridge, ipcRenderer, webFrame, webUtils } from 'electron';
import { EXTRA_PUSH, Ipc, Push } from '../../../common/channels/names';

const IPC_CHANNELS: ReadonlySet<string> = new Set(Object.values(Ipc));
const PUSH_CHANNELS: ReadonlySet<string> = new Set([...Object.values(Push), ...EXTRA_PUSH]);

async function invoke(channel: string, payload?: unknown): Promise<unknown> {
  if (!IPC_CHANNELS.has(channel)) throw new Error(`未授权的 IPC 通道：${channel}`);
  const reply: unknown = await ipcRenderer.invoke(channel, payload ?? {});
  if (typeof reply === 'object' && reply !== null && '__nimbraError' in reply) throw reply.__nimbraError;
  return reply;
}

function on(channel: string, callback: (payload: unknown) => void): () => void {
  if (!PUSH_CHANNELS.has(channel)) throw new Error(`未授权的推送通道：${channel}`);
  const listener = (_event: unknown, payload: unknown) => callback(payload);
  ipcRenderer.on(channel, listener);
  return () => {
    ipcRenderer.removeListener(channel, listener);
  };
}

/** The path on disk of a dropped or pasted file; null for data that exists only in memory. */
function pathForFile(file: File): string | null {
  try {
    return webUtils.getPathForFile(file) || null;
  } catch {
    return null;
  }
}

function setZoomFactor(factor: number): void {
  const wanted = Number.isFinite(factor) ? factor : 1;
  webFrame.setZoomFactor(Math.min(1.6, Math.max(0.8, wanted)));
}

contextBridge.exposeInMainWorld('nimbra', {
  invoke,
  on,
  pathForFile,
  setZoomFactor,
  channels: Object.freeze([...IPC_CHANNELS]),
});

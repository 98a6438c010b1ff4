import type { IpcMain } from 'electron';
import type { MainFrame, WebContents } from './web-contents';

interface InvokeEvent {
  sender: WebContents;
  senderFrame: MainFrame;
  processId: number;
  frameId: number;
}
type Handler = (event: InvokeEvent, ...args: unknown[]) => unknown;

const handlers = new Map<string, Handler>();

export const ipcMain = {
  handle(channel: string, handler: unknown) {
    if (handlers.has(channel)) {
      throw new Error(`Attempted to register a second handler for '${channel}'`);
    }
    handlers.set(channel, handler as Handler);
  },
} satisfies Pick<IpcMain, 'handle'>;

export async function callHandler(sender: WebContents, channel: string, args: unknown[]): Promise<unknown> {
  const handler = handlers.get(channel);
  if (!handler) throw new Error(`No handler registered for '${channel}'`);
  const { mainFrame: senderFrame, id } = sender;
  return handler({ sender, senderFrame, processId: id, frameId: 1 }, ...args);
}

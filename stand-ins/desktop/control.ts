import { mkdir, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { Rectangle } from 'electron';
import { app } from './app';
import { BrowserWindow } from './browser-window';
import { chromium } from './desktop';
import { type Answer, type OpenQuestion, questions } from './dialog';
import { click, describe, Menu, type MenuEntry } from './menu';
import { outside, powerMonitor } from './system';
import { Tray } from './tray';

interface WindowState {
  id: number;
  url: string;
  title: string;
  bounds: Rectangle;
  visible: boolean;
  minimized: boolean;
  maximized: boolean;
  focused: boolean;
}

const windowOf = (id: number) => {
  const window = BrowserWindow.fromId(id);
  if (!window) throw new Error(`There is no window ${id}`);
  return window;
};

const plain = ({ id, kind, options }: OpenQuestion) => ({ id, kind, options });

/** What a test may do in place of the user, and read in place of a screen. */
const controls = {
  endpoint: () => chromium().endpoint(),
  windows: (): WindowState[] =>
    BrowserWindow.getAllWindows().map((window) => ({
      id: window.id,
      url: window.webContents.getURL(),
      title: window.getTitle(),
      bounds: window.getBounds(),
      visible: window.isVisible(),
      minimized: window.isMinimized(),
      maximized: window.isMaximized(),
      focused: window.isFocused(),
    })),
  /** Moves and sizes a window as by its frame. */
  place: (id: number, bounds: Partial<Rectangle>) => windowOf(id).setBounds(bounds),
  minimize: (id: number) => windowOf(id).minimize(),
  maximize: (id: number) => windowOf(id).maximize(),
  /** The window's own close control. Answers whether the window is gone. */
  closeWindow: (id: number) => windowOf(id).leave(),
  tray: () => (Tray.current ? { toolTip: Tray.current.toolTip } : null),
  clickTray: () => void Tray.current?.emit('click'),
  trayMenu: (): MenuEntry[] => describe(Tray.current?.open()?.items ?? []),
  clickTrayMenu: (...path: string[]) => click(Tray.current?.open()?.items ?? [], path),
  menu: (): MenuEntry[] => describe(Menu.getApplicationMenu()?.items ?? []),
  clickMenu: (...path: string[]) => click(Menu.getApplicationMenu()?.items ?? [], path),
  /** Waits for the next dialog and answers it. */
  answer: async (answer: Answer) => {
    const question =
      questions.open[0] ?? (await new Promise<OpenQuestion>((done) => questions.once('opened', done)));
    question.answer(answer);
    return plain(question);
  },
  dialogs: () => questions.open.map(plain),
  outside: () => outside,
  removeTrash: () => {
    outside.hasTrash = false;
  },
  loginItem: () => app.getLoginItemSettings().openAtLogin,
  /** The lid is opened again. */
  resume: () => void powerMonitor.emit('resume'),
  activate: () => void app.emit('activate', {}, BrowserWindow.getAllWindows().length > 0),
  quit: () => app.quit(),
};

export type Controls = typeof controls;

interface Call {
  id: number;
  name: keyof Controls;
  args: unknown[];
}

/** Answers a test over the channel that it opened with this process. */
export function openControl(): void {
  const say = (message: object) => process.send?.(message, undefined, {}, () => {});
  process.on('message', async ({ id, name, args }: Call) => {
    try {
      const control = controls[name] as (...args: unknown[]) => unknown;
      say({ id, value: await control(...args) });
    } catch (error) {
      say({ id, error: error instanceof Error ? error.message : String(error) });
    }
  });
  process.on('disconnect', () => app.exit(0));
}

/** Saves what the first window shows once it has settled, for a machine without a display. */
export function takePicture(file: string): void {
  const timer = setInterval(async () => {
    const page = BrowserWindow.getAllWindows()[0]?.page;
    if (!page || page.url() === 'about:blank') return;
    clearInterval(timer);
    await page.waitForLoadState('networkidle').catch(() => {});
    await page.keyboard.press('Escape'); // leaves the startup screen
    await page.waitForTimeout(3000);
    const picture = await page.screenshot().catch(() => null);
    if (!picture) return;
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, picture);
    console.log(`[desktop] picture of the first window: ${file}`);
  }, 200);
  timer.unref();
}

import { app } from './app';
import { BrowserWindow } from './browser-window';
import { dialog } from './dialog';
import { ipcMain } from './ipc-main';
import { Menu } from './menu';
import { nativeImage } from './native-image';
import { safeStorage } from './safe-storage';
import { screen } from './screen';
import { clipboard, nativeTheme, powerMonitor, powerSaveBlocker, protocol, shell } from './system';
import { Tray } from './tray';

/** What `require('electron')` yields to the core. */
export const electron = {
  app,
  BrowserWindow,
  clipboard,
  dialog,
  ipcMain,
  Menu,
  nativeImage,
  nativeTheme,
  powerMonitor,
  powerSaveBlocker,
  protocol,
  safeStorage,
  screen,
  shell,
  Tray,
};

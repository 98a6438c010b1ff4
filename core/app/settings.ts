import { type ClientSettings, DEFAULT_API_BASE } from '../../common/records/settings';

export const DEFAULT_SETTINGS: ClientSettings = {
  apiBase: DEFAULT_API_BASE,
  minimizeToTray: true,
  launchAtLogin: false,
  explorerContextMenu: true,
  uploadLimitKBps: 0,
  downloadLimitKBps: 0,
  wifiOnly: false,
  theme: 'system',
  bgImage: '',
  bgDim: 72,
  locale: 'zh-CN',
  uiZoom: 1,
  editorFontSize: 14,
  editorLineWrapping: false,
  cacheLimitMB: 512,
  showDotFiles: false,
};

/** The setting of the local store that holds the whole record. */
export const SETTINGS_KEY = 'client-settings';

import { app, dialog, Menu, type MenuItemConstructorOptions } from 'electron';
import { checkForUpdate, type Releases } from './update';
import { getMainWindow } from './windows';

const separator: MenuItemConstructorOptions = { type: 'separator' };

export function buildMenu(api: Releases): void {
  const template: MenuItemConstructorOptions[] = [
    {
      label: '编辑',
      submenu: [
        { role: 'undo', label: '撤销' },
        { role: 'redo', label: '重做' },
        separator,
        { role: 'cut', label: '剪切' },
        { role: 'copy', label: '复制' },
        { role: 'paste', label: '粘贴' },
        { role: 'selectAll', label: '全选' },
      ],
    },
    {
      label: '视图',
      submenu: [
        { role: 'reload', label: '重新加载' },
        { role: 'toggleDevTools', label: '开发者工具' },
        separator,
        { role: 'resetZoom', label: '实际大小' },
        { role: 'zoomIn', label: '放大' },
        { role: 'zoomOut', label: '缩小' },
        separator,
        { role: 'togglefullscreen', label: '全屏' },
      ],
    },
    {
      label: '帮助',
      submenu: [
        {
          label: '诊断信息导出',
          click: () => getMainWindow()?.webContents.send('menu:export-logs', {}),
        },
        { label: '检查更新…', click: () => void checkForUpdate(api, true) },
        { label: '关于栖墨', click: () => void showAbout() },
      ],
    },
  ];
  if (process.platform === 'darwin') template.unshift({ role: 'appMenu' });
  Menu.setApplicationMenu(Menu.buildFromTemplate(template));
}

const showAbout = () =>
  dialog.showMessageBox({
    type: 'info',
    title: '关于栖墨',
    message: `栖墨 Vellicor Desktop ${app.getVersion()}`,
    detail: `Chromium ${process.versions.chrome} · Node.js ${process.versions.node}`,
  });

import { execFile } from 'node:child_process';

const KEY = 'HKCU\\Software\\Classes\\Directory\\shell\\Nimbra';
const MENU_TEXT = '绑定到栖墨同步';

function reg(args: readonly string[]): Promise<void> {
  return new Promise((done, failed) => {
    execFile('reg', args, { windowsHide: true }, (error, _out, errorText) => {
      if (error) failed(new Error(errorText.trim() || error.message));
      else done();
    });
  });
}

/** Offers "bind to 栖墨" on every folder of the Windows Explorer. */
export async function installContextMenu(executablePath: string): Promise<void> {
  if (process.platform !== 'win32') return;
  await reg(['add', KEY, '/ve', '/d', MENU_TEXT, '/f']);
  await reg(['add', `${KEY}\\command`, '/ve', '/d', `"${executablePath}" "--bind" "%V"`, '/f']);
}

export async function uninstallContextMenu(): Promise<void> {
  if (process.platform !== 'win32') return;
  await reg(['delete', KEY, '/f']).catch(() => undefined);
}

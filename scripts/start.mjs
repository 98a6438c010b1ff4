// `npm start`: installs what is missing, builds, starts the local service and opens the application.
import { spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { ensureBrowser, ensurePackages, findElectron, root, run } from './prepare.mjs';

ensurePackages();
const electron = findElectron();
const display = process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
if (electron === null || !display) process.env.VELLICOR_BROWSER = ensureBrowser();

console.log('Building…');
if (run(process.execPath, ['scripts/build.mjs']) !== 0) process.exit(1);

const dataHome =
  process.platform === 'win32'
    ? (process.env.APPDATA ?? join(homedir(), 'AppData/Roaming'))
    : process.platform === 'darwin'
      ? join(homedir(), 'Library/Application Support')
      : (process.env.XDG_DATA_HOME ?? join(homedir(), '.local/share'));

const children = new Set();
let ending = false;
function end(status) {
  if (ending) return;
  ending = true;
  for (const child of children) child.kill('SIGTERM');
  const last = setTimeout(() => {
    for (const child of children) child.kill('SIGKILL');
    process.exit(status);
  }, 8000);
  last.unref();
  const wait = setInterval(() => {
    if (children.size > 0) return;
    clearInterval(wait);
    process.exit(status);
  }, 50);
}
function start(command, args, options = {}) {
  // A group of its own, so that Ctrl+C reaches each child once and in our order.
  const child = spawn(command, args, {
    cwd: root,
    stdio: 'inherit',
    detached: process.platform !== 'win32',
    ...options,
  });
  children.add(child);
  child.on('close', () => children.delete(child));
  return child;
}
// A terminal that closes counts as well: nobody would ever end the service.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => end(0));

const service = start(
  process.execPath,
  ['dist/service/main.cjs', `--data=${join(dataHome, 'vellicor-service')}`],
  {
    stdio: ['ignore', 'pipe', 'inherit'],
  },
);
await new Promise((ready) => {
  service.stdout.on('data', (part) => {
    process.stdout.write(part);
    if (String(part).includes('http://')) ready();
  });
  service.on('close', (status) => {
    // Another one is running already, and so is the application: this start brings its window back.
    if (status === 0) return;
    if (!ending) console.error(`The local service ended with ${status}: see its messages above.`);
    end(1);
  });
});

const rest = process.argv.slice(2);
const [command, args] =
  electron !== null && display
    ? [electron, ['.', ...rest]]
    : [process.execPath, ['dist/desktop/launch.cjs', 'dist/core/main.cjs', ...rest]];
if (!display) {
  console.log('There is no display here: the application runs without one.');
  args.push(`--picture=${join(root, 'artifacts/main-window.png')}`);
}
start(command, args).on('close', (status) => end(status ?? 0));

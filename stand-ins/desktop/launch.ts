import Module from 'node:module';
import { join } from 'node:path';
import { DECODE_SWITCH, decodeFromStdin } from './image-decoder';
import { switches } from './switches';

interface Loader {
  _load(request: string, parent: unknown, isMain: boolean): unknown;
}

function run(): void {
  const { electron } = require('./electron') as typeof import('./electron');
  const { appDir } = require('./paths') as typeof import('./paths');
  const { openControl, takePicture } = require('./control') as typeof import('./control');
  const loader = Module as unknown as Loader;
  const load = loader._load;
  loader._load = (request, parent, isMain) =>
    request === 'electron' ? electron : load.call(loader, request, parent, isMain);
  // The command line as the core knows it from Electron: program, application, arguments.
  process.argv.splice(1, 1);
  Object.assign(process, { resourcesPath: join(appDir, 'resources') });
  if (switches.control) openControl();
  if (switches.picture) takePicture(switches.picture);
  Module.createRequire(switches.main)(switches.main);
}

if (process.argv.includes(DECODE_SWITCH)) void decodeFromStdin();
else run();

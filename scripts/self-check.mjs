// Builds the application and lets it check itself: store, runtime, and two real runs of the agent.
import { ensurePackages, findElectron, run } from './prepare.mjs';

ensurePackages();
if (run(process.execPath, ['scripts/build.mjs']) !== 0) process.exit(1);
const electron = findElectron();
process.exit(
  electron === null
    ? run(process.execPath, ['dist/desktop/launch.cjs', 'dist/core/main.cjs', '--smoke-test'])
    : run(electron, ['.', '--smoke-test']),
);

// Builds the agent runtime into resources/orvik/, with a manifest by which an installation can be checked.
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';

const here = dirname(fileURLToPath(import.meta.url));
const root = join(here, '..');

/** The commit that the sources come from; none in a copy without history. */
function commit() {
  try {
    return execFileSync('git', ['rev-parse', 'HEAD'], { cwd: root, encoding: 'utf8', stdio: 'pipe' }).trim();
  } catch {
    return '';
  }
}

export async function buildRuntime(folder = join(root, 'resources/orvik')) {
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(join(folder, 'provider'), { recursive: true });
  await build({
    entryPoints: [join(here, 'main.ts')],
    outfile: join(folder, 'orvik.cjs'),
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'cjs',
    // Some packages are written as modules only and ask where they lie.
    define: { 'import.meta.url': 'moduleUrl' },
    banner: { js: 'const moduleUrl = require("node:url").pathToFileURL(__filename).href;' },
    minify: true,
    legalComments: 'none',
    logLevel: 'warning',
  });
  cpSync(join(here, 'provider/orvik-builtin.json'), join(folder, 'provider/orvik-builtin.json'));
  const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  const digest = (path) =>
    createHash('sha256')
      .update(readFileSync(join(folder, path)))
      .digest('hex');
  const files = Object.fromEntries(
    ['orvik.cjs', 'provider/orvik-builtin.json'].map((path) => [path, digest(path)]),
  );
  writeFileSync(
    join(folder, 'manifest.json'),
    `${JSON.stringify({ orvikVersion: version, commit: commit(), files }, null, 2)}\n`,
  );
}

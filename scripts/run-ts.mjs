// Loads a TypeScript script of ours: bundles it into the packages' cache and imports it.
import { mkdirSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { build } from 'esbuild';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');

/** Handlers import the desktop shell; outside of it, a script gets the stand-in's. */
const desktop = {
  name: 'desktop',
  setup(bundle) {
    bundle.onResolve({ filter: /^electron$/ }, () => ({ path: 'electron', namespace: 'desktop' }));
    bundle.onLoad({ filter: /.*/, namespace: 'desktop' }, () => ({
      contents: "module.exports = require('./stand-ins/desktop/electron').electron;",
      resolveDir: root,
    }));
  },
};

export async function load(entry) {
  const out = join(root, 'node_modules/.cache/vellicor', `${basename(entry, '.ts')}-${process.pid}.mjs`);
  mkdirSync(dirname(out), { recursive: true });
  await build({
    entryPoints: [resolve(root, entry)],
    outfile: out,
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'esm',
    packages: 'external',
    sourcemap: 'inline',
    logLevel: 'warning',
    plugins: [desktop],
    banner: {
      js: "import { createRequire as __cr } from 'node:module'; const require = __cr(import.meta.url); const __dirname = import.meta.dirname;",
    },
  });
  return import(pathToFileURL(out).href);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const { default: main } = await load(process.argv[2]);
  await main(process.argv.slice(3));
}

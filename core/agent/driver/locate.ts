import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** The agent runtime that ships beside the application. */
export interface RuntimeInfo {
  /** Absolute path of "orvik.cjs". */
  readonly entry: string;
  /** Absolute path of "orvik-builtin.json". */
  readonly builtinConfig: string;
  readonly version: string;
  readonly commit: string;
}

/** Finds the runtime in an installation, or in a checkout beside or around the application's folder. */
export function locateOrvikRuntime(
  resourcesPath: string | null | undefined,
  appPath: string,
): RuntimeInfo | null {
  const candidates = [
    ...(resourcesPath ? [join(resourcesPath, 'orvik')] : []),
    join(appPath, 'resources', 'orvik'),
    join(dirname(appPath), 'resources', 'orvik'),
  ];
  for (const folder of candidates) {
    const entry = join(folder, 'orvik.cjs');
    const builtinConfig = join(folder, 'provider', 'orvik-builtin.json');
    if (existsSync(entry) && existsSync(builtinConfig)) {
      return { entry, builtinConfig, ...identityOf(join(folder, 'manifest.json')) };
    }
  }
  return null;
}

function identityOf(manifest: string): { version: string; commit: string } {
  const text = (value: unknown, fallback: string) =>
    typeof value === 'string' && value !== '' ? value : fallback;
  try {
    const { orvikVersion, commit } = JSON.parse(readFileSync(manifest, 'utf8')) ?? {};
    return { version: text(orvikVersion, 'unknown'), commit: text(commit, '') };
  } catch {
    return { version: 'unknown', commit: '' };
  }
}

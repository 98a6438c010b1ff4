/** The folder that the command line asks to bind, or null. Only the first `--bind` counts. */
export function parseBindArgv(argv: readonly string[]): string | null {
  const at = argv.findIndex((arg) => arg === '--bind' || arg.startsWith('--bind='));
  if (at < 0) return null;
  const written = argv[at]!.slice('--bind='.length);
  if (written !== '') return written;
  const next = argv[at + 1];
  return next === undefined || next.startsWith('--') ? null : next;
}

/** Whether the offered version is newer than the installed one, compared number by number. */
export function isNewerVersion(remote: string, local: string): boolean {
  const numbers = (version: string) => version.split('.').map((part) => Number.parseInt(part, 10) || 0);
  const offered = numbers(remote);
  const installed = numbers(local);
  for (let at = 0; at < Math.max(offered.length, installed.length); at++) {
    const step = (offered[at] ?? 0) - (installed[at] ?? 0);
    if (step !== 0) return step > 0;
  }
  return false;
}

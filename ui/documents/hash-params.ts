/** The parameters in a window's address, behind the "?" of its hash. */
export function hashParams(hash = location.hash): Readonly<Record<string, string>> {
  const at = hash.indexOf('?');
  return at < 0 ? {} : Object.fromEntries(new URLSearchParams(hash.slice(at + 1)));
}

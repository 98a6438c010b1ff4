/** A text this short is a placeholder, and may be part of ordinary words. */
const SHORTEST_SECRET = 8;

/** Takes a secret out of texts: services quote the key that they refuse. */
export function redactor(secret: string): (text: string) => string {
  if (secret.length < SHORTEST_SECRET) return (text) => text;
  return (text) => (text.includes(secret) ? text.replaceAll(secret, '［已隐去］') : text);
}

type Fetch = typeof globalThis.fetch;

const LOOPBACK = 'localhost,127.0.0.1,::1';

/** A model at home, on this computer or another one in the same network. */
export function isNearby(url: string): boolean {
  const hostname = URL.canParse(url) ? new URL(url).hostname : '';
  return /^(?:localhost|.+\.local|127\..+|10\..+|192\.168\..+|172\.(?:1[6-9]|2\d|3[01])\..+|\[(?:::1|f[cd].+)\])$/.test(
    hostname,
  );
}

/**
 * The fetch of every request that leaves the computer. Node's own takes no notice of the proxy variables, and gives up
 * a silent service after five minutes; `patienceMs` is for one that may take longer.
 */
export async function createFetch(env: NodeJS.ProcessEnv, patienceMs?: number): Promise<Fetch> {
  const named = (name: string) => env[name] || env[name.toLowerCase()];
  const everything = named('ALL_PROXY');
  const anyScheme = everything && /^https?:/.test(everything) ? everything : undefined;
  const httpProxy = named('HTTP_PROXY') ?? anyScheme;
  const httpsProxy = named('HTTPS_PROXY') ?? anyScheme;
  if (!httpProxy && !httpsProxy && !patienceMs) return globalThis.fetch;
  const undici = await loadUndici();
  const timeouts = { headersTimeout: patienceMs, bodyTimeout: patienceMs };
  const noProxy = [named('NO_PROXY'), LOOPBACK].filter(Boolean).join(',');
  const dispatcher =
    httpProxy || httpsProxy
      ? new undici.EnvHttpProxyAgent({ ...timeouts, httpProxy, httpsProxy, noProxy })
      : new undici.Agent(timeouts);
  return ((url: string, init: object) => undici.fetch(url, { ...init, dispatcher })) as unknown as Fetch;
}

/** Once bundled, a package of the older module form has its names on the default export alone. */
export async function loadUndici() {
  const undici = await import('undici');
  return undici.default as unknown as typeof undici;
}

/** Tells of every piece of an answer that arrives, keep-alive comments included. */
export const observed =
  (fetch: Fetch, onBytes: () => void): Fetch =>
  async (url, init) => {
    const response = await fetch(url, init);
    onBytes();
    if (!response.body) return response;
    const pieces = new TransformStream<Uint8Array, Uint8Array>({
      transform(piece, controller) {
        onBytes();
        controller.enqueue(piece);
      },
    });
    const { status, statusText, headers } = response;
    return new Response(response.body.pipeThrough(pieces), { status, statusText, headers });
  };

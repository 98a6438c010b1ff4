/** A request that was sent over a connection that still works has this long to end. */
const LAST_ANSWER_MS = 20_000;

/** Where `fetch` looks for the connections that it may use again. */
const IN_USE = Symbol.for('undici.globalDispatcher.1');

interface Connections {
  destroy(): Promise<void>;
}

/** Ends a read whose connection is given up. */
const RENEWED = new Error('connections were renewed');
const reads = new Set<AbortController>();

/** Reads something, and begins anew whenever its connection is given up: unlike a change, it may be asked for twice. */
export async function readAnew<Answer>(read: (abort: AbortController) => Promise<Answer>): Promise<Answer> {
  for (;;) {
    const abort = new AbortController();
    reads.add(abort);
    try {
      return await read(abort);
    } catch (error) {
      if (error !== RENEWED) throw error;
    } finally {
      reads.delete(abort);
    }
  }
}

/**
 * Lets every later request connect anew. After a change of network or a sleep, the old connections look open and carry
 * nothing, and `fetch` would wait minutes for each.
 */
export function renewConnections(): void {
  const place = globalThis as { [IN_USE]?: Connections };
  const old = place[IN_USE];
  // Nothing was sent yet.
  if (!old) return;
  place[IN_USE] = new (old.constructor as new () => Connections)();
  for (const abort of reads) abort.abort(RENEWED);
  // Closing them first would make them forget what they still wait for, and that would never end.
  setTimeout(() => void old.destroy().catch(() => {}), LAST_ANSWER_MS).unref();
}

export interface Wire {
  encode(value: unknown): string;
  decode(text: string): unknown;
}

/**
 * Carries values between core and page as text, with what a structured clone keeps and JSON loses.
 * Stands alone: its source text also runs in the page.
 */
export function createWire(): Wire {
  const TAG = '\u0000';
  const toBase64 = (bytes: Uint8Array) => {
    let text = '';
    for (let at = 0; at < bytes.length; at += 0x8000) {
      text += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
    }
    return btoa(text);
  };
  const fromBase64 = (text: string) => Uint8Array.from(atob(text), (char) => char.charCodeAt(0));

  function pack(this: Record<string, unknown>, key: string, plain: unknown): unknown {
    const raw = this[key];
    if (raw === undefined) return { [TAG]: 'nothing' };
    if (typeof raw === 'number' && !Number.isFinite(raw)) return { [TAG]: 'number', value: String(raw) };
    if (raw instanceof Date) return { [TAG]: 'date', value: raw.getTime() };
    if (raw instanceof ArrayBuffer) return { [TAG]: 'buffer', value: toBase64(new Uint8Array(raw)) };
    if (ArrayBuffer.isView(raw)) {
      return { [TAG]: 'bytes', value: toBase64(new Uint8Array(raw.buffer, raw.byteOffset, raw.byteLength)) };
    }
    if (raw instanceof Map || raw instanceof Set) {
      throw new Error(`An object could not be cloned: ${key || 'the value'} is no plain data.`);
    }
    return plain;
  }

  function unpack(value: unknown): unknown {
    if (typeof value !== 'object' || value === null) return value;
    const record = value as Record<string, unknown>;
    switch (record[TAG]) {
      case 'nothing':
        return undefined;
      case 'number':
        return Number(record.value);
      case 'date':
        return new Date(record.value as number);
      case 'bytes':
        return fromBase64(record.value as string);
      case 'buffer':
        return fromBase64(record.value as string).buffer;
    }
    for (const key of Object.keys(record)) record[key] = unpack(record[key]);
    return record;
  }

  return {
    // The clone refuses what the real shell refuses.
    encode: (value) => JSON.stringify({ value: structuredClone(value) }, pack),
    decode: (text) => (unpack(JSON.parse(text)) as { value: unknown }).value,
  };
}

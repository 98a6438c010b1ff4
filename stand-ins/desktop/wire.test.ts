import { expect, test } from 'vitest';
import { createWire } from './wire';

const { encode, decode } = createWire();

test('carries what a structured clone keeps', () => {
  const value = {
    text: '第一章\u0000\u2028"',
    list: [1, undefined, null, Number.NaN, Number.POSITIVE_INFINITY],
    bytes: Uint8Array.from({ length: 70_000 }, (_, at) => at % 251),
    when: new Date(0),
    nothing: undefined,
  };
  expect(decode(encode(value))).toStrictEqual(value);
  expect(decode(encode(undefined))).toBeUndefined();
  expect(decode(encode(0))).toBe(0);
});

test('refuses what the real shell refuses, in place of losing it', () => {
  expect(() => encode({ save: () => {} })).toThrow('could not be cloned');
  expect(() => encode({ later: Promise.resolve() })).toThrow('could not be cloned');
});

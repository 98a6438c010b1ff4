import type { BookProfileInput, BookProfileSettings } from '../../common/records/book-profile';
import { isRecord } from '../../common/values';
import type { RawArg } from './channels';

/** Gives the value that the service takes, or undefined for one that it does not. */
type Read = (value: unknown) => unknown;

const text =
  (max = Number.POSITIVE_INFINITY): Read =>
  (value) =>
    typeof value === 'string' && value.length <= max ? value : undefined;
const number: Read = (value) => (Number.isFinite(value) ? value : undefined);
const flag: Read = (value) => (typeof value === 'boolean' ? value : undefined);
const ids: Read = (value) =>
  Array.isArray(value) ? value.filter((id) => typeof id === 'string') : undefined;
const orNull =
  (read: Read): Read =>
  (value) =>
    value === null ? null : read(value);

const SETTINGS: { readonly [K in keyof Required<BookProfileSettings>]: Read } = {
  manuscriptDir: text(),
  writeDir: text(),
  targetWords: number,
  styleIds: ids,
  personaIds: ids,
  skillIds: ids,
  referenceEntryIds: ids,
  short: (value) => (String(value).trim() === '' ? undefined : text(4000)(value)),
  proseSkill: text(64),
  promptVariants: text(),
  deslop: text(),
};

const PROFILE: { readonly [K in keyof Required<BookProfileInput>]: Read } = {
  title: text(),
  genre: text(),
  targetChapters: orNull(number),
  isBook: orNull(flag),
  settings: (value) => (isRecord(value) ? keep(value, SETTINGS) : undefined),
  updatedAt: orNull(number),
};

function keep(given: RawArg, fields: Readonly<Record<string, Read>>): object {
  const values = Object.entries(fields).map(([name, read]) => [name, read(given[name])]);
  return Object.fromEntries(values.filter(([, value]) => value !== undefined));
}

/** A book's profile as the service takes it: what is unknown, too long or of another type is left out. */
export const sanitizeBookProfileInput = (given: RawArg): BookProfileInput => keep(given, PROFILE);

/** A short name that people can read out, made from the first digits of an id. */
export const shortId = (prefix: string, id: string): string => `${prefix}-${id.slice(0, 6).toUpperCase()}`;

/** A copy of the records, newest first; equal times keep their order. */
export const byCreatedDesc = <T extends { readonly createdAt: string | number }>(
  records: readonly T[],
): T[] => {
  const time = (record: T) => new Date(record.createdAt).getTime() || 0;
  return [...records].sort((a, b) => time(b) - time(a));
};

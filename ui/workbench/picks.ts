/** Puts a choice in or out; beyond the limit the oldest one goes. */
export const togglePick = <Value>(
  picked: readonly Value[] | undefined,
  value: Value,
  most = Number.POSITIVE_INFINITY,
): readonly Value[] => {
  const others = (picked ?? []).filter((each) => each !== value);
  if (others.length < (picked ?? []).length) return others;
  return [...others, value].slice(-Math.min(most, others.length + 1));
};

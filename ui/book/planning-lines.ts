/** What the planning files that the assistant writes have in common: header fields and sections. */

/** The number of the first line "- label：123"; 0 without one. */
export function headerNumber(lines: readonly string[], label: string): number {
  const pattern = new RegExp(`^- ${label}：(\\d+)\\s*$`);
  const line = lines.find((one) => pattern.test(one));
  return Number(line?.match(pattern)?.[1] ?? 0);
}

/** What follows "- label：" in the first such line. */
export function headerText(lines: readonly string[], label: string): string {
  const start = `- ${label}：`;
  return (
    lines
      .find((line) => line.startsWith(start))
      ?.slice(start.length)
      .trim() ?? ''
  );
}

export const isSectionStart = (line: string): boolean => /^##\s/.test(line);

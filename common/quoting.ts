/** A text as the shell reads it between double quotes. */
export const inShellQuotes = (text: string): string => `"${text.replace(/[\\"$`]/g, '\\$&')}"`;

/** A text as PowerShell reads it between double quotes. It takes typographic ones for its own. */
export const inPowerShellQuotes = (text: string): string => `"${text.replace(/[`"$“”„]/g, '`$&')}"`;

/** One argument of a shell command, whatever it holds. */
export const shellArgument = (text: string): string => `'${text.replaceAll("'", "'\\''")}'`;

/** A text inside an element of an XML document. */
export const xmlText = (text: string): string =>
  text.replace(/[&<>"']/g, (char) => `&#${char.charCodeAt(0)};`);

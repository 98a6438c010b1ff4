/** Where the runtime keeps a session, below its data folder: every word of a conversation. */
export const sessionFile = (id: string): string => `sessions/${id}.jsonl`;

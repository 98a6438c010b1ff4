/** Builds the agent runtime with its manifest, into resources/orvik/ by default. */
export function buildRuntime(folder?: string): Promise<void>;

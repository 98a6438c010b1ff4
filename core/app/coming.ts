// Stands where services of the core are still being built.
export async function writeAgentTemplates(_context: unknown): Promise<void> {}

import type { HostedFolder } from './folder';

/** The paths of the baseline by their letters alone; read once, since a folder may have thousands of namesakes. */
export class Spellings {
  private known: Map<string, string[]> | null = null;

  constructor(private readonly folder: HostedFolder) {}

  /** A path that differs from this one by its letter case only. */
  otherOf(path: string): string | undefined {
    this.known ??= this.read();
    return this.known.get(path.toLowerCase())?.find((known) => known !== path);
  }

  /** After a change of the baseline. */
  forget(): void {
    this.known = null;
  }

  private read(): Map<string, string[]> {
    const { store, workspaceId } = this.folder;
    const known = new Map<string, string[]>();
    for (const path of store.indexPaths(workspaceId)) {
      const letters = path.toLowerCase();
      known.set(letters, [...(known.get(letters) ?? []), path]);
    }
    return known;
  }
}

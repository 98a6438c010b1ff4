/** For a request that needs no argument: callers leave it out. */
export type NoArg = undefined | Readonly<Record<string, never>>;

export interface ById {
  readonly id: string;
}

export interface InWorkspace {
  readonly workspaceId: string;
}

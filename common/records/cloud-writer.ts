export type CloudWriterStage = 'write' | 'audit' | 'revise' | 'settle' | 'chat';
export type CloudWriterStatus = 'queued' | 'running' | 'completed' | 'failed' | 'cancelled';

export interface CloudWriterRequest {
  readonly workspaceId: string;
  readonly prompt: string;
  readonly stage: string;
  readonly model: string;
}

/** A run of the service's own assistant on a cloud-storage book. */
export interface CloudWriterRun {
  readonly id: string;
  readonly status: CloudWriterStatus;
  readonly stage: CloudWriterStage;
  readonly modelAlias: string;
  readonly steps: number;
  readonly filesChanged: number;
  readonly bytesWritten: number;
  readonly errorCode?: string | null;
  readonly changes: readonly { readonly path: string; readonly op: 'write' | 'delete' | 'mkdir' }[];
}

export type CloudWriterEvent = { readonly seq: number } & (
  | { readonly kind: 'text'; readonly payload: { readonly text: string } }
  | { readonly kind: 'tool_call'; readonly payload: { readonly name: string; readonly args: unknown } }
  | { readonly kind: 'tool_result'; readonly payload: { readonly name: string; readonly text: string } }
  | { readonly kind: 'error'; readonly payload: { readonly message: string } }
);

export interface CloudWriterRevertResult {
  readonly reverted: readonly string[];
  readonly skipped: readonly { readonly path: string; readonly reason: string }[];
}

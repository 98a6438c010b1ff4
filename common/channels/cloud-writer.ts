import type {
  CloudWriterEvent,
  CloudWriterRequest,
  CloudWriterRevertResult,
  CloudWriterRun,
} from '../records/cloud-writer';
import type { ById } from './table';

export interface CloudWriterRequests {
  'cloud-writer:create': { arg: CloudWriterRequest; result: { readonly runId: string } };
  'cloud-writer:get': { arg: ById; result: CloudWriterRun };
  /** The events after a sequence number. */
  'cloud-writer:events': {
    arg: ById & { readonly after?: number };
    result: readonly CloudWriterEvent[];
  };
  'cloud-writer:cancel': { arg: ById; result: CloudWriterRun };
  'cloud-writer:revert': { arg: ById; result: CloudWriterRevertResult };
}

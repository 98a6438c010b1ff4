import type {
  Annotation,
  AnnotationCreateResult,
  AnnotationDraft,
  AnnotationFilter,
  AnnotationHistoryEvent,
  AnnotationReplyResult,
  AnnotationStatus,
  MyAnnotationFilter,
} from '../records/annotation';
import type { CursorPage, Ok, Priority, ServiceReply } from '../records/shared';
import type { AgentChoice } from '../records/task';
import type { ById, InWorkspace } from './table';

/** `page` true asks for the page with its cursor, else the items come alone. */
type Paged<Filter, Item> =
  | {
      arg: Omit<Filter, 'cursor'> & { readonly cursor?: string | null; readonly page: true };
      result: CursorPage<Item>;
    }
  | {
      arg: Omit<Filter, 'cursor'> & { readonly cursor?: string | null; readonly page?: false };
      result: readonly Item[];
    };

export interface AnnotationRequests {
  'annotation:list': Paged<AnnotationFilter, Annotation>;
  'annotation:mine': Paged<MyAnnotationFilter, Annotation>;
  /** With its thread. */
  'annotation:get': { arg: ById; result: Annotation };
  /** Two requests with the same `idem` make one annotation. */
  'annotation:create': {
    arg: { readonly idem?: string; readonly body: AnnotationDraft };
    result: AnnotationCreateResult;
  };
  'annotation:update': {
    arg: ById & { readonly body: { readonly body?: string; readonly priority?: Priority } };
    result: Annotation;
  };
  /** `ifUnmodifiedSince`, here and below: the `updatedAt` that was last read. */
  'annotation:status': {
    arg: ById & { readonly status: AnnotationStatus; readonly ifUnmodifiedSince?: string };
    result: Annotation;
  };
  'annotation:reply': {
    arg: ById & {
      readonly body: string;
      readonly newStatus?: AnnotationStatus;
      readonly replyTo?: string;
      readonly ifUnmodifiedSince?: string;
      /** false: a plain message, not the assistant's next instruction. */
      readonly continueWithAgent?: boolean;
      readonly model?: string;
      readonly skillIds?: readonly string[];
    };
    result: AnnotationReplyResult;
  };
  'annotation:relocate': {
    arg: ById & { readonly startLine: number; readonly endLine: number; readonly ifUnmodifiedSince?: string };
    result: Annotation;
  };
  'annotation:delete': { arg: ById; result: ServiceReply };
  'annotation:dispatch': { arg: ById & AgentChoice; result: ServiceReply };
  'annotation:events': { arg: ById; result: readonly AnnotationHistoryEvent[] };
  'annotation:editing-ping': {
    arg: InWorkspace & { readonly annotationId: string; readonly editing: boolean };
    result: Ok;
  };
}

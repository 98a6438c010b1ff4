import type { BookCover, CoverSize } from '../records/cover';
import type { ModelRef, Ok, SavedFile } from '../records/shared';
import type { InWorkspace, NoArg } from './table';

interface Picture {
  readonly dataUrl: string;
}

export interface CoverRequests {
  'book-cover:get': { arg: InWorkspace & { readonly knownVersion?: string }; result: BookCover };
  'book-cover:generate': {
    arg: {
      readonly model: ModelRef;
      readonly title: string;
      readonly synopsis: string;
      readonly size?: CoverSize;
      readonly workspaceId?: string;
    };
    result: Picture;
  };
  /** `baseVersion`: the one that was read last; a cloud-storage book needs it. */
  'book-cover:save': {
    arg: InWorkspace & Picture & { readonly baseVersion?: string };
    result: Ok & { readonly baseVersion: string };
  };
  'book-cover:preview-save': { arg: InWorkspace & Picture & { readonly annotationId: string }; result: Ok };
  'book-cover:preview-apply': { arg: InWorkspace & { readonly annotationId: string }; result: Ok };
  'book-cover:export': { arg: InWorkspace & { readonly title: string }; result: SavedFile };
  'settings:bg-set': { arg: { readonly path: string }; result: Picture & { readonly file: string } };
  'settings:bg-clear': { arg: NoArg; result: Ok };
  /** Empty when no picture is set. */
  'settings:bg-data': { arg: NoArg; result: Picture };
}

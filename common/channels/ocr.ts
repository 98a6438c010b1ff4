import type {
  LocalRecognition,
  OcrCategory,
  OcrText,
  OcrTextDetail,
  OcrTextPage,
  OcrTextPatch,
} from '../records/ocr';
import type { ItemList, ServiceReply } from '../records/shared';
import type { ById, NoArg } from './table';

export interface OcrRequests {
  /** An empty category asks for the texts without one, an absent category for all. */
  'ocr:texts': {
    arg:
      | {
          readonly page?: number;
          readonly pageSize?: number;
          readonly category?: string | null;
          readonly q?: string;
        }
      | undefined;
    result: OcrTextPage;
  };
  'ocr:text-get': { arg: ById; result: OcrTextDetail };
  'ocr:text-update': { arg: ById & OcrTextPatch; result: { readonly text: OcrText } };
  'ocr:text-categories': { arg: NoArg; result: ItemList<OcrCategory> };
  'ocr:text-use': {
    arg: ById & {
      readonly workspaceId?: string | null;
      readonly nodeId?: string | null;
      readonly path: string;
    };
    result: { readonly usageCount: number };
  };
  'ocr:text-delete': { arg: ById; result: ServiceReply };
  'ocr:recognize-local': { arg: { readonly path: string }; result: LocalRecognition };
}

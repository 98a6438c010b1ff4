import type { OcrRequests } from '../../../common/channels/ocr';
import { type Handlers, num, str } from '../channels';
import type { AppContext } from '../context';
import { pickFields } from '../fields';
import { recognizeLocal } from '../text-recognition';

export function ocrHandlers(ctx: AppContext): Handlers<keyof OcrRequests> {
  return {
    'ocr:recognize-local': (arg) => recognizeLocal(ctx.api, str(arg.path)),
    'ocr:texts': (arg) => {
      const { category, q } = pickFields(arg, { category: 'string', q: 'string' });
      return ctx.api.ocrTexts(num(arg.page, 1), num(arg.pageSize, 20), category, q);
    },
    'ocr:text-get': (arg) => ctx.api.ocrText(str(arg.id)),
    'ocr:text-update': (arg) =>
      ctx.api.updateOcrText(
        str(arg.id),
        pickFields(arg, { textContent: 'string', sourceName: 'string', category: 'string' }),
      ),
    'ocr:text-categories': () => ctx.api.ocrTextCategories(),
    'ocr:text-use': (arg) => {
      const { workspaceId = null, nodeId = null } = pickFields(arg, {
        workspaceId: 'string',
        nodeId: 'string',
      });
      return ctx.api.useOcrText(str(arg.id), { workspaceId, nodeId, path: str(arg.path) });
    },
    'ocr:text-delete': (arg) => ctx.api.deleteOcrText(str(arg.id)),
  };
}

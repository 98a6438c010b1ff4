import type { ItemList, Ok } from '../records/shared';
import type { PickedManuscripts, ShelfAdded, ShelfEntry, ShelfFolder, ShelfText } from '../records/shelf';
import type { ById, InWorkspace, NoArg } from './table';

export interface ShelfRequests {
  'shelf:list': { arg: NoArg; result: ItemList<ShelfEntry> };
  'shelf:add-workspace': {
    arg: InWorkspace & {
      readonly kind: 'workspace-file' | 'workspace-dir';
      readonly path: string;
      readonly nodeId?: string;
      readonly title?: string;
      readonly size?: number;
    };
    result: ShelfEntry;
  };
  'shelf:pick-local': {
    arg: { readonly showWindow?: boolean } | undefined;
    result: ShelfAdded & { readonly canceled: boolean };
  };
  'shelf:browse-local':
    | {
        arg: { readonly action: 'open' };
        result: { readonly canceled: true } | (ShelfFolder & { readonly canceled: false });
      }
    | {
        arg: ById & { readonly action: 'list'; readonly path?: string; readonly query?: string };
        result: ShelfFolder;
      }
    | { arg: ById & { readonly action: 'add'; readonly path: string }; result: ShelfEntry }
    | { arg: ById & { readonly action: 'close' }; result: { readonly closed: true } };
  'shelf:import-mobile': {
    arg: InWorkspace & { readonly id: string; readonly title: string; readonly count: number };
    result: ById;
  };
  'shelf:rename': { arg: ById & { readonly title: string }; result: Ok };
  'shelf:remove': { arg: ById; result: { readonly removed: boolean } };
  'shelf:read': { arg: ById; result: ShelfText };
  'import:pick-files': { arg: NoArg; result: PickedManuscripts };
}

import type { DesktopAgentInfo } from '../records/provider';
import type { Ok, SavedFile } from '../records/shared';
import type {
  BindingRecord,
  CloudStoragePolicy,
  FolderPrescan,
  ScanCounts,
  ShortBinding,
  StorageMode,
  WorkspaceDto,
  WorkspaceListItem,
  WorkspacePatch,
  WorkspaceStats,
} from '../records/workspace';
import type { ById, InWorkspace, NoArg } from './table';

export interface WorkspaceRequests {
  'workspace:list': { arg: NoArg; result: readonly WorkspaceListItem[] };
  'workspace:create': {
    arg: {
      readonly name: string;
      readonly description?: string;
      readonly storageMode?: StorageMode;
      readonly cloudConsentVersion?: string;
    };
    result: WorkspaceDto;
  };
  'workspace:update': { arg: ById & { readonly patch: WorkspacePatch }; result: WorkspaceDto };
  'workspace:delete': { arg: ById; result: Ok };
  'workspace:stats': { arg: ById; result: WorkspaceStats };
  'workspace:desktop-agent': { arg: InWorkspace; result: DesktopAgentInfo };
  'cloud:export': { arg: InWorkspace; result: SavedFile };
  'cloud:policy': { arg: NoArg; result: CloudStoragePolicy };
}

export interface BindingRequests {
  'binding:pick-folder': { arg: NoArg; result: { readonly canceled: boolean; readonly path: string | null } };
  'binding:prescan': { arg: InWorkspace & { readonly localPath: string }; result: FolderPrescan };
  'binding:create': {
    arg: InWorkspace & { readonly localPath: string };
    result: Ok & { readonly scan: ScanCounts };
  };
  'binding:list': {
    arg: NoArg;
    result: { readonly bindings: Readonly<Record<string, BindingRecord>>; readonly deviceId: string };
  };
  'binding:remove': { arg: InWorkspace; result: Ok };
  /** Answers a folder once: the core forgets it. */
  'binding:consume-pending': { arg: NoArg; result: { readonly path: string | null } };
  'binding:create-short': { arg: InWorkspace & { readonly title: string }; result: ShortBinding };
}

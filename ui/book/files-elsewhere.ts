import { type AppState, useApp } from '../state/app-store';

const inCloud =
  (workspaceId: string) =>
  ({ workspaces }: Pick<AppState, 'workspaces'>): boolean =>
    workspaces.find(({ id }) => id === workspaceId)?.storageMode === 'cloud';

export const isInCloud = (workspaceId: string): boolean => inCloud(workspaceId)(useApp.getState());

/** The same for what is drawn: the list of spaces may come later. */
export const useInCloud = (workspaceId: string): boolean => useApp(inCloud(workspaceId));

/** Where the files are of a book that this computer does not have: a book in the cloud has no hosting computer. */
export const filesElsewhere = (workspaceId: string, what = '文件'): string =>
  what + (isInCloud(workspaceId) ? '在云空间里' : '在另一台电脑上');

/** The same as a whole sentence, for a place that would show what they hold. */
export function notReadHere(workspaceId: string): string {
  const why = isInCloud(workspaceId) ? '这里暂不从云空间读取' : '只能在托管它的电脑上看';
  return `这本书的${filesElsewhere(workspaceId)}，${why}`;
}

import { useApp } from '../state/app-store';

/** Where the files are of a book that this computer does not have: a book in the cloud has no hosting computer. */
export function filesElsewhere(workspaceId: string, what = '文件'): string {
  const workspace = useApp.getState().workspaces.find(({ id }) => id === workspaceId);
  return what + (workspace?.storageMode === 'cloud' ? '在云空间里' : '在另一台电脑上');
}

/** The same as a whole sentence, for a place that would show what they hold. */
export function notReadHere(workspaceId: string): string {
  const where = filesElsewhere(workspaceId);
  const why = where.includes('云空间') ? '这里暂不从云空间读取' : '只能在托管它的电脑上看';
  return `这本书的${where}，${why}`;
}

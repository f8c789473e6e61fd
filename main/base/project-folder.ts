import { nothingDoneError } from '../../contracts/errors.ts';
import { isFolder } from './is-folder.ts';

export const missingFolderMessage = (path: string) => `项目文件夹不存在或不可读取：${path}`;

/** Work in a freshly created, empty folder would report that nothing has changed, so a missing one is refused. */
export async function requireProjectFolder(path: string): Promise<void> {
  if (!(await isFolder(path))) throw nothingDoneError(missingFolderMessage(path));
}

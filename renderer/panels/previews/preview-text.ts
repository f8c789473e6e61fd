import type { WorkspaceFileFacts } from '../../../contracts/workspace.ts';

export const MAX_PREVIEW_CHARACTERS = 200_000;
export const LARGE_FILE_NOTE = '文件较大，仅显示前 2 MB';

/** ".csv" reads "CSV". Empty for a file without an extension. */
export function extensionLabel({ extension = '' }: Partial<Pick<WorkspaceFileFacts, 'extension'>>): string {
  return extension.replace(/^\./, '').toUpperCase();
}

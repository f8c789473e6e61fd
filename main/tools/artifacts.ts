import { posix } from 'node:path';
import { attachmentKind, shapefilePartExtensions } from '../../contracts/file-types.ts';
import type { ArtifactType } from '../../contracts/task.ts';
import type { ArtifactDraft } from '../../contracts/tools.ts';

/** Besides vector and raster data, which are maps. Every other file counts as text. */
const EXTENSIONS_BY_TYPE: [ArtifactType, string[]][] = [
  ['map', ['.qgz', '.mxd', ...shapefilePartExtensions]],
  ['document', ['.doc', '.docx', '.rtf', '.odt']],
  ['spreadsheet', ['.csv', '.tsv', '.xls', '.xlsx', '.ods']],
  ['presentation', ['.ppt', '.pptx', '.odp']],
  ['figure', ['.png', '.jpg', '.jpeg', '.svg', '.pdf']],
];

export function artifactType(path: string): ArtifactType {
  if (['vector', 'raster'].includes(attachmentKind(path))) return 'map';
  const extension = posix.extname(path).toLowerCase();
  return EXTENSIONS_BY_TYPE.find(([, extensions]) => extensions.includes(extension))?.[0] ?? 'markdown';
}

/** `path` is the workspace-relative path that the writer returned. */
export function artifactDraft(path: string, type = artifactType(path), name = posix.basename(path)): ArtifactDraft {
  return { name, path, type };
}

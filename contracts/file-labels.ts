/*
 * Finds the Chinese label for an artifact or an attachment kind; for artifacts, certain file
 * extensions count before the type.
 */
import type { ArtifactType, AttachmentKind, TaskArtifact } from './task.ts';

const artifactTypeLabels: Record<ArtifactType, string> = {
  markdown: '文本成果',
  document: 'Word 文档',
  spreadsheet: 'Excel 工作簿',
  presentation: 'PowerPoint 演示稿',
  figure: '科研图件',
  map: '地理空间成果',
};

const fileLabels: [RegExp, string][] = [
  [/\.(ris|bib)$/i, '文献题录'],
  [/\.(csv|tsv)$/i, '数据表'],
];

export function artifactTypeLabel({ name, type }: Pick<TaskArtifact, 'name' | 'type'>): string {
  // "refs.bib" gives 文献题录 whatever its type; "notes.md" matches no pattern and takes its type's
  // label.
  return fileLabels.find(([pattern]) => pattern.test(name))?.[1] ?? artifactTypeLabels[type];
}

export const attachmentKindLabels: Record<AttachmentKind, string> = {
  document: '文档',
  spreadsheet: '工作簿',
  image: '图片',
  raster: '栅格数据',
  vector: '矢量数据',
  data: '数据表',
  other: '文件',
};

export const documentFormatLabels = {
  pdf: 'PDF 文档',
  docx: 'Word 文档',
  xlsx: 'Excel 工作簿',
  pptx: 'PowerPoint 演示文稿',
} as const;

/** A statistic that is not listed shows under its own key. */
export const documentMetricLabels: Partial<Record<string, string>> = {
  pages: '页面',
  outline: '书签目录',
  attachments: '嵌入附件',
  paragraphs: '段落',
  headings: '标题',
  tables: '表格',
  tableRows: '表格行',
  images: '图片',
  equations: '公式',
  comments: '批注',
  trackedInsertions: '插入修订',
  trackedDeletions: '删除修订',
  headers: '页眉',
  footers: '页脚',
  sheets: '工作表',
  selectedSheets: '已读取工作表',
  sharedStrings: '共享字符串',
  definedNames: '定义名称',
  tableParts: '结构化表',
  chartParts: '图表',
  pivotTables: '数据透视表',
  mediaFiles: '媒体文件',
  slides: '幻灯片',
  embeddedObjects: '嵌入对象',
  externalLinks: '外部链接',
  macros: '宏',
};

export function documentMetricCount(structure: Readonly<Record<string, unknown>>, key: string): number {
  const value = structure[key];
  if (Array.isArray(value)) return value.length;
  return typeof value === 'number' || typeof value === 'boolean' ? Number(value) : 0;
}

/** Previewed as spatial data for a GIS application rather than as an unknown file. */
export const gisFileExtensions: ReadonlySet<string> = new Set(
  '.tif .tiff .shp .gpkg .gdb .kml .kmz .nc .grib .grb .img .las .laz'.split(' '),
);

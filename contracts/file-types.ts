// What a file's extension says about it. Extensions are lower case and carry their dot.

import type { AttachmentKind } from './task.ts';

const extensions = (list: string): ReadonlySet<string> => new Set(list.split(/\s+/));

/** Always treated as text, whatever the bytes. */
export const textExtensions = extensions(
  `.txt .md .mdx .csv .tsv .json .jsonl .geojson .xml .html .htm .css .scss .less .js .jsx .ts .tsx .mjs .cjs .py .r
  .rmd .qmd .sql .yml .yaml .toml .ini .cfg .conf .env .gitignore .tex .bib .sh .ps1 .bat .cmd .c .h .cpp .hpp .java
  .go .rs .vue .svelte .wkt .prj .cpg .log`,
);

/** The images that a preview shows inline. */
export const imageMimeTypes: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.bmp': 'image/bmp',
  '.svg': 'image/svg+xml',
};

export const languageByExtension: Readonly<Record<string, string>> = {
  '.md': 'markdown',
  '.mdx': 'markdown',
  '.json': 'json',
  '.jsonl': 'json',
  '.geojson': 'json',
  '.js': 'javascript',
  '.jsx': 'javascript',
  '.mjs': 'javascript',
  '.cjs': 'javascript',
  '.ts': 'typescript',
  '.tsx': 'typescript',
  '.py': 'python',
  '.r': 'r',
  '.rmd': 'r',
  '.sql': 'sql',
  '.html': 'html',
  '.htm': 'html',
  '.css': 'css',
  '.scss': 'scss',
  '.xml': 'xml',
  '.yml': 'yaml',
  '.yaml': 'yaml',
  '.toml': 'toml',
  '.tex': 'latex',
  '.bib': 'bibtex',
  '.ps1': 'powershell',
  '.sh': 'shell',
  '.csv': 'csv',
  '.tsv': 'tsv',
};

/** What the document reader opens. */
export const documentExtensions = extensions('.pdf .docx .xlsx .xlsm .pptx');

/** The images that OCR reads. */
export const supportedImageExtensions = extensions('.png .jpg .jpeg .webp .bmp');

export const attachmentKindExtensions: readonly (readonly [AttachmentKind, ReadonlySet<string>])[] = [
  ['document', extensions('.pdf .doc .docx .rtf .txt .md')],
  ['spreadsheet', extensions('.xls .xlsx .xlsm .ods')],
  ['image', extensions('.png .jpg .jpeg .webp .gif .bmp')],
  ['raster', extensions('.tif .tiff .img .jp2 .vrt .nc .hdf .h5')],
  ['vector', extensions('.shp .geojson .gpkg .kml .kmz .gdb')],
  ['data', extensions('.csv .tsv .json .jsonl .parquet .sav .dta')],
];

/** What belongs to a .shp and says nothing without it. */
export const shapefilePartExtensions = extensions('.shx .dbf .prj .cpg');

/** Every extension that previews or attachments know. */
export const knownFileExtensions: ReadonlySet<string> = new Set([
  ...textExtensions,
  ...Object.keys(imageMimeTypes),
  ...documentExtensions,
  ...attachmentKindExtensions.flatMap(([, known]) => [...known]),
]);

/** The last extension of a path's last segment, lower-cased; a name such as ".env" has none. */
export function fileExtension(path: string): string {
  const name = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
  const dot = name.lastIndexOf('.');
  return dot > 0 && name !== '..' ? name.slice(dot).toLowerCase() : '';
}

export function attachmentKind(filePath: string): AttachmentKind {
  const extension = fileExtension(filePath);
  return attachmentKindExtensions.find(([, known]) => known.has(extension))?.[0] ?? 'other';
}

const [KIB, MIB, GIB] = [1024, 1024 ** 2, 1024 ** 3];

export function attachmentSizeLabel(bytes: number): string {
  if (bytes < KIB) return `${bytes} B`;
  if (bytes < MIB) return `${Math.ceil(bytes / KIB)} KB`;
  const [size, unit] = bytes < GIB ? [bytes / MIB, 'MB'] : [bytes / GIB, 'GB'];
  return `${size.toFixed(size < 10 ? 1 : 0)} ${unit}`;
}

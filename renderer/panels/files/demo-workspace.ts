// The sample project of a page without the desktop: a fertilisation field trial.

import type { DesktopBridge } from '../../../contracts/bridge.ts';
import type {
  DocumentFacts,
  WorkspaceEntry,
  WorkspaceFileFacts,
  WorkspacePreview,
} from '../../../contracts/workspace.ts';
import { baseName, fileExtension, parentPath } from '../../kit/kit.ts';

/**
 * One fixed time for all sample entries keeps them the same on each load.
 */
const modifiedAt = '2024-10-12T01:30:00.000Z';
/**
 * Shared by the outline, the spreadsheet and the report, so the three agree. Changing its rows or
 * columns also means changing the cell and row counts given below.
 */
const yieldTable =
  '| 处理 | 施氮量 kg/hm² | 产量 t/hm² |\n|---|---|---|\n| N0 | 0 | 5.12 |\n| N1 | 120 | 7.46 |\n| N2 | 240 | 7.81 |';
/**
 * The bars stand on y = 270 at about 30 units per t/hm²: 5.12 gives a height of 154 (270 − 116),
 * 7.46 gives 224 and 7.81 gives 234. New yields in the table need new bars here.
 */
const yieldChart =
  '<svg xmlns="http://www.w3.org/2000/svg" width="480" height="300"><path d="M40 20v250h420" fill="none" stroke="gray"/>' +
  '<path d="M90 270V116h70v154zm120 0V46h70v224zm120 0V36h70v234z" fill="seagreen"/></svg>';
/**
 * One point per treatment, each 0.001 degrees further east: A-01 lies at 116.4, A-02 at 116.401
 * and A-03 at 116.402.
 */
const plots = ['N0', 'N1', 'N2'].map((treatment, index) => ({
  type: 'Feature',
  properties: { 小区: `A-0${index + 1}`, 处理: treatment },
  geometry: { type: 'Point', coordinates: [116.4 + index / 1000, 35.2] },
}));
/**
 * Used for both the PDF and the report, which fits because each declares two items, pages in one
 * and paragraphs in the other.
 */
const extractedRange = { start: 1, end: 2 };

/**
 * Name and extension are derived from the path, so a sample can't contradict itself. The size is a
 * stated figure, not measured from the content.
 */
function factsOf(path: string, size: number): WorkspaceFileFacts {
  return { name: baseName(path), path, size, modifiedAt, extension: `.${fileExtension(path)}` };
}

function textFile(path: string, size: number, language: string, content: string): WorkspacePreview {
  return { ...factsOf(path, size), kind: 'text', language, content, truncated: false };
}

function documentFile(
  path: string,
  size: number,
  content: string,
  facts: Omit<DocumentFacts, 'warnings' | 'limitations'>,
): WorkspacePreview {
  // Documents travel as text previews with these extra facts; the added limitation tells the user
  // that the content is an example.
  const document = { ...facts, warnings: [], limitations: ['这是示例内容；桌面版读取真实文件。'] };
  return { ...factsOf(path, size), kind: 'text', language: facts.format, content, truncated: false, document };
}

/**
 * The sheet's figures follow from yieldTable: a header and three treatments make 4 rows, times 3
 * columns makes 12 filled cells, of which 6 are text (three headings, N0 to N2).
 */
const files: WorkspacePreview[] = [
  textFile(
    '研究提纲.md',
    1_840,
    'markdown',
    `# 冬小麦氮肥用量试验\n\n## 试验设计\n\n三个施氮水平，随机区组，四次重复。\n\n## 产量\n\n${yieldTable}`,
  ),
  documentFile('资料/施肥技术规程.pdf', 482_300, '## 第 1 页\n\n基肥与追肥按 5:5 分配，追肥在拔节期施入。', {
    format: 'pdf',
    itemCount: 2,
    itemLabel: '页',
    structure: {
      pages: [1, 2].map((pageNumber) => ({
        pageNumber,
        widthPoints: 595,
        heightPoints: 842,
        rotation: 0,
        characters: 640,
        annotationTypes: {},
      })),
      extractedRange,
      outline: [{ title: '施肥原则', depth: 0 }],
      attachments: [],
      metadata: { info: {} },
    },
  }),
  documentFile('数据/小区产量.xlsx', 24_600, `## 工作表：产量\n\n${yieldTable}`, {
    format: 'xlsx',
    itemCount: 1,
    itemLabel: '工作表',
    structure: {
      sheets: [
        {
          name: '产量',
          state: 'visible',
          nonEmptyCells: 12,
          formulaCells: 0,
          maxRow: 4,
          maxColumn: 3,
          mergedRanges: [],
          styleIndexes: [],
          tableReferences: 0,
          drawingReferences: 0,
        },
      ],
      selectedSheets: ['产量'],
      sharedStrings: 6,
      definedNames: 0,
      externalLinks: 0,
      macros: false,
      tableParts: 0,
      chartParts: 0,
      pivotTables: 0,
      mediaFiles: 0,
    },
  }),
  textFile(
    '数据/小区位置.geojson',
    3_200,
    'json',
    JSON.stringify({ type: 'FeatureCollection', features: plots }, undefined, 2),
  ),
  { ...factsOf('数据/拔节期NDVI.tif', 18_400_000), kind: 'binary', message: '' },
  documentFile('成果/试验报告.docx', 96_800, `# 试验报告\n\n${yieldTable}`, {
    format: 'docx',
    itemCount: 2,
    itemLabel: '段落',
    structure: {
      paragraphs: 2,
      extractedRange,
      headings: 1,
      tables: 1,
      tableRows: 4,
      images: 0,
      equations: 0,
      pageBreaks: 0,
      trackedInsertions: 0,
      trackedDeletions: 0,
      comments: 0,
      headers: 0,
      footers: 0,
      embeddedObjects: 0,
    },
  }),
  {
    ...factsOf('成果/产量对比.png', 58_200),
    kind: 'image',
    dataUrl: `data:image/svg+xml,${encodeURIComponent(yieldChart)}`,
    sha256: '',
  },
];

/**
 * Files are listed from the samples above, but folders by hand. A sample in a new folder needs a
 * folder entry here too, or browsing can't reach it.
 */
const entries: WorkspaceEntry[] = [
  ...['成果', '数据', '资料'].map(
    (name): WorkspaceEntry => ({ name, path: name, type: 'directory', modifiedAt, hasChildren: true, hidden: false }),
  ),
  ...files.map(({ path, size }): WorkspaceEntry => ({ ...factsOf(path, size), type: 'file', hidden: false })),
];

export const demoWorkspace: Pick<
  DesktopBridge,
  'getWorkspaceInfo' | 'listWorkspaceFiles' | 'searchWorkspace' | 'readWorkspaceFile'
> = {
  // The count of 4 is what the root holds: three folders and the outline.
  getWorkspaceInfo: async () => ({
    name: '施肥田间试验',
    path: '',
    itemCount: 4,
    isGitRepository: false,
    writable: false,
  }),
  // Returns direct children only, so "数据" yields its three files. An unknown folder gives an empty
  // list, not an error.
  listWorkspaceFiles: async (folder = '.') => entries.filter(({ path }) => parentPath(path) === folder),
  // Looks at names alone, ignoring case, and matches folders as well: "产量" finds the spreadsheet
  // and the chart, though other files contain the word in their text.
  searchWorkspace: async (query) =>
    entries
      .filter(({ name }) => name.toLowerCase().includes(query.toLowerCase()))
      .map(({ name, path, type }) => ({ name, path, type, matchKind: 'name' })),
  readWorkspaceFile: async (path) => {
    // Only files are searched, so a folder's path is rejected just like an unknown one.
    const file = files.find((candidate) => candidate.path === path);
    if (!file) throw new Error('目标不是文件。');
    return file;
  },
};

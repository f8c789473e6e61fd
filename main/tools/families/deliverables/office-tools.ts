/*
 * Declares the tools that write DOCX, XLSX and PPTX files. Each pairs a parameter schema and a
 * description for the model with an engine function, while deliverableTool does the shared work of
 * resolving the path, tracking the write and composing the answer. The engine's result then goes
 * two ways: report picks what the model reads, and counts fills the brackets in the activity's
 * detail.
 */
import {
  createAcademicPresentation,
  createDataWorkbook,
  createProfessionalDocument,
} from '../../../outputs/office-files.ts';
import { anyOfTypes, flag, integer, list, objectSchema, text } from '../../schema.ts';
import { deliverableTool, targetPath } from './deliverable-tool.ts';

/**
 * Only the content is required, so a section may come without heading or level.
 */
const section = objectSchema(
  {
    heading: text(),
    level: { ...integer(), enum: [1, 2, 3] },
    content: text('该节的完整正文，可用换行、- 列表和 Markdown 表格'),
  },
  ['content'],
);

/**
 * The engine holds the limit of 1 to 80 sections as well: it refuses an empty list before anything
 * is written.
 */
export const documentTool = deliverableTool({
  name: 'create_professional_document',
  description:
    '生成可在 Word 或 WPS 中继续编辑的真实 DOCX，适用于论文稿件、开题报告、试验方案、专业报告和毕业论文。正文必须具体、完整，不得编造参考文献。正文是纯文本：每行一段，以“- ”或“1. ”开头的行成为列表项，Markdown 表格成为 Word 表格（表题写在表前单独一行），其他 Markdown 标记不会被解析。一页约容纳两个小节、300 字和一张小表。已有的文件会整个重写，不保留原来的版式、页眉和图片；用户只想改其中几处文字时，用 run_workspace_command 运行脚本，直接替换文件里的这些文字，并在 files 中写明该文件。',
  parameters: objectSchema(
    {
      path: targetPath('.docx'),
      title: text('文档标题'),
      subtitle: text('可选副标题'),
      author: text('可选作者或团队'),
      sections: list(section, undefined, { minItems: 1, maxItems: 80 }),
      references: list(text(), '可选、已经核验的参考文献列表', { maxItems: 500 }),
    },
    ['path', 'title', 'sections'],
  ),
  noun: '专业文档',
  type: 'document',
  create: createProfessionalDocument,
  // Here sections is the number from the engine's result, not the list that was passed in.
  report: ({ sections }) => ({ sections, format: 'DOCX', editable: true }),
  counts: ({ sections }) => `${sections} 节`,
});

/**
 * A cell keeps its JSON type. Null stands for a missing value, which is why it is among the
 * allowed types.
 */
const sheet = objectSchema(
  {
    name: text(),
    columns: list(text()),
    rows: list(list(anyOfTypes(['string', 'number', 'boolean', 'null']))),
    freezeHeader: flag(),
  },
  ['name', 'rows'],
);

export const workbookTool = deliverableTool({
  name: 'create_data_workbook',
  description:
    '生成可在 Excel 或 WPS 中继续编辑的真实 XLSX 工作簿，适用于试验设计表、采样记录、施肥核算、统计结果和空间属性表。数值类型与单位字段按传入的原样保留：数值请传数字，缺失值请传 null。公式不会计算，请传入算好的数值。',
  parameters: objectSchema(
    {
      path: targetPath('.xlsx'),
      title: text('可选工作簿标题'),
      sheets: list(sheet, undefined, { minItems: 1, maxItems: 30 }),
    },
    ['path', 'sheets'],
  ),
  noun: '数据工作簿',
  type: 'spreadsheet',
  create: createDataWorkbook,
  report: ({ sheets, rows }) => ({ sheets, rows, format: 'XLSX', editable: true }),
  counts: ({ sheets, rows }) => `${sheets} 个工作表，${rows} 行`,
});

/**
 * Bullets and the left and right lists are alternatives, but the schema accepts them together.
 * Only the tool's description tells the model that two columns suppress the single one.
 */
const slide = objectSchema(
  {
    title: text(),
    subtitle: text(),
    bullets: list(text()),
    leftTitle: text(),
    leftBullets: list(text()),
    rightTitle: text(),
    rightBullets: list(text()),
    sourceNote: text('数据或文献的出处；“来源：”二字会自动加在前面'),
  },
  ['title'],
);

export const presentationTool = deliverableTool({
  name: 'create_academic_presentation',
  description: [
    '生成可在 PowerPoint 或 WPS 中继续编辑的真实 16:9 PPTX 学术演示稿，适用于组会、开题答辩、学位答辩、论文与项目汇报。每页应有明确结论，来源写入 sourceNote 单独标注。',
    '第一页是标题页，只显示标题和副标题，不显示要点。其余各页要么是单栏 bullets（最多 18 条），要么是双栏 leftBullets 与 rightBullets（每栏最多 12 条，此时不显示 bullets）；它们的 subtitle 只在没有任何要点列表时显示。',
    '文字不会自动缩小：标题宜在 25 字以内，单栏约容纳 15 行、每行 45 个汉字，双栏每栏约 15 行、每行 24 个汉字，更多内容请分页。不支持表格；要点中的 Markdown 表格会按原文显示。有要点未能显示时，结果中的 notShown 会列出这些页码。',
    '已有的文件会整个重写，不保留原来的版式、图片和图表；用户只想改其中几处时，用 run_workspace_command 运行脚本修改，并在 files 中写明该文件。',
  ].join(''),
  parameters: objectSchema(
    {
      path: targetPath('.pptx'),
      title: text('演示文稿标题'),
      author: text(),
      affiliation: text(),
      slides: list(slide, undefined, { minItems: 1, maxItems: 80 }),
    },
    ['path', 'title', 'slides'],
  ),
  noun: '学术演示稿',
  type: 'presentation',
  create: createAcademicPresentation,
  // Spreading false adds no key, so notShown appears only when some page lost bullets. A title
  // page with bullets gives "notShown":[1].
  report: ({ slides, notShown }) => ({
    slides,
    format: 'PPTX',
    editable: true,
    ...(notShown.length > 0 && { notShown }),
  }),
  counts: ({ slides }) => `${slides} 页`,
});

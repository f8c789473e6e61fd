/*
 * Declares the two tools that draw SVG files, a scientific figure and an academic poster. The
 * nested schemas come first and are built into the parameters of each tool; deliverableTool then
 * runs the engine and records the write. Because these engines return the text of the drawing, the
 * change is kept as a text diff, unlike that of the office files.
 */
import { createAcademicPoster, createScientificFigure } from '../../../outputs/scientific-outputs.ts';
import { anyOfTypes, choice, integer, list, number, objectSchema, text } from '../../schema.ts';
import { deliverableTool, targetPath } from './deliverable-tool.ts';

/**
 * A string x serves as a category, a number as a position. Since y is required and must be a
 * number, a missing measurement is expressed by leaving the whole point out.
 */
const point = objectSchema(
  { x: anyOfTypes(['number', 'string']), y: number(), error: number(undefined, { minimum: 0 }) },
  ['x', 'y'],
);

/**
 * With the limit of 12 series below, the schema lets one figure carry up to 12 × 20,000 = 240,000
 * points.
 */
const series = objectSchema(
  { name: text(), color: text('可选 #RRGGBB'), points: list(point, undefined, { minItems: 1, maxItems: 20_000 }) },
  ['name', 'points'],
);

export const figureTool = deliverableTool({
  name: 'create_scientific_figure',
  description:
    '依据明确的核心结论和真实数据生成可编辑的 SVG 科研图，支持折线图、散点图和分组柱状图，可带误差线、样本量说明与源数据说明；图题（title）和核心结论（conclusion）都会印在图上，结论作为副标题。不得编造数据、统计量或误差定义；缺测的数据点请省略，不要填 0。',
  parameters: objectSchema(
    {
      path: targetPath('.svg'),
      title: text('简洁、陈述性的图题'),
      conclusion: text('图需要支撑的一句话核心结论'),
      chartType: choice(['line', 'scatter', 'bar']),
      xLabel: text('横轴名称及单位'),
      yLabel: text('纵轴名称及单位'),
      series: list(series, undefined, { minItems: 1, maxItems: 12 }),
      caption: text('简短图注，不得包含无法核验的结论'),
      errorBarDefinition: text('如 mean ± SE；使用误差线时应填写'),
      sampleSizeNote: text('如 n=4 independent field replicates'),
      sourceDataNote: text('源数据文件、工作表或表名'),
      width: integer('画布宽度；字号固定，因此要放大图中文字时，用较小的宽高重新生成', { minimum: 720, maximum: 2400 }),
      height: integer(undefined, { minimum: 520, maximum: 1800 }),
    },
    ['path', 'title', 'conclusion', 'chartType', 'xLabel', 'yLabel', 'series'],
  ),
  noun: '科研图',
  type: 'figure',
  create: createScientificFigure,
  // These are counts from the engine's result; the parameter series shadows the schema constant of
  // the same name. The trial figure gives 2 series and 8 points.
  report: ({ series, points }) => ({ format: 'SVG', editable: true, series, points }),
  counts: ({ series, points }) => `${series} 个系列，${points} 个数据点`,
});

/**
 * Shared by the single figure of a section and the entries of its figures list, so both forms keep
 * the same range.
 */
const heightRatio = number(undefined, { minimum: 0.25, maximum: 1.2 });
const upToThree = (description: string) => integer(description, { minimum: 1, maximum: 3 });

const posterFigure = objectSchema({ path: text(), caption: text('不得编造统计量、显著性或来源'), heightRatio }, [
  'path',
]);

/**
 * A section can name its figures in two ways: the three single-figure fields kept for
 * compatibility, or the figures list with up to 8 entries. Only the heading is required here, yet
 * the tool's description warns that a section without content is refused.
 */
const posterSection = objectSchema(
  {
    heading: text(),
    body: text(),
    bullets: list(text(), undefined, { maxItems: 30 }),
    figurePath: text('兼容字段：单个 SVG/PNG/JPEG/WebP/GIF/BMP 图件路径'),
    figureCaption: text('兼容字段：单个图件的精确图注'),
    figureHeightRatio: heightRatio,
    figures: list(posterFigure, undefined, { maxItems: 8 }),
    figureColumns: upToThree('本板块图件阵列的列数'),
    columnSpan: upToThree('板块跨越的海报栏数；摘要通常跨满全宽'),
    column: upToThree('可选，明确板块从第几栏开始'),
    emphasis: choice(['standard', 'result', 'conclusion']),
  },
  ['heading'],
);

export const posterTool = deliverableTool({
  name: 'create_academic_poster',
  description: [
    '生成适合正式印刷的 A0 或 A1 可编辑 SVG 学术海报，由带机构标识的标题区、核心发现、多栏证据板块、图件阵列、结论和完整参考文献组成。提供的图件、数据、图注与标识原样嵌入；没有内容的占位板块会被拒绝，超出容量的文字也会被拒绝而不是缩小或截断。',
    '图件与标识必须已在项目空间内，每个不超过 4 MB；位于别处的附件须请用户先放入项目。matplotlib 和 ggplot2 的图请保存为 PNG：它们的 savefig("x.svg") 与 ggsave("x.svg")（svglite）无法通过安全校验。',
  ].join(''),
  parameters: objectSchema(
    {
      path: targetPath('.svg'),
      title: text(),
      authors: text(),
      affiliation: text(),
      keyMessage: text('海报最重要的一句话发现或方案结论'),
      orientation: choice(['portrait', 'landscape']),
      pageMode: choice(['fit', 'a-series'], 'fit 按内容收紧画布；a-series 固定 A 系列纵横比，正式印刷时使用'),
      pageSize: choice(['A0', 'A1'], '正式印刷页面，默认 A0'),
      theme: choice(['forest', 'ocean', 'earth'], '克制的农业绿、科研蓝或土壤棕配色'),
      density: choice(['dense', 'balanced'], 'dense 为中文科研成果墙报的高信息密度；balanced 留出更多空白'),
      logoPaths: list(text(), '可选，项目空间内经核验的校徽、实验室或机构标识；只做确定性嵌入，不重绘', {
        maxItems: 4,
      }),
      sections: list(posterSection, undefined, { minItems: 1, maxItems: 12 }),
      references: list(text(), undefined, { maxItems: 30 }),
      contact: text(),
      footer: text(),
    },
    ['path', 'title', 'sections'],
  ),
  noun: '学术海报',
  type: 'figure',
  create: createAcademicPoster,
  // Layout values come from the result and not from the arguments, so the model learns what was
  // drawn. A call with the orientation "wide" reports portrait, along with the width and height
  // that the page finally got.
  report: ({ sections, orientation, width, height, pageMode, pageSize, template }) => ({
    format: 'SVG',
    editable: true,
    sections,
    orientation,
    width,
    height,
    pageMode,
    pageSize,
    template,
  }),
  counts: ({ sections, orientation }) => `${sections} 个内容板块，${orientation}`,
});

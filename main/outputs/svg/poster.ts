/*
 * Draws a whole poster as one SVG document and returns its bytes with the facts about it.
 * `drawPoster` checks the outline, measures header and foot, and gives the height left between
 * them to `PosterColumns`; then each section is read, measured, placed and drawn in turn. The
 * canvas height can depend on where the columns end, so background and foot are drawn only after
 * the last panel. Panels and header share one `embed`, which numbers the images and adds up their
 * size.
 */
import { listField, type OutputInput, type OutputJob, requireExtension, requireRecords, textField } from '../fields.ts';
import { PosterColumns } from './poster-columns.ts';
import { drawFoot, measureFoot } from './poster-foot.ts';
import { drawHeader, measureHeader, readLogoPaths } from './poster-header.ts';
import { type PosterPage, posterPage, UNITS_PER_MM } from './poster-page.ts';
import { drawPanel, measurePanel } from './poster-panel.ts';
import { readSection } from './poster-section-input.ts';
import { requirePosterSize, visualEmbedder } from './poster-visuals.ts';
import { svgDocument, svgRect } from './svg-elements.ts';

const TEMPLATE = 'research-wall-v2';
const MAX_SECTIONS = 12;
const MAX_REFERENCES = 30;

function readOutline(input: OutputInput) {
  requireExtension(input.path, '.svg', '学术海报');
  const title = textField(input, 'title');
  if (!title.trim()) throw new Error('学术海报必须有标题。');
  const sections = requireRecords(input, 'sections', MAX_SECTIONS, '学术海报需包含 1–12 个内容板块。');
  if (listField(input, 'references').length > MAX_REFERENCES) {
    throw new Error('海报参考文献最多支持 30 条；建议仅保留直接支撑结论的文献。');
  }
  return { title, sections, logos: readLogoPaths(input) };
}

/**
 * An 'a-series' page keeps its full height; any other shrinks to its content, down to a least
 * share. With a greatest height of 1000, a share of 0.6 and a need of 612.2, the result is 613.
 * Rounding the need up keeps the last fraction on the canvas.
 */
function canvasHeight({ pageMode, greatestHeight, leastHeightShare }: PosterPage, neededHeight: number): number {
  if (pageMode === 'a-series') return greatestHeight;
  return Math.max(Math.round(greatestHeight * leastHeightShare), Math.ceil(neededHeight));
}

export async function drawPoster({ root, input }: OutputJob) {
  const { title, sections, logos } = readOutline(input);
  const page = posterPage(input);
  const header = measureHeader(input, logos, page);
  const foot = measureFoot(input, page);
  // Used twice: taken off the greatest height to limit the columns, and added below them to get
  // the height needed.
  const belowSections = page.margin + foot.referencesHeight + foot.footerHeight;

  const embed = visualEmbedder(root);
  const columns = new PosterColumns(page, header.height + page.gap, page.greatestHeight - belowSections);
  const panels: string[] = [];
  // One section at a time, since places are given in order and `embed` must be able to stop before
  // later images are read.
  for (const [index, section] of sections.entries()) {
    const panel = measurePanel(readSection(section, index + 1, page.columns), page);
    panels.push(await drawPanel(panel, columns.place(panel), page, embed));
  }

  const { orientation, width, pageMode, pageSize } = page;
  const height = canvasHeight(page, columns.contentBottom + belowSections);
  const file = svgDocument({
    attributes: {
      width: `${width / UNITS_PER_MM}mm`,
      height: `${height / UNITS_PER_MM}mm`,
      viewBox: `0 0 ${width} ${height}`,
      role: 'img',
      'data-template': TEMPLATE,
    },
    title,
    description: `Editable ${pageSize} academic research poster with ${sections.length} evidence sections.`,
    fontFamily: 'Aptos,Arial,Microsoft YaHei,Noto Sans CJK SC,sans-serif',
    drawing: [
      svgRect({ x: 0, y: 0, width, height }, page.theme.paper),
      ...(await drawHeader(header, page, embed)),
      ...panels,
      ...drawFoot(foot, page, height),
    ],
  });
  // `embed` counted only the characters of images; this counts the bytes of the whole file, with
  // all texts and shapes.
  requirePosterSize(file.length);
  return { file, sections: sections.length, orientation, width, height, pageMode, pageSize, template: TEMPLATE };
}

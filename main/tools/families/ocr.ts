/*
 * Defines two tools over the offline OCR service: one reports whether it can run, the other
 * recognizes a document and has a transcript and an audit record written. For a document, prepare
 * settles the paths and reads the old contents, then run calls the service through trackedWrite
 * and builds the changes from old and new content. The model gets a shortened answer, while the
 * files hold the full text. Both tools fail through requireService if the host offers no such
 * service.
 */
import { OCR_PAGE_SEGMENTATIONS, OCR_PREPROCESSING, type OcrPage, type OcrResult } from '../../workspace/ocr.ts';
import { shownText } from '../activity-card.ts';
import { stringArgument } from '../arguments.ts';
import { artifactDraft } from '../artifacts.ts';
import { existingFile, textChange } from '../change-drafts.ts';
import { defineTool, requireService } from '../define-tool.ts';
import { choice, flag, integer, objectSchema, text } from '../schema.ts';
import { trackedChange, trackedWrite, workspaceRelativePath } from '../tracked-write.ts';

/**
 * A document of 9 pages yields 8 in the answer and pagesTruncated true.
 */
const MAX_REPORTED_PAGES = 8;
const MAX_PAGE_CHARS = 4_000;

const inspectOcrRuntime = defineTool({
  name: 'inspect_ocr_runtime',
  description:
    '检查随应用提供的离线中英文 OCR 运行环境，包括语言数据、PDF 页面渲染器和模型哈希。只查看本机资源，不上传任何内容，也不下载模型。处理扫描件之前应先调用，不要假定 OCR 可用。',
  parameters: objectSchema({}),
  card: () => ({
    label: '检查离线中英文 OCR',
    kind: 'verify',
    detail: '正在核对识别引擎、语言数据与 PDF 页面渲染器。',
  }),
  async run(_, { services }) {
    // requireService returns the function itself, which the last pair of parentheses calls.
    const snapshot = await requireService(services.inspectOcrRuntime, '当前运行环境未启用离线 OCR 检查服务。')();
    // The default text for error matters only if the engine is unavailable and gave no reason.
    const { available, engine, version, error = '离线 OCR 当前不可用。' } = snapshot;
    return {
      output: JSON.stringify(snapshot),
      label: '完成离线 OCR 环境检查',
      detail: available ? `${engine} ${version}；简体中文与 English 模型均在本机可用。` : error,
      kind: 'verify',
    };
  },
});

/**
 * A text of exactly 4,000 characters stays whole; one of 4,001 is cut and gets the notice.
 * characters is passed on as the service counted it, not recounted after the cut.
 */
function reportedPage({ pageNumber, method, confidence, characters, text }: OcrPage) {
  const shown =
    text.length > MAX_PAGE_CHARS
      ? `${text.slice(0, MAX_PAGE_CHARS)}\n[该页文本已截断；完整内容见 Markdown 成果]`
      : text;
  return { pageNumber, method, confidence, characters, text: shown };
}

/**
 * The files are reduced to path, size and kind, because their content would bring the full text
 * back into the answer.
 */
function recognitionOutput(result: OcrResult): string {
  return JSON.stringify({
    ok: true,
    source: result.source,
    engine: result.engine,
    totalPages: result.totalPages,
    selectedPages: result.selectedPages,
    ocrPages: result.ocrPages,
    embeddedTextPages: result.embeddedTextPages,
    meanConfidence: result.meanConfidence,
    pages: result.pages.slice(0, MAX_REPORTED_PAGES).map(reportedPage),
    pagesTruncated: result.pages.length > MAX_REPORTED_PAGES,
    warnings: result.warnings,
    limitations: result.limitations,
    files: result.files.map(({ path, bytes, kind }) => ({ path, bytes, kind })),
  });
}

/**
 * Compares with undefined, so a mean of 0 is still shown, as 0.0. Without a mean the clause is
 * dropped.
 */
function recognitionDetail({ pages, ocrPages, embeddedTextPages, meanConfidence }: OcrResult): string {
  const confidence = meanConfidence === undefined ? '' : `，OCR 平均置信度 ${meanConfidence.toFixed(1)}`;
  return `已处理 ${pages.length} 页（OCR ${ocrPages} 页、原生文本 ${embeddedTextPages} 页）${confidence}。`;
}

const ocrDocument = defineTool({
  name: 'ocr_document',
  description: [
    '对项目空间内的扫描 PDF 或 PNG、JPEG、WebP、BMP 图片执行离线中英文 OCR，同时写出可读的 Markdown 正文和可审计的 JSON 记录。已带有足够原生文本的 PDF 页面默认直接提取，只有扫描页才渲染识别。',
    '审计记录包含源文件 SHA-256、每页的识别方式、置信度、文本行与坐标。复杂表格、公式、多栏阅读顺序、手写内容和关键数字必须对照页面图像复核。',
    '只能读取项目空间内的文件：位于别处的附件不会被复制进来，须请用户先把它放入项目。两个成果文件请写入 ocr/ 目录，“文档视觉识读”面板只列出那里的文件。',
  ].join(''),
  parameters: objectSchema(
    {
      inputPath: text('PDF 或图片在项目空间内的相对路径'),
      outputPath: text('Markdown 正文的路径，必须以 .md 结尾，如 ocr/土壤检测报告.md'),
      auditPath: text('逐页审计记录的路径，必须以 .json 结尾，如 ocr/土壤检测报告.audit.json'),
      language: choice(['zh-en', 'zh', 'en'], '识别语言；中文文件用 zh，夹有的英文和单位也能识别；默认 zh-en'),
      startPage: integer('PDF 起始页，从 1 开始', { minimum: 1 }),
      endPage: integer('PDF 结束页（含该页）；单次最多 20 页', { minimum: 1 }),
      dpi: integer('扫描 PDF 页面的渲染分辨率，默认 200', { minimum: 144, maximum: 300 }),
      preprocess: choice(OCR_PREPROCESSING, '图像预处理，默认 grayscale；字迹浅淡的扫描件用 high-contrast'),
      pageSegmentation: choice(OCR_PAGE_SEGMENTATIONS, '版面假设；正文用 single-column，零散标签用 sparse'),
      forceOcr: flag('即使 PDF 带有原生文本也识别每一页，默认 false'),
    },
    ['inputPath', 'outputPath', 'auditPath'],
  ),
  card: (args) => ({ label: '离线识读扫描文档', kind: 'compute', detail: `输入：${shownText(args.inputPath)}` }),
  // Looks the service up first, so a host without OCR is reported before any argument is read.
  async prepare(args, { root, services }) {
    const recognize = requireService(services.ocrDocument, '当前运行环境未启用离线文档 OCR 服务。');
    const inputPath = stringArgument(args, 'inputPath');
    const [givenOutput, givenAudit] = [stringArgument(args, 'outputPath'), stringArgument(args, 'auditPath')];
    // Both paths are made relative to the project once, and the same values serve the reading of
    // old files, the request and the tracking.
    const [outputPath, auditPath] = [workspaceRelativePath(root, givenOutput), workspaceRelativePath(root, givenAudit)];
    // Has to happen before run, which overwrites these files; afterwards the old text for the
    // change could not be read.
    const [markdown, audit] = await Promise.all([existingFile(root, outputPath), existingFile(root, auditPath)]);
    // The service settles or refuses the other arguments.
    return { recognize, request: { ...args, inputPath, outputPath, auditPath }, before: { markdown, audit } };
  },
  async run({ recognize, request, before }, { services, signal }) {
    const paths = [request.outputPath, request.auditPath];
    // The service writes the files itself, so its call runs inside trackedWrite, which is told
    // both paths beforehand.
    const { result, tracking } = await trackedWrite(paths, services, () => recognize(request, signal));
    // before is indexed by the kind of each file, so its keys markdown and audit have to match the
    // kinds that the service returns. The audit record is listed as a markdown artifact too.
    return {
      output: recognitionOutput(result),
      label: '完成离线扫描文档识读',
      detail: recognitionDetail(result),
      kind: 'compute',
      artifacts: result.files.map(({ path }) => artifactDraft(path, 'markdown')),
      changes: result.files.map(({ path, kind, content }) =>
        trackedChange(tracking, textChange(path, before[kind], content)),
      ),
    };
  },
});

export const ocrTools = [inspectOcrRuntime, ocrDocument];

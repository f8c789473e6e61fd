// What a recognition tells its reader: the warnings, the transcript and the audit record.

import { posix } from 'node:path';
import type { OcrFindings, OcrPage, RecognizedPages } from './records.ts';

const MIN_EXPECTED_CHARS = 20;
const MIN_TRUSTED_CONFIDENCE = 60;

const LIMITATIONS = [
  'OCR 文本不是原件的法律或科研等价副本；数值、小数点、上下标、希腊字母、化学式、单位和参考文献必须对照原页复核。',
  '离线 OCR 不重建复杂表格、公式、图注与多栏阅读顺序；这些内容应结合页面图像或原始可编辑文件进行视觉理解。',
  '手写文字、低对比度扫描、旋转页面、印章遮挡和压缩伪影可能显著降低准确率。',
];

export function summarizePages(recognized: RecognizedPages): Omit<OcrFindings, 'source' | 'engine'> {
  const ocrPages = recognized.pages.filter(({ method }) => method === 'ocr');
  // A page without a confidence drops out here, while one with 0 stays, since `??` replaces only a
  // missing value.
  const confidences = ocrPages.flatMap(({ confidence }) => confidence ?? []);
  // The mean weighs pages equally, whatever their length: 90 and 70 give 80. Without confidences
  // the key is left out, and `reduce`, which throws on an empty array when it has no start value,
  // is not reached.
  return {
    ...recognized,
    ocrPages: ocrPages.length,
    embeddedTextPages: recognized.pages.length - ocrPages.length,
    ...(confidences.length > 0 && { meanConfidence: confidences.reduce((a, b) => a + b) / confidences.length }),
    warnings: ocrPages.flatMap(pageWarnings),
    limitations: [...LIMITATIONS],
  };
}

const shownConfidence = (confidence: number | undefined) => confidence?.toFixed(1) ?? '未知';

/**
 * A missing confidence counts as 0, so the page is warned about and shown as 未知. The comparison
 * uses the unrounded value: 59.96 still warns, although it is printed as 60.0.
 */
function pageWarnings({ pageNumber, characters, confidence }: OcrPage): string[] {
  return [
    characters < MIN_EXPECTED_CHARS && `第 ${pageNumber} 页识别文本很少，可能是空白页、低清扫描、手写内容或复杂图表。`,
    (confidence ?? 0) < MIN_TRUSTED_CONFIDENCE &&
      `第 ${pageNumber} 页 OCR 置信度较低（${shownConfidence(confidence)}），引用或数据录入前必须对照原页。`,
  ].filter((warning) => warning !== false);
}

export function markdownReport(findings: OcrFindings): string {
  const { source, engine, selectedPages, warnings } = findings;
  const list = (items: string[]) => items.map((item) => `- ${item}`).join('\n');
  const blocks = [
    `# ${posix.basename(source.path)} — OCR / 文本提取`,
    list([
      `源文件：\`${source.path}\``,
      `SHA-256：\`${source.sha256}\``,
      `引擎：${engine.name} ${engine.version}`,
      `语言：${engine.language}`,
      `页码：${selectedPages.start}–${selectedPages.end} / ${findings.totalPages}`,
      `OCR 页面：${findings.ocrPages}；原生文本页面：${findings.embeddedTextPages}`,
      `OCR 平均置信度：${findings.meanConfidence?.toFixed(1) ?? '不适用'}`,
    ]),
    ...(warnings.length > 0 ? ['## 核查提示', list(warnings)] : []),
    ...findings.pages.flatMap(({ pageNumber, method, confidence, text }) => [
      `## 第 ${pageNumber} 页`,
      `> 提取方式：${method === 'ocr' ? `OCR；置信度 ${shownConfidence(confidence)}` : 'PDF 原生文本层'}`,
      text || '[未识别到文本]',
    ]),
    '## 方法边界',
    list(findings.limitations),
  ];
  // The blank line between blocks keeps Markdown from running a quote or list into the text after
  // it.
  return `${blocks.join('\n\n')}\n`;
}

/**
 * The findings are spread last, so a field of theirs named like one of the first two would replace
 * it.
 */
export function auditRecord(findings: OcrFindings): string {
  return `${JSON.stringify({ schemaVersion: 1, generatedAt: new Date().toISOString(), ...findings }, null, 2)}\n`;
}

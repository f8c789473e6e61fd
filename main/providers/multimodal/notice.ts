/*
 * Turns the records, skipped attachments and cache counts of one attempt into a tagged block of
 * Chinese text, with the page limit taken from the profile of the same quality.
 */
import { multimodalProfile } from './profiles.ts';
import type { MultimodalContent, VisualAttachmentRecord } from './records.ts';

function describeSent({ name, mode, pages, pagesSent }: VisualAttachmentRecord): string {
  // With 12 pages of which 6 were sent, the text gives both numbers, so the model knows that it
  // has not seen the rest. An unknown total shows as a question mark.
  if (mode === 'rendered-pdf-pages') return `${name}（PDF ${pages ?? '?'} 页，本轮视觉发送前 ${pagesSent} 页）`;
  return mode === 'native-pdf' ? `${name}（原生 PDF 视觉）` : `${name}（原生图像）`;
}

/**
 * An empty list is spelled out as "none", so no heading is left without an entry.
 */
const listed = (entries: string[]) => entries.join('；') || '无';

/** Appended to the prompt: what the model was sent, what was held back, and how far its readings can be trusted. */
export function visualNotice(quality: string, { records, skipped, cache }: Omit<MultimodalContent, 'notice'>): string {
  return [
    '\n\n<visual_attachment_runtime>',
    `视觉质量：${quality}。已发送视觉内容：${listed(records.map(describeSent))}`,
    `未发送或受限：${listed(skipped.map(({ name, reason }) => `${name}：${reason}`))}`,
    `本地内容寻址缓存：${cache.hits} 命中，${cache.misses} 重建。缓存仅复用经文件大小、修改时间、SHA-256 与视觉质量对应的内容；源文件或质量变化后自动失效。`,
    `视觉模型输出属于解释性结果；图表数值、误差线、显著性字母、比例尺、图例、坐标、页码和结论必须对照原件复核。通用 OpenAI-compatible 接口的 PDF 在当前质量下最多渲染前 ${multimodalProfile(quality).maxRenderedPdfPages} 页；需要其他页时应分段附加或使用已启用的 OCR/文档读取工具。`,
    '</visual_attachment_runtime>',
  ].join('\n');
}

// Whether the model gets to see the turn's images and pages, and what it is told when it does not.

import type { ProviderConfig } from '../../../contracts/settings.ts';
import { type MultimodalContent, prepareProviderMultimodalContent } from '../../providers/multimodal.ts';
import { type Run, updateActivity } from '../run.ts';
import type { AttemptSetup } from './attempt.ts';

const CACHE_NOTE = /\s*视觉缓存：\d+ 个命中、\d+ 个重建。?$/;
const NOTHING_SEEN = '本轮不得声称看到了图表、表格、版式或页面图像；';
const GO_ON_WITH_TEXT = '可以依据已提取的正文或文件工具继续，但必须说明视觉证据的局限。';

export async function prepareVisualContent(run: Run, provider: ProviderConfig): Promise<MultimodalContent> {
  const { attachments, workspacePath, localVision, activityId } = run.prepared;
  const visual = await prepareProviderMultimodalContent(
    provider.protocol,
    attachments,
    workspacePath,
    run.services.multimodalCacheRoot,
    localVision.quality,
    run.signal,
  );
  if (visual.records.length > 0 && visual.cache.rootConfigured) {
    await updateActivity(run, activityId, (activity) => {
      const base = (activity.detail || '已登记视觉附件。').replace(CACHE_NOTE, '');
      activity.detail = `${base} 视觉缓存：${visual.cache.hits} 个命中、${visual.cache.misses} 个重建。`;
    });
  }
  return visual;
}

/** Empty unless the settings keep the turn's visual content from this provider. */
export function withheldVisionNotice({ run, provider, visual }: AttemptSetup): string {
  if (visual.records.length === 0) return '';
  const sentNothing = `Quillfen 没有向它发送任何图像或 PDF 视觉内容。${NOTHING_SEEN}${GO_ON_WITH_TEXT}`;
  if (provider.visionTransport === 'none') return runtimeNotice(`当前模型被配置为仅文本/OCR，${sentNothing}`);
  const mustStayLocal = run.prepared.localVision.mode === 'local-only' && provider.region !== 'local';
  return mustStayLocal ? runtimeNotice(`已启用“完全本地”视觉模式，而当前模型不在本机运行，${sentNothing}`) : '';
}

export function refusedVisionNotice(refusal: string): string {
  return runtimeNotice(
    `当前模型/API 拒绝了图像或 PDF 视觉内容，Quillfen 已自动降级为可提取正文与文件工具路径。${NOTHING_SEEN}应明确要求改用支持视觉的模型，或分段渲染/OCR 后继续。原始错误：${refusal}`,
  );
}

function runtimeNotice(text: string): string {
  return `\n\n<visual_attachment_runtime>\n${text}\n</visual_attachment_runtime>`;
}

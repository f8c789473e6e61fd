import { readWorkspaceFile } from '../../workspace/workspace.ts';
import { element } from '../markup.ts';
import { nestSvg } from './nested-svg.ts';
import type { Frame } from './svg-elements.ts';

const MAX_VISUAL_BYTES = 4 * 1024 * 1024;
const MAX_POSTER_BYTES = 16 * 1024 * 1024;

/** The markup that shows an image of the workspace in a frame, as it is. */
export type EmbedVisual = (path: string, frame: Frame) => Promise<string>;

async function embeddedPosterVisual(root: string, path: string, frame: Frame, idPrefix: string): Promise<string> {
  // The preview has tested an SVG for scripts and outside references.
  const file = await readWorkspaceFile(root, path);
  if (file.kind !== 'image') throw new Error(`海报图件 ${path} 无法通过安全图片预览校验。`);
  if (file.size > MAX_VISUAL_BYTES) throw new Error(`海报图件 ${path} 超过 4 MB，请先按投稿或印刷需求压缩。`);
  const preserveAspectRatio = 'xMidYMid meet';
  if (file.extension !== '.svg') return element('image', { ...frame, href: file.dataUrl, preserveAspectRatio });

  const source = Buffer.from(file.dataUrl.slice(file.dataUrl.indexOf(',') + 1), 'base64').toString('utf8');
  const nested = nestSvg(source, { ...frame, preserveAspectRatio }, idPrefix);
  if (!nested) throw new Error(`海报图件 ${path} 缺少有效 SVG 根元素。`);
  return nested;
}

export function requirePosterSize(bytes: number): void {
  if (bytes > MAX_POSTER_BYTES) throw new Error('学术海报超过 16 MB，请压缩嵌入图件或减少板块后重试。');
}

/** For one poster. It stops at the poster's limit, since a hundred images would make half a gigabyte first. */
export function visualEmbedder(root: string): EmbedVisual {
  let [count, totalChars] = [0, 0];
  return async (path, frame) => {
    const markup = await embeddedPosterVisual(root, path, frame, `visual${++count}-`);
    totalChars += markup.length;
    requirePosterSize(totalChars);
    return markup;
  };
}

// Turns the images and PDFs among a turn's attachments into content blocks of the provider's family.

import { errorMessage } from '../../contracts/errors.ts';
import { fileExtension } from '../../contracts/file-types.ts';
import type { ProviderProtocol } from '../../contracts/settings.ts';
import type { AttachmentRecord } from '../../contracts/task.ts';
import type { JsonObject } from '../../contracts/values.ts';
import { MIB } from '../base/file-status.ts';
import { withinLimits } from '../base/time-limit.ts';
import { workerCaller } from '../base/worker-call.ts';
import { locateAttachment } from '../workspace/attachments.ts';
import { renderPdfPages } from '../workspace/document-reader.ts';
import type { VisualShape } from './families/family.ts';
import { type VisualSource, visualCache } from './multimodal/attachment-cache.ts';
import type { BitmapFunctions } from './multimodal/bitmap.worker.ts';
import bitmapWorker from './multimodal/bitmap.worker.ts?entry';
import { visualNotice } from './multimodal/notice.ts';
import { type MultimodalProfile, multimodalProfile } from './multimodal/profiles.ts';
import type { CacheStatus, MultimodalContent, VisualAttachmentRecord } from './multimodal/records.ts';
import { FAMILIES } from './provider-families.ts';

export type { MultimodalContent, VisualAttachmentRecord };

type Attachment = Pick<AttachmentRecord, 'name' | 'path'>;

/** One turn's preparation. */
interface Preparation extends Pick<MultimodalContent, 'blocks' | 'records' | 'skipped'> {
  shape: VisualShape;
  /**
   * Selects the profile and also separates the rendered pages in the cache.
   */
  quality: string;
  profile: MultimodalProfile;
  workspaceRoot: string;
  cacheRoot?: string;
  /**
   * Size of the source files accepted so far, before conversion or base64.
   */
  totalBytes: number;
}

/**
 * What an encoder gives back: `blocks` go into the message, the other fields straight into the
 * attachment's record.
 */
interface Encoded
  extends Pick<VisualAttachmentRecord, 'mimeType' | 'mode' | 'pages' | 'pagesSent' | 'derivativeCache'> {
  blocks: JsonObject[];
}

const PDF = 'application/pdf';
const VISUAL_EXTENSIONS = ['.pdf', '.png', '.jpg', '.jpeg', '.webp', '.gif', '.bmp'];
/**
 * The patterns run on the first twelve bytes read as latin1, one character per byte; a longer
 * signature would need a longer read in `detectedMime`. WebP needs the `s` flag because its size
 * bytes may hold a line break.
 */
const SIGNATURES: [mimeType: string, start: RegExp][] = [
  [PDF, /^%PDF-/],
  ['image/png', /^\x89PNG\r\n\x1a\n/],
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/webp', /^RIFF.{4}WEBP/s],
  ['image/gif', /^GIF8[79]a/],
  // Two letters are not enough: a table may begin with the column BM. A bitmap's header goes on with binary numbers.
  ['image/bmp', /^BM(?![^\0]{10})/],
];

const callBitmapWorker = workerCaller<BitmapFunctions>(bitmapWorker);

/** The first bytes decide, never the file's name. */
function detectedMime(bytes: Buffer): string | undefined {
  const start = bytes.toString('latin1', 0, 12);
  return SIGNATURES.find(([, signature]) => signature.test(start))?.[0];
}

/**
 * Made for `.catch`: it rethrows with a prefix that names the failed step and keeps the first
 * error as `cause`.
 */
const failWith = (prefix: string) => (cause: unknown) => {
  throw new Error(prefix + errorMessage(cause), { cause });
};

async function encodeImage(
  { shape, profile }: Preparation,
  name: string,
  bytes: Buffer,
  type: string,
): Promise<Encoded> {
  const isBitmap = type === 'image/bmp';
  const mimeType = isBitmap ? 'image/png' : type;
  // A bitmap leaves as a PNG within the profile's largest dimension; other images are passed on
  // byte for byte.
  const base64 = isBitmap
    ? await callBitmapWorker('convertToPng', { bytes, maxDimension: profile.maxRenderDimension }).catch(
        failWith('BMP 转换失败：'),
      )
    : bytes.toString('base64');
  const blocks = [shape.textBlock(`[视觉附件：${name}]`), shape.imageBlock(mimeType, base64, profile.imageDetail)];
  return { mimeType, mode: 'native-image', blocks };
}

async function encodePdf(preparation: Preparation, name: string, { buffer, sha256 }: VisualSource): Promise<Encoded> {
  const { shape, profile, records, cacheRoot, quality } = preparation;
  // A family with its own PDF blocks gets the whole file; the others get rendered pages.
  if (shape.pdfBlock) {
    // Counts the PDFs already recorded, so the numbers are unique only because attachments are
    // handled one at a time.
    const ordinal = records.filter(({ mode }) => mode === 'native-pdf').length + 1;
    return { mimeType: PDF, mode: 'native-pdf', blocks: [shape.pdfBlock(name, buffer.toString('base64'), ordinal)] };
  }
  // The profile decides how pages are rendered, so `quality` must be part of the cache key;
  // otherwise one quality could get another's pages.
  const { pages, rendered, status } = await visualCache
    .loadOrRenderPdfPages(cacheRoot, sha256, () => renderPdfPages(buffer, profile), quality)
    .catch(failWith('PDF 页面渲染失败：'));
  const blocks = rendered.flatMap((page, position) => [
    shape.textBlock(`[视觉附件：${name}，PDF 第 ${position + 1} 页]`),
    shape.imageBlock('image/png', page.toString('base64'), profile.imageDetail),
  ]);
  // `pages` is the document's length, `pagesSent` what was rendered: 5 and 3 for a five-page file
  // at `fast`.
  return {
    mimeType: PDF,
    mode: 'rendered-pdf-pages',
    pages,
    pagesSent: rendered.length,
    derivativeCache: status,
    blocks,
  };
}

/**
 * An absent status counts as not built, so images and native PDFs are judged by their source
 * alone.
 */
const wasBuilt = (status?: CacheStatus) => status === 'miss' || status === 'disabled';

/** Throws the reason why the attachment is held back; one that is not meant to be visual is passed over. */
async function addAttachment(preparation: Preparation, { name, path }: Attachment): Promise<void> {
  const { profile, workspaceRoot, cacheRoot } = preparation;
  const target = await locateAttachment(workspaceRoot, path);
  // The type isn't known yet, so the PDF limit applies to whatever file this is; images meet their
  // own limit further down.
  const source = await visualCache.loadCachedVisualSource(target, profile.maxPdfBytes, cacheRoot);
  if (preparation.totalBytes + source.size > profile.maxTotalBytes)
    throw new Error(`本轮视觉附件累计超过 ${profile.maxTotalBytes / MIB} MB`);
  const type = detectedMime(source.buffer);
  // Without a known signature the extension decides between an error and silence: an empty
  // `scan.png` is reported, an empty `notes.txt` isn't.
  if (!type) {
    if (VISUAL_EXTENSIONS.includes(fileExtension(name || target)))
      throw new Error('文件签名与受支持的 PDF/图像格式不一致');
    return;
  }
  if (type !== PDF && source.size > profile.maxImageBytes)
    throw new Error(`图像超过 ${profile.maxImageBytes / MIB} MB 当前视觉质量上限`);
  // Added before the encoding, so a file that then fails to convert still uses up its share, while
  // files refused above don't.
  preparation.totalBytes += source.size;

  const { blocks, ...encoded } = await (type === PDF
    ? encodePdf(preparation, name, source)
    : encodeImage(preparation, name, source.buffer, type));
  const cache = wasBuilt(source.status) || wasBuilt(encoded.derivativeCache) ? 'miss' : 'hit';
  // Nothing is pushed until the encoding has succeeded, so a failure leaves no label without its
  // image.
  preparation.blocks.push(...blocks);
  preparation.records.push({
    name,
    path,
    bytes: source.size,
    sha256: source.sha256,
    ...encoded,
    cache,
    sourceCache: source.status,
  });
}

/** A problem with one attachment becomes an entry of `skipped`; only a stop rejects. */
export async function prepareProviderMultimodalContent(
  protocol: ProviderProtocol,
  attachments: readonly Attachment[],
  workspaceRoot: string,
  cacheRoot: string | undefined,
  quality = 'balanced',
  signal?: AbortSignal,
): Promise<MultimodalContent> {
  const profile = multimodalProfile(quality);
  const sent: Pick<MultimodalContent, 'blocks' | 'records' | 'skipped'> = { blocks: [], records: [], skipped: [] };
  const shape = FAMILIES[protocol].visual;
  // The spread copies references: `preparation` and `sent` share the three arrays, so what
  // `addAttachment` pushes shows up in `sent`.
  const preparation: Preparation = { ...sent, shape, quality, profile, workspaceRoot, cacheRoot, totalBytes: 0 };
  const skip = (name: string, reason: unknown) => void sent.skipped.push({ name, reason: errorMessage(reason) });

  // Counts attachments by position, visual or not. In the loop, `catch` sits inside
  // `withinLimits`, so an ordinary failure becomes a skip entry while a stop still rejects.
  // Waiting for each attachment keeps the running total and the PDF numbers right.
  const limit = profile.maxVisualAttachments;
  // Other runs may wait for the same render, so a stop leaves the work to finish and only ends the waiting.
  for (const attachment of attachments.slice(0, limit))
    await withinLimits({ signal }, () =>
      addAttachment(preparation, attachment).catch((error) => skip(attachment.name, error)),
    );
  // The rest share one entry, however many they are.
  if (attachments.length > limit) skip('其余附件', `当前视觉质量单轮最多发送 ${limit} 个视觉附件`);

  // Skipped attachments have no record and appear in neither count.
  const hits = sent.records.filter(({ cache }) => cache === 'hit').length;
  const content = { ...sent, cache: { hits, misses: sent.records.length - hits, rootConfigured: Boolean(cacheRoot) } };
  return { ...content, notice: visualNotice(quality, content) };
}

/*
 * Runs attachment preparation on files in temporary folders, then the cache tiers beneath it. The
 * first group sends files with chosen leading bytes through several protocols and checks blocks,
 * records, skip reasons and the notice. The second drives the cache directly, where a new
 * `VisualCache` on the same folder stands for a restart.
 */
import { readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { loadImage, PDFDocument } from '@napi-rs/canvas';
import { describe, expect, test, vi } from 'vitest';
import type { ProviderProtocol } from '../../contracts/settings.ts';
import { asText } from '../../contracts/values.ts';
import { MIB } from '../base/file-status.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { VisualCache } from './multimodal/attachment-cache.ts';
import { pruneDiskCache } from './multimodal/disk-store.ts';
import { MemoryTier } from './multimodal/memory-tier.ts';
import { prepareProviderMultimodalContent } from './multimodal.ts';

/**
 * `latin1` writes each character as one byte, so `\xff` stays a single byte; UTF-8 would make it
 * two and spoil the signature.
 */
const padded = (start: string, size = 16) => Buffer.from(start.padEnd(size), 'latin1');
const JPEG = '\xff\xd8\xff';

function pdfOf(pages: number): Buffer {
  const document = new PDFDocument();
  for (let page = 0; page < pages; page++) {
    document.beginPage(200, 100).fillRect(10, 10, 50, 50);
    document.endPage();
  }
  return document.close();
}

/**
 * Builds a 24-bit bitmap whose pixels are all zero. Rows get no padding, and the format pads them
 * to multiples of 4 bytes, so the width must be a multiple of 4, as 2,000 is.
 */
function bitmapOf(width: number, height: number): Buffer {
  const file = Buffer.alloc(54 + width * height * 3);
  file.write('BM');
  // Little-endian fields from offset 2: file length, reserved, pixel offset, header size, width,
  // height, then planes and bits per pixel packed into one.
  [file.length, 0, 54, 40, width, height, 1 | (24 << 16)].forEach((value, index) =>
    file.writeInt32LE(value, 2 + index * 4),
  );
  return file;
}

/**
 * The returned function keeps its workspace and cache folder, so a second call can find what the
 * first one stored.
 */
function preparer(files: Record<string, string | Buffer>) {
  const [root, cacheRoot] = [temporaryFolder(files), temporaryFolder()];
  const attachments = Object.keys(files).map((name) => ({ name, path: name }));
  return (protocol: ProviderProtocol, quality = 'fast', signal?: AbortSignal) =>
    prepareProviderMultimodalContent(protocol, attachments, root, cacheRoot, quality, signal);
}

describe('visual content', () => {
  test('the first bytes decide the type, and Bedrock gets names that it accepts', async () => {
    // Two names contradict their content: `photo.png` holds a JPEG and `data.csv` a PDF. The empty
    // `notes.txt` leaves neither a block nor a skip entry.
    const prepare = preparer({
      'photo.png': padded(JPEG),
      '报告(终稿).pdf': '%PDF-1',
      'data.csv': '%PDF-2',
      'notes.txt': '',
    });
    const { blocks, skipped, notice } = await prepare('bedrock');
    expect(blocks).toMatchObject([
      { text: '[视觉附件：photo.png]' },
      { image: { format: 'jpeg', source: { bytes: { _veskEncoding: 'base64' } } } },
      { document: { name: 'document-1' } },
      { document: { name: 'document-2' } },
    ]);
    expect(skipped).toEqual([]);
    expect(notice).toContain(
      'photo.png（原生图像）；报告(终稿).pdf（原生 PDF 视觉）；data.csv（原生 PDF 视觉）\n未发送或受限：无',
    );
    await expect(prepare('bedrock', 'fast', AbortSignal.abort())).rejects.toMatchObject({ name: 'AbortError' });
  });

  test('each limit holds back its attachment with a reason', async () => {
    // The order matters. `broken.bmp` passes the signature test but can't be converted. After the
    // 13 MB `a.pdf`, 12 MB more would pass 24 MB. `c.csv` and `d.txt` are passed over without an
    // entry, yet take two of the eight places, so `ninth.jpg` is one too many.
    const { records, skipped } = await preparer({
      'large.jpg': padded(JPEG, 8 * MIB),
      'huge.pdf': padded('%PDF-', 19 * MIB),
      'scan.png': '',
      'broken.bmp': 'BM',
      'a.pdf': padded('%PDF-', 13 * MIB),
      'b.pdf': padded('%PDF-', 12 * MIB),
      'c.csv': 'BM,yield\n12.5,412',
      'd.txt': '',
      'ninth.jpg': padded(JPEG),
    })('anthropic', 'balanced');
    expect(records.map(({ name }) => name)).toEqual(['a.pdf']);
    expect(skipped.map(({ reason }) => reason)).toEqual([
      '图像超过 7 MB 当前视觉质量上限',
      '文件超过 18 MB 本地视觉输入上限',
      '文件签名与受支持的 PDF/图像格式不一致',
      expect.stringMatching(/^BMP 转换失败：./),
      '本轮视觉附件累计超过 24 MB',
      '当前视觉质量单轮最多发送 8 个视觉附件',
    ]);
  });

  test('a bitmap is sent as a PNG that fits the quality', async () => {
    const { blocks, records } = await preparer({ 'map.bmp': bitmapOf(2_000, 800) })('openai-responses');
    const image = await loadImage(asText(blocks[1]?.image_url));
    // The longer side shrinks from 2,000 to 1,400, and 800 × 0.7 gives 560.
    expect([image.width, image.height, records[0]?.mimeType, blocks[1]?.detail]).toEqual([
      1_400,
      560,
      'image/png',
      'low',
    ]);
  });

  test('the first pages of a PDF are rendered once for families without documents', async () => {
    const prepare = preparer({ 'trial.pdf': pdfOf(5), 'broken.pdf': '%PDF-' });
    const first = await prepare('ollama');
    // Three of the five pages are sent, each as a label and an image; the broken PDF adds no
    // block.
    expect(first.blocks).toHaveLength(6);
    expect(first.blocks[4]).toEqual({ type: 'text', text: '[视觉附件：trial.pdf，PDF 第 3 页]' });
    expect((await loadImage(Buffer.from(asText(first.blocks[5]?.data), 'base64'))).width).toBe(400);
    expect(first.notice).toMatch(
      /trial.pdf（PDF 5 页，本轮视觉发送前 3 页）\n未发送或受限：broken.pdf：PDF 页面渲染失败：/,
    );
    // Pages rendered for one protocol serve the other as well. `broken.pdf` has no record and so
    // counts as neither hit nor miss.
    expect([first.cache, (await prepare('cohere')).cache]).toEqual([
      { hits: 0, misses: 1, rootConfigured: true },
      { hits: 1, misses: 0, rootConfigured: true },
    ]);
  });
});

describe('visual cache', () => {
  const DIGEST = 'a'.repeat(64);

  test('a source comes from memory, after a restart from disk, and after a change from the file', async () => {
    const [root, file] = [temporaryFolder(), join(temporaryFolder({ 'a.png': 'one' }), 'a.png')];
    const cache = new VisualCache();
    const status = async (from: VisualCache, folder?: string) =>
      (await from.loadCachedVisualSource(file, MIB, folder)).status;
    expect(await status(cache, root)).toBe('miss');
    expect(await status(cache, root)).toBe('memory');
    expect(await status(new VisualCache(), root)).toBe('disk');
    expect(await status(new VisualCache())).toBe('disabled');
    await expect(status(new VisualCache(), '/')).rejects.toThrow('多模态缓存目录不能是磁盘根目录。');
    // Only the file's times change, not its content, and that alone makes the stored copy stale.
    utimesSync(file, 1, 1);
    expect(await status(cache, root)).toBe('miss');
  });

  test('a render is shared while it runs, and made anew when a stored page was altered', async () => {
    const root = temporaryFolder();
    const render = vi.fn(async () => ({ pages: 9, rendered: [Buffer.from('page')] }));
    // By default each call gets a cache with empty memory, so only the disk can supply stored
    // pages.
    const load = (cache = new VisualCache(), variant = 'fast') =>
      cache.loadOrRenderPdfPages(root, DIGEST, render, variant);
    const cache = new VisualCache();
    await Promise.all([load(cache), load(cache)]);
    expect(await load()).toEqual({ pages: 9, rendered: [Buffer.from('page')], status: 'disk' });
    expect(render).toHaveBeenCalledOnce();
    writeFileSync(join(root, 'objects/aa', DIGEST, 'pdf-v1-fast/page-01.png'), 'evil');
    expect((await load()).status).toBe('miss');
    // The variant becomes part of a folder name, as in `pdf-v1-fast`, so path characters must be
    // refused.
    await expect(load(cache, '../up')).rejects.toThrow('PDF 视觉缓存变体无效。');
  });

  test('both tiers give up what was used longest ago', async () => {
    const memory = new MemoryTier<string>(4, (value) => value.length);
    for (const key of ['a', 'b']) memory.set(key, 'xx');
    // Reading `a` makes `b` the oldest, so adding `c` to the full tier drops `b`. The nine
    // characters of `d` exceed the whole tier; it isn't stored and pushes nothing out.
    memory.get('a');
    memory.set('c', 'xx');
    memory.set('d', 'too large');
    expect(['a', 'b', 'c', 'd'].filter((key) => memory.get(key))).toEqual(['a', 'c']);

    const names = ['1', '2', '3', '4'].map((digit) => digit.repeat(64));
    const root = temporaryFolder(
      Object.fromEntries(names.map((name) => [`objects/aa/${name}/source.bin`, '0123456789'])),
    );
    // The folder's time gives its age: the first name is the newest at 9, the last the oldest at
    // 6.
    names.forEach((name, index) => utimesSync(join(root, 'objects/aa', name), 9 - index, 9 - index));
    // Four objects of 10 bytes make exactly 40, which is still allowed.
    await pruneDiskCache(root, 40);
    expect(readdirSync(join(root, 'objects/aa'))).toEqual(names);
    // Three objects would fit into 35 bytes, yet two are left: once over the limit, pruning goes
    // on to a lower mark.
    await pruneDiskCache(root, 35);
    expect(readdirSync(join(root, 'objects/aa'))).toEqual(names.slice(0, 2));
  });
});

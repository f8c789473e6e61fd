/*
 * Drives document recognition from files in a temporary workspace to the two reports on disk, and
 * checks the threshold function on its own. `project` builds a workspace and binds `recognize` to
 * it with default report paths, which a test overrides through its request. Tests that wait for
 * the engine to read a page have a timeout of two minutes. The others turn on the language data, a
 * text layer, a refusal or a stop.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { fixture, pdfOf } from './fixtures/documents.ts';
import { DocumentOcr, type OcrRequest } from './ocr.ts';
import { otsuThreshold } from './ocr/preprocess.ts';

/**
 * `hasLanguageFiles` asks for more than 100,000 bytes, so a size of 100,001 passes and 100,000
 * does not. The zeros inside are never noticed by that check.
 */
const languageFiles = (folder: string, chineseBytes: number, englishBytes: number) => ({
  [`${folder}/chi_sim.traineddata.gz`]: Buffer.alloc(chineseBytes),
  [`${folder}/eng.traineddata.gz`]: Buffer.alloc(englishBytes),
});

/**
 * Unless a test hands in `userData`, the call gets a fresh folder, so language data is installed
 * there on the first use.
 */
function project(files: Record<string, Buffer>, userData = temporaryFolder(), resources?: string) {
  const root = temporaryFolder(files);
  const ocr = new DocumentOcr(userData, resources);
  // `request` is spread last, so that it can replace the report paths as well.
  const recognize = (inputPath: string, request: Partial<OcrRequest> = {}, signal?: AbortSignal) =>
    ocr.recognize(root, { inputPath, outputPath: 'out/a.md', auditPath: 'out/a.json', ...request }, signal);
  return { root, recognize };
}

test('packaged language data is preferred; incomplete data is installed anew', async () => {
  const home = temporaryFolder({
    ...languageFiles('whole', 100_001, 100_001),
    ...languageFiles('short', 100_001, 100_000),
    ...languageFiles('used/ocr-data-v1', 10, 10),
  });
  const inspect = (userData: string, resources: string) =>
    new DocumentOcr(join(home, userData), join(home, resources)).inspect();
  expect(await inspect('fresh', 'whole')).toMatchObject({ available: true, dataRoot: join(home, 'whole') });
  // Packaged data is used where it lies; not even the user-data folder is created.
  expect(existsSync(join(home, 'fresh'))).toBe(false);

  // The English file in `short` is one byte too small, so the service turns to `used/ocr-data-v1`,
  // whose ten-byte files differ in hash from the shipped ones and are replaced.
  const { dataRoot, languages, version } = await inspect('used', 'short');
  // The exact listing also proves that no temporary copy is left behind.
  expect(readdirSync(dataRoot)).toEqual(['chi_sim.traineddata.gz', 'eng.traineddata.gz']);
  expect(languages.map(({ bytes = 0 }) => bytes > 1e6)).toEqual([true, true]);
  expect(version).toMatch(/^\d+\./);
});

test('installed data that was overwritten at the same size is copied anew', async () => {
  const userData = temporaryFolder();
  const sound = await new DocumentOcr(userData).inspect();
  // With the size unchanged, only the hash can reveal the damage. The check below needs a new
  // service, because each one keeps the first snapshot it took.
  writeFileSync(join(sound.dataRoot, 'chi_sim.traineddata.gz'), Buffer.alloc(sound.languages[0]?.bytes ?? 0));
  expect(await new DocumentOcr(userData).inspect()).toEqual(sound);
});

test('an installation that fails leaves the runtime unavailable', async () => {
  // A folder that is not empty stands where the language file belongs: hashing it fails, which
  // counts as absent, and then the rename onto it fails.
  const userData = temporaryFolder({ 'ocr-data-v1/chi_sim.traineddata.gz/blocked': '' });
  expect(await new DocumentOcr(userData).inspect()).toMatchObject({ available: false, languages: [] });
  // The message travels through the snapshot's `error`. It is thrown before the input is read, so
  // `a.png` need not exist.
  await expect(project({}, userData).recognize('a.png')).rejects.toThrow('rename');
});

test.each([
  ['scan.pdf', {}],
  ['scan.png', { preprocess: 'high-contrast', dpi: 100 }],
])('a scanned Chinese page is recognised from %s', { timeout: 120_000 }, async (name, request) => {
  const { root, recognize } = project({ [name]: fixture(name) });
  const { files, ...findings } = await recognize(name, request);
  expect(findings.pages[0]?.text).toMatch(/华北平原的小麦产量[^]*Soil samples were taken/);
  // The requested 100 DPI is raised to the minimum of 144; without a request the default of 200
  // holds.
  expect(findings).toMatchObject({ ocrPages: 1, warnings: [], engine: { dpi: 'dpi' in request ? 144 : 200 } });
  expect(files.map(({ path }) => readFileSync(join(root, path), 'utf8'))).toEqual(files.map(({ content }) => content));
  expect(files[0].content).toMatch(/## 第 1 页\n\n> 提取方式：OCR；置信度 \d+\.\d\n\n冬小麦/);
  expect(JSON.parse(files[1].content)).toEqual({ schemaVersion: 1, generatedAt: expect.any(String), ...findings });
});

test('the figures of a ruled table keep their decimal points', { timeout: 120_000 }, async () => {
  const { pages } = await project({ 'a.jpg': fixture('table.jpg') }).recognize('a.jpg');
  // Takes the last six numbers of each line, so that figures in the leading cells do not matter. A
  // number that runs straight into other characters is passed over.
  const rows = pages[0]?.text.split('\n').map((line) =>
    line
      .match(/[\d.]+(?=\s|$)/g)
      ?.slice(-6)
      .join(' '),
  );
  expect(rows).toEqual(
    expect.arrayContaining(['7.7 18.9 0.60 102 9.2 278', '5.9 25.3 1.67 166 44.1 274', '8.4 31.4 1.51 169 25.2 189']),
  );
});

test('the upright lines of a faintly ruled table are not read as digits', { timeout: 120_000 }, async () => {
  const { pages } = await project({ 'a.jpg': fixture('faint-table.jpg') }).recognize('a.jpg', { language: 'zh' });
  // Drops the first word of each line and levels the gaps, since the engine is told to preserve
  // the blanks between words.
  const rows = pages[0]?.text.split('\n').map((line) => line.split(/\s+/).slice(1).join(' '));
  expect(rows).toEqual(
    expect.arrayContaining(['20-40 7.52 10.4 1.57 15.6', '40-60 7.37 7.9 1.64 23.9', '0-20 7.97 9.4 1.16 3.6']),
  );
});

test('a text layer never starts the engine, and an engine that cannot start fails the call', async () => {
  // Large enough to pass the size check, yet no valid gzip: the service reports itself available,
  // and only the start of the engine fails.
  const brokenData = temporaryFolder(languageFiles('.', 100_001, 100_001));
  const { recognize } = project({ 'a.pdf': fixture('printed.pdf') }, temporaryFolder(), brokenData);
  const result = await recognize('a.pdf', { endPage: 1 });
  expect(result).toMatchObject({ ocrPages: 0, embeddedTextPages: 1, totalPages: 2 });
  expect(result.files[0].content).toContain(
    '- OCR 平均置信度：不适用\n\n## 第 1 页\n\n> 提取方式：PDF 原生文本层\n\n冬小麦氮肥试验\n',
  );
  await expect(recognize('a.pdf', { endPage: 1, forceOcr: true })).rejects.toThrow();
});

test('a blank page is warned about', { timeout: 120_000 }, async () => {
  const { warnings, files } = await project({ 'a.pdf': pdfOf([[]]) }).recognize('a.pdf', { language: 'en' });
  expect(warnings).toEqual([expect.stringContaining('识别文本很少'), expect.stringContaining('置信度较低（0.0）')]);
  expect(files[0].content).toMatch(/## 核查提示[^]*\[未识别到文本\]/);
});

test('refusals and stops write nothing', async () => {
  const scan = fixture('scan.png');
  const { root, recognize } = project({
    'a.png': scan,
    'cut.png': scan.subarray(0, 5000),
    'a.pdf': pdfOf(Array(50).fill([])),
  });
  // Each row holds an input, the changes to the request and a piece of the expected message.
  // Without a range the PDF's 50 pages exceed the limit of 20, while 31–60 ends behind its last
  // page.
  const refusals: [string, Partial<OcrRequest>, string][] = [
    ['a.tif', {}, 'OCR 支持 PDF'],
    ['a.png', { outputPath: 'a.txt' }, '.md 扩展名'],
    ['a.png', { auditPath: 'a.md' }, '.json 扩展名'],
    ['../a.png', {}, '路径超出'],
    ['a.png', { startPage: 2 }, '页码只能是 1'],
    ['cut.png', {}, '图片文件不完整'],
    ['a.pdf', {}, '最多处理 20 页'],
    ['a.pdf', { startPage: 31, endPage: 60 }, 'OCR 页码必须位于 1–50'],
  ];
  for (const [name, request, message] of refusals) await expect(recognize(name, request)).rejects.toThrow(message);
  // Blank pages have no text layer, so they need the engine, and 300 ms is too short for twenty. A
  // timeout signal's own reason is called `TimeoutError`; callers must see `AbortError` instead.
  await expect(recognize('a.pdf', { endPage: 20 }, AbortSignal.timeout(300))).rejects.toMatchObject({
    name: 'AbortError',
  });
  expect(existsSync(join(root, 'out'))).toBe(false);
});

test('when one report cannot be written, the other has landed before the call fails', async () => {
  const { root, recognize } = project({ 'a.pdf': fixture('printed.pdf') });
  // Only the transcript's path leaves the workspace. The audit record must be complete by the time
  // the call rejects.
  await expect(recognize('a.pdf', { endPage: 1, outputPath: '../a.md' })).rejects.toThrow('路径超出');
  expect(readFileSync(join(root, 'out/a.json'), 'utf8')).toMatch(/}\n$/);
});

test('the threshold separates ink from paper', () => {
  // Four values per pixel, as in canvas image data.
  const pixels = (...levels: number[]) => levels.flatMap((level) => [level, level, level, 255]);
  // Splitting at 20 gives 2 × 2 × (15 − 205)² = 144,400. Levels up to 199 only equal that, so the
  // first one stays. A single level or no pixels allow no split and yield the default of 170.
  expect([pixels(10, 20, 200, 210), pixels(90, 90), []].map(otsuThreshold)).toEqual([20, 170, 170]);
});

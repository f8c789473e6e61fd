/*
 * Runs ocr_document against a real DocumentOcr in a temporary project and compares the answer to
 * the model with the files on disk. The PDFs carry native text, so no page needs recognition.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { pdfOf } from '../../workspace/fixtures/documents.ts';
import { DocumentOcr } from '../../workspace/ocr.ts';
import { toolWorkspace } from '../testing.ts';

function ocrWorkspace(pageCount: number) {
  // 48 lines of 100 characters make at least 4,800 per page, more than the 4,000 that are
  // reported.
  const page = Array.from({ length: 48 }, () => 'soil organic carbon '.repeat(5));
  // The old transcript makes its change a modification with one deleted line, while the audit file
  // is an addition.
  const { root, run } = toolWorkspace({
    'a.pdf': pdfOf(Array.from({ length: pageCount }, () => page)),
    'ocr/a.md': '旧文',
  });
  const ocr = new DocumentOcr(temporaryFolder());
  // The backslashes check that the path is reported as ocr/a.md.
  const args = { inputPath: 'a.pdf', outputPath: '.\\ocr\\a.md', auditPath: 'ocr/a.json' };
  return {
    recognize: () => run('ocr_document', args, { ocrDocument: (request) => ocr.recognize(root, request) }),
    transcript: () => readFileSync(join(root, 'ocr/a.md'), 'utf8'),
  };
}

test('the model gets the beginning of a long document, and the files get all of it', async () => {
  const { recognize, transcript } = ocrWorkspace(9);
  const { output, detail, artifacts, changes } = await recognize();
  const { pages, pagesTruncated, files } = JSON.parse(output);
  // Cutting off the first 4,000 characters leaves just the notice.
  expect([pages.length, pagesTruncated, pages[0].text.slice(4000)]).toEqual([
    8,
    true,
    '\n[该页文本已截断；完整内容见 Markdown 成果]',
  ]);
  expect(files[0]).toEqual({ path: 'ocr/a.md', bytes: Buffer.byteLength(transcript()), kind: 'markdown' });
  expect(detail).toBe('已处理 9 页（OCR 0 页、原生文本 9 页）。');
  expect(artifacts?.map(({ type }) => type)).toEqual(['markdown', 'markdown']);
  expect(changes).toMatchObject([
    { path: 'ocr/a.md', operation: 'modified', deletions: 1, reversible: true },
    { path: 'ocr/a.json', operation: 'added', reversible: true },
  ]);
});

test('a refusal of the service changes nothing', async () => {
  // One page more than the limit of 20.
  const { recognize, transcript } = ocrWorkspace(21);
  await expect(recognize()).rejects.toMatchObject({
    message: '单次 OCR 最多处理 20 页，请分段读取。',
    nothingDone: true,
  });
  expect(transcript()).toBe('旧文');
});

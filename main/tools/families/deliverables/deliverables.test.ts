/*
 * Runs the deliverable tools over a file that already exists. The first test checks the JSON that
 * goes to the model, the detail line, the artifact and the change record. The second checks that a
 * refused call rejects and leaves the old bytes alone.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { trialFigure, trialPoster, trialReport, trialSlides, trialWorkbook } from '../../../outputs/testing.ts';
import { toolWorkspace } from '../../testing.ts';

/**
 * The schema offers no orientation named "wide". The expected output shows that it comes back as
 * portrait and is not refused.
 */
const poster = { ...trialPoster, orientation: 'wide', sections: [{ heading: '摘要', body: '正文' }] };
/**
 * The first page is a title page and shows no bullets, so this deck must come back with notShown
 * [1].
 */
const crowdedSlides = { ...trialSlides, slides: [{ title: '封面', bullets: ['要点'] }] };

// Each row holds the tool, its arguments, the artifact type, the counts in the detail line and the
// end of the JSON. The JSON is compared as a string, so the key order in each report matters.
test.each([
  ['create_professional_document', trialReport, 'document', '3 节', '"sections":3,"format":"DOCX","editable":true}'],
  [
    'create_data_workbook',
    trialWorkbook,
    'spreadsheet',
    '1 个工作表，5 行',
    '"sheets":1,"rows":5,"format":"XLSX","editable":true}',
  ],
  ['create_academic_presentation', trialSlides, 'presentation', '3 页', '"slides":3,"format":"PPTX","editable":true}'],
  [
    'create_academic_presentation',
    crowdedSlides,
    'presentation',
    '1 页',
    '"slides":1,"format":"PPTX","editable":true,"notShown":[1]}',
  ],
  [
    'create_scientific_figure',
    trialFigure,
    'figure',
    '2 个系列，8 个数据点',
    '"format":"SVG","editable":true,"series":2,"points":8}',
  ],
  [
    'create_academic_poster',
    poster,
    'figure',
    '1 个内容板块，portrait',
    '"format":"SVG","editable":true,"sections":1,"orientation":"portrait","width":1682,"height":1712,"pageMode":"fit","pageSize":"A0","template":"research-wall-v2"}',
  ],
])('%s replaces a file reversibly and reports only counts', async (name, args, type, counts, outputEnd) => {
  const { path } = args;
  const { root, run } = toolWorkspace({ [path]: 'old' });
  // Spaces and a leading "./" must vanish: the results below expect the bare path.
  const result = await run(name, { ...args, path: ` ./${path} ` });
  const bytes = readFileSync(join(root, path)).length;
  expect(result).toMatchObject({
    output: `{"ok":true,"path":"${path}","bytes":${bytes},${outputEnd}`,
    detail: `已生成 ${path}（${counts}，${bytes} B）。`,
    artifact: { path, type },
    change: {
      path,
      kind: type === 'figure' ? 'text' : 'binary',
      operation: 'modified',
      reversible: true,
      afterBytes: bytes,
    },
  });
});

test('a refusal of the engine leaves the old file and lets the run go on', async () => {
  const { root, run } = toolWorkspace({ [trialReport.path]: 'old' });
  const refusal = { message: 'DOCX 需包含 1–80 个正文节。', nothingDone: true };
  await expect(run('create_professional_document', { ...trialReport, sections: [] })).rejects.toMatchObject(refusal);
  expect(readFileSync(join(root, trialReport.path), 'utf8')).toBe('old');
});

// From a field trial's table to all that is handed in, with the real R, the real guards and the real window.

import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { call, calls, planActions, read } from '../main/agent/testing/test-engine.ts';
import {
  hasProgram,
  runProgram,
  TRIAL_CSV,
  trialFigure,
  trialPoster,
  trialReport,
  trialSlides,
  trialWorkbook,
} from '../main/outputs/testing.ts';
import type { Reply } from '../main/testing/model-service.ts';
import { fixture } from '../main/workspace/fixtures/documents.ts';
import { launchApp, type TestApp } from './harness/app.ts';
import { approve, button, promptBox, sendPrompt, toast } from './harness/user.ts';

/**
 * Fits blocks and nitrogen rates as factors. Without `factor` a numeric rate would be fitted as
 * one straight slope instead of a mean for each rate. Nitrogen is the second term, so its p-value
 * stands in row 2 of the table. The script leaves a table and two figures, and prints the gain of
 * the highest named rate over none: the mean at 180 less the mean at 0. The doubled backslash
 * reaches R as a line break inside `sprintf`.
 */
const ANOVA = `试验 <- read.csv(file.path(INPUT_DIR, "试验.csv"))
模型 <- aov(产量 ~ factor(区组) + factor(施氮量), 试验)
表 <- summary(模型)[[1]]
write.csv(表, file.path(OUTPUT_DIR, "anova.csv"))
svg(file.path(OUTPUT_DIR, "箱线图.svg"), 6, 4); boxplot(产量 ~ 施氮量, 试验); invisible(dev.off())
svg(file.path(OUTPUT_DIR, "残差.svg"), 6, 4); qqnorm(residuals(模型)); invisible(dev.off())
均值 <- tapply(试验$产量, 试验$施氮量, mean)
cat(sprintf('施氮 180 kg/ha 使产量提高 %.2f t/ha, p %s, significant: true, direction: "increase"\\n',
  均值[["180"]] - 均值[["0"]], if (表[2, "Pr(>F)"] < 0.001) "< 0.001" else ">= 0.001"))`;
const R_FIGURES = ['箱线图.svg', '残差.svg'];
const FINDING = '施氮 180 kg/ha 使产量显著提高 2.83 t/ha（p < 0.001）。';

/**
 * The names under `outputFiles` are those that the script writes to its output folder. They are
 * three, which is the number the panel shows for this run later.
 */
const analysis = call('run_statistical_analysis', {
  language: 'r',
  analysisName: '产量方差分析',
  purpose: '检验施氮量对冬小麦产量的影响',
  script: ANOVA,
  inputPaths: ['试验.csv'],
  outputFiles: ['anova.csv', ...R_FIGURES].map((path) => ({ path, description: '方差分析结果' })),
});

/**
 * Keyed by the tool's name, since the plan and the calls are both made from these entries, in this
 * order.
 */
const DELIVERABLES = {
  create_scientific_figure: trialFigure,
  create_academic_poster: trialPoster,
  create_professional_document: trialReport,
  create_data_workbook: trialWorkbook,
  create_academic_presentation: trialSlides,
};

/**
 * Gives the seven replies that follow the analysis: one that reads its three outputs, five that
 * each create a deliverable, and one that reads all five back. The poster shows figures from the
 * run's own folder, so the replies can be built only when that folder is known.
 */
function afterTheAnalysis(bundlePath: string): Reply[] {
  const output = (name: string) => `${bundlePath}/outputs/${name}`;
  const diagnostics = { heading: '模型诊断', figures: R_FIGURES.map((name) => ({ path: output(name) })) };
  const poster = { ...trialPoster, sections: [...trialPoster.sections, diagnostics] };
  return [
    calls(...['anova.csv', ...R_FIGURES].map((name) => read(output(name)))),
    ...Object.entries({ ...DELIVERABLES, create_academic_poster: poster }).map(([tool, args]) =>
      calls(call(tool, args)),
    ),
    calls(...Object.values(DELIVERABLES).map(({ path }) => read(path))),
  ];
}

const pane = (page: Page) => page.getByRole('complementary', { name: '右侧工作区' });

async function startTask(app: TestApp): Promise<void> {
  await app.look(1200, 820);
  await promptBox(app.page).waitFor();
  await app.page.keyboard.press('Control+n');
  await app.page.locator('.blank').waitFor();
}

async function openPanel(page: Page, name: string): Promise<void> {
  await button(page, '新建工作区标签').click();
  await button(pane(page), name).click();
}

async function runFromPalette(page: Page, command: string): Promise<void> {
  const palette = page.locator('.palette');
  await page.keyboard.press('Control+k');
  await palette.locator('input').fill(command);
  await palette.getByText(command).click();
  // Waits until the palette has gone, so that the next click or key does not land in it.
  await palette.waitFor({ state: 'detached' });
}

/** Has the browser parse and lay out an SVG. Of a nested figure only the ids are looked at. */
function inspectSvg(page: Page, source: string) {
  return page.evaluate((text) => {
    // The SVG has to be attached to the page, since an element outside a document has no layout
    // and its rectangles would all be zero.
    const root = document.body.appendChild(new DOMParser().parseFromString(text, 'image/svg+xml').documentElement);
    const ids = [...root.querySelectorAll('[id]')].map(({ id }) => id);
    // A line within a poster section is measured against the section's first element, and another
    // one against its nearest `svg`. The upper edge is not compared.
    const leavesFrame = (line: Element) => {
      const frame = (
        line.closest('[data-poster-section]')?.firstElementChild ??
        line.closest('svg') ??
        root
      ).getBoundingClientRect();
      const { left, right, bottom } = line.getBoundingClientRect();
      return left < frame.left || right > frame.right || bottom > frame.bottom;
    };
    // Repeated ids are the difference between all and distinct ones: a, a, b gives 3 − 2 = 1.
    // White space is dropped from the text because a caption is broken over several lines, so the
    // expected text is stripped in the same way.
    const facts = {
      errors: root.querySelectorAll('parsererror').length,
      repeatedIds: ids.length - new Set(ids).size,
      outside: [...root.querySelectorAll(':scope > g > text, [data-poster-section] > text')].filter(leavesFrame).length,
      text: root.textContent.replace(/\s/g, ''),
    };
    // The steps that follow use the same page, so the drawing must not stay in it.
    root.remove();
    return facts;
  }, source);
}

test.skipIf(!hasProgram('Rscript', '--version'))(
  'an approved analysis leads to five deliverables and runs again',
  async () => {
    // Announces all six actions ahead, each with the path that it will write. The test then
    // approves once, for the analysis.
    const plan = planActions(
      ['run_statistical_analysis', { kind: 'artifact-path', target: 'outputs/anova.csv' }],
      ...Object.entries(DELIVERABLES).map(([tool, { path }]): Parameters<typeof planActions>[0] => [
        tool,
        { kind: 'change-path', target: path },
      ]),
    );
    let bundlePath = '';
    const app = await launchApp({
      files: { '试验.csv': TRIAL_CSV },
      script: ({ toolResults }, round) => {
        // The folder's name first turns up in the results of the analysis, and `||=` keeps it from
        // then on. Until then it is empty, which does no harm, as the replies made from it are not
        // yet used: round 0 gives the plan, round 1 the analysis, rounds 2 to 8 the seven replies,
        // and later ones the finding.
        bundlePath ||= /analysis-runs\/[^/]+\/[\w-]+/.exec(toolResults.join())?.[0] ?? '';
        return [calls(plan), calls(analysis), ...afterTheAnalysis(bundlePath)][round] ?? FINDING;
      },
    });
    const { page } = app;
    const inProject = (...path: string[]) => join(app.workspace, ...path);
    await startTask(app);
    await sendPrompt(page, '用 R 对 试验.csv 做方差分析，再生成科研图、海报、Word 报告、Excel 工作簿和 PPT');
    await page.getByText('允许运行 R 统计分析？').first().waitFor();
    // The run may not leave a trace before it is approved.
    expect(existsSync(inProject('analysis-runs'))).toBe(false);
    await approve(page);

    const { tasks } = await app.call('bootstrap');
    const task = await app.waitForTask(tasks.find(({ messages }) => messages.length > 0)?.id ?? '');
    // Comparing the filtered list with an empty one shows the failed activities themselves when
    // the test breaks.
    expect(task.activities.filter(({ status }) => status === 'failed')).toEqual([]);
    expect(task.messages.at(-1)).toMatchObject({ status: 'completed', content: FINDING });
    // Five belong to the deliverables. The other twelve can only come from the analysis, the one
    // further step here that writes.
    expect(task.changes.filter(({ reversible }) => reversible)).toHaveLength(12 + 5);

    for (const { path } of [trialFigure, trialPoster]) {
      expect(await inspectSvg(page, readFileSync(inProject(path), 'utf8'))).toEqual({
        errors: 0,
        repeatedIds: 0,
        outside: 0,
        // In the figure's caption more follows, so its full stop is gone.
        text: expect.stringContaining(trialFigure.caption.replace(/\s|。$/g, '')),
      });
    }

    await page.getByRole('button', { name: /^变更审查 · / }).click();
    await page.getByRole('tab', { name: /^Quillfen 记录/ }).click();
    await button(pane(page).getByRole('article', { name: trialSlides.path }), '撤销').click();
    await button(page, '校验并撤销').click();
    // One run made both files, yet changes are taken back singly: the slides go and the report
    // stays.
    await expect.poll(() => existsSync(inProject(trialSlides.path))).toBe(false);
    expect(existsSync(inProject(trialReport.path))).toBe(true);

    await openPanel(page, '可复现分析');
    await pane(page)
      .getByRole('button', { name: /产量方差分析.*R · 3 个成果.*已完成/ })
      .click();
    // The list is compared as a whole, so the bundle's folder must be the first and only thing
    // opened.
    await expect.poll(() => app.opened).toEqual([inProject(bundlePath)]);

    const table = inProject(bundlePath, 'outputs/anova.csv');
    const committed = readFileSync(table, 'utf8');
    // Without removing the table first, a script that did nothing would pass the comparison below.
    rmSync(table);
    await runProgram('sh', [inProject(bundlePath, 'rerun.sh')]);
    expect(readFileSync(table, 'utf8')).toBe(committed);

    // The blanks have to be trimmed, as the message below names the path without them. A path that
    // leads nowhere is saved all the same, and then reported as not found.
    await pane(page).getByLabel('Rscript', { exact: true }).fill(' /nowhere/Rscript ');
    await button(pane(page), '保存并验证').click();
    await toast(page, '统计运行时路径已保存并重新检查').waitFor();
    await pane(page).getByText('找不到 Rscript：/nowhere/Rscript').waitFor();
  },
);

test('a scan is recognised and listed first in its panel', async () => {
  const paths = { inputPath: '扫描件.png', outputPath: 'ocr/扫描件.md', auditPath: 'ocr/扫描件.json' };
  const answer = '已识别扫描件，正文保存在 ocr/扫描件.md。';
  const replies = [
    calls(planActions(['ocr_document', { kind: 'change-path', target: paths.outputPath }])),
    calls(call('inspect_ocr_runtime')),
    calls(call('ocr_document', paths)),
    calls(read(paths.outputPath), read(paths.auditPath)),
  ];
  // With the text and the audit record of this run, fourteen files lie directly in the folder,
  // while the panel shows twelve rows. The new pair must therefore win its places from older
  // files.
  const earlier = Array.from({ length: 12 }, (_, index) => [`ocr/${index}.md`, '旧文']);
  const app = await launchApp({
    files: { [paths.inputPath]: fixture('scan.png'), 'ocr/存档/a.md': '', ...Object.fromEntries(earlier) },
    // Requests after the four prepared replies get the final answer.
    script: (_, round) => replies[round] ?? answer,
  });
  const { page } = app;
  await startTask(app);
  await sendPrompt(page, '对 扫描件.png 做 OCR，保存到 ocr/');
  await page.locator('.answer[data-status="completed"]', { hasText: answer }).waitFor({ timeout: 90_000 });
  expect(readFileSync(join(app.workspace, paths.outputPath), 'utf8')).toContain('华北平原的小麦产量');

  await runFromPalette(page, '打开可复现分析');
  await pane(page).getByText('还没有统计运行').waitFor();
  await pane(page).getByText('R / Rscript').waitFor();
  await runFromPalette(page, '打开文档视觉识读');
  await pane(page).getByText('本机可用').waitFor();
  const results = pane(page).locator('.result-rows .row');
  expect(await results.count()).toBe(12);
  // Both results begin with the scan's name, so which of the two comes first is left open.
  expect((await results.allInnerTexts()).slice(0, 2)).toEqual([
    expect.stringMatching(/^扫描件/),
    expect.stringMatching(/^扫描件/),
  ]);
});

// A newcomer's first day in one installation, on a desktop without secure storage, through the window's controls only.

import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { call, calls, planActions, read, write } from '../main/agent/testing/test-engine.ts';
import { FARM_CALLS } from '../main/gis/fixtures/farm-calls.ts';
import { farmFiles } from '../main/gis/fixtures/farm.ts';
import { TRIAL_CSV, trialFigure, trialReport } from '../main/outputs/testing.ts';
import type { Reply } from '../main/testing/model-service.ts';
import { STRAW_PAPERS, STRAW_RUN, startScholarlySites } from '../main/testing/scholarly-sites.ts';
import { temporaryFolder } from '../main/testing/temporary-folder.ts';
import { fixture } from '../main/workspace/fixtures/documents.ts';
import { launchApp, type TestApp } from './harness/app.ts';
import { citedAnswer, FINDINGS, SEARCH_STEPS } from './harness/literature-question.ts';
import { approve, button, conversation, promptBox, sendPrompt, toast } from './harness/user.ts';

/**
 * Searched for in the files and the log at the end, so it has to be a text that nothing else would
 * write.
 */
const KEY = 'sk-never-in-the-clear';
const MODEL = 'field-model';
const NOTE = '备忘.md';
const RUN_PATIENCE = { timeout: 90_000 };
const MAP = FARM_CALLS.buffer_geojson;

const pane = ({ page }: TestApp) => page.getByRole('complementary', { name: '右侧工作区' });
const completedAnswers = ({ page }: TestApp) => page.locator('.answer[data-status="completed"]');

/** The host may audit a draft and ask again, so the last reply stands until the next question. */
function play({ model }: TestApp, ...replies: Reply[]): void {
  // The last reply is not shifted out: with the replies a, b and c, the requests get a, b, c, c
  // and so on.
  model.answerWith(() => (replies.length > 1 ? replies.shift() : replies[0]) ?? '');
}

async function startTask({ page }: TestApp): Promise<void> {
  await page
    .getByRole('button', { name: /^新建任务/ })
    .first()
    .click();
  // The blank page shows that the former conversation has left the window, which `answerTo` relies
  // on.
  await page.locator('.blank').waitFor();
}

async function answerTo(app: TestApp, prompt: string): Promise<Locator> {
  await sendPrompt(app.page, prompt);
  // `waitFor` fails when its locator matches two elements. The conversation may therefore hold no
  // earlier completed answer, which is why each question in this test is put to a blank task.
  await completedAnswers(app).waitFor(RUN_PATIENCE);
  return completedAnswers(app);
}

async function askInNewTask(app: TestApp, prompt: string, ...replies: Reply[]): Promise<Locator> {
  await startTask(app);
  // The replies are in place before the prompt is sent, since sending it starts the run that asks
  // for them.
  play(app, ...replies);
  return answerTo(app, prompt);
}

function openDeliverable({ page }: TestApp, name: string): Promise<void> {
  return button(conversation(page).locator('.deliverable', { hasText: name }), '打开').click();
}

/** The file goes to the desktop's own program, and is previewed beside the conversation. */
async function viewDeliverable(app: TestApp, path: string): Promise<void> {
  await openDeliverable(app, path);
  // The last entry is compared because the day opens several deliverables, and it is polled
  // because the click may return before the desktop has been asked.
  await expect.poll(() => app.opened.at(-1)).toContain(path);
  await app.page.getByRole('button', { name: /^成果预览 · / }).click();
  await pane(app).getByText(basename(path)).first().waitFor();
}

async function chooseProvider({ page }: TestApp, name: string): Promise<void> {
  await page.getByRole('navigation', { name: '设置导航' }).locator('.provider-row', { hasText: name }).first().click();
}

/**
 * Lists the files below the folder that hold the text, comparing raw bytes so that binary files
 * are covered too. Both encodings are tried because a browser's profile can keep strings as UTF-8
 * or as UTF-16.
 */
function filesHolding(folder: string, text: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((path) =>
      (['utf8', 'utf16le'] as const).some((encoding) => readFileSync(path).includes(text, 0, encoding)),
    );
}

/**
 * Has to run before a provider is connected: the sample task and the answer in demo mode belong to
 * an installation that has no model yet.
 */
async function lookAround(app: TestApp): Promise<void> {
  await promptBox(app.page).waitFor();
  await openDeliverable(app, '开题报告大纲');
  await toast(app.page, '这是示例任务').waitFor();
  await startTask(app);
  expect(await (await answerTo(app, '你能做什么')).textContent()).toContain('当前处于演示模式');
}

/**
 * First tries a provider that needs an API key, which cannot be stored on this desktop, and then
 * one at a local address, which needs none. The later steps use the model chosen here.
 */
async function connectProvider(app: TestApp): Promise<void> {
  const { page, model } = app;
  await button(page, '配置模型服务…').click();
  // The demo answer names the page, so that is what a newcomer searches for.
  await page.getByLabel('搜索设置', { exact: true }).fill('模型与 API');
  await chooseProvider(app, 'DeepSeek');
  await page.getByLabel('DeepSeek API Key').fill(KEY);
  await page.getByText('无法保存 API Key').waitFor();
  await page.getByRole('button', { name: /^推荐模型/ }).click();
  // Saving is attempted in spite of the notice, and has to be refused with a text that says what
  // to do.
  await button(page, '保存并使用').click();
  await page
    .getByText(/当前不可用，无法保存 API Key。请.+然后重新启动 Quillfen。/)
    .first()
    .waitFor();

  // Set before the list is read below, since the button for the model is looked up by this name.
  model.models = [MODEL];
  await chooseProvider(app, 'Ollama');
  // The notice has to go with the provider that caused it. Waiting for that also makes sure that
  // the next steps fill the new provider's form.
  await page.getByText('无法保存 API Key').waitFor({ state: 'detached' });
  await page.getByLabel('本地服务地址').fill(model.provider('ollama').baseUrl);
  await button(page, '读取账号模型').click();
  await page.getByRole('button', { name: new RegExp(`^${MODEL}`) }).click();
  await button(page, '保存并使用').click();
  await promptBox(page).waitFor();
  // `count` looks once and does not wait, so it comes after the prompt box has appeared.
  expect(await button(page, '配置模型服务…').count()).toBe(0);
}

async function askTheLiterature(app: TestApp): Promise<void> {
  // The search steps are played first, and the cited answer then stands as the last reply. The
  // links checked below come from the labels of the same findings.
  const answer = await askInNewTask(app, STRAW_RUN.prompt, ...SEARCH_STEPS, citedAnswer(FINDINGS));
  for (const { label } of FINDINGS) await answer.getByRole('link', { name: label }).first().waitFor();
  // The chosen model's name in the request shows that the saved provider is in use and the demo is
  // not.
  expect(app.model.requests[0]?.body).toMatchObject({ model: MODEL });
}

async function askAboutFolder(app: TestApp, folder: string): Promise<void> {
  // The dialog's answer is queued before the click that opens the dialog.
  app.answerNextDialog([folder]);
  await button(app.page, '打开项目文件夹').first().click();
  await app.page.locator('.blank').waitFor();
  const reply = '文件夹里有试验说明和小区产量表。';
  // Three turns: list the folder, read the table and the Word file together, then answer.
  play(app, calls(call('list_workspace_files')), calls(read('试验.csv'), read('试验说明.docx')), reply);
  expect(await (await answerTo(app, '这个文件夹里有哪些资料？')).textContent()).toContain(reply);
  // The scripted reply would look the same if no tool had worked. That the files were truly read
  // shows in the tool results which the last request carries back to the model.
  expect(app.model.requests.at(-1)?.toolResults.join()).toContain('施氮量');
}

/**
 * The model first plans the action with the path that it will change, then reads the data, calls
 * the tool, reads the result back and answers. `drawMap` and `writeReport` follow the same course
 * without reading the input first.
 */
async function drawFigure(app: TestApp): Promise<void> {
  await askInNewTask(
    app,
    '比较 试验.csv 里各施氮量的产量，生成科研图',
    calls(planActions(['create_scientific_figure', { kind: 'change-path', target: trialFigure.path }])),
    calls(read('试验.csv')),
    calls(call('create_scientific_figure', trialFigure)),
    calls(read(trialFigure.path)),
    `产量随施氮量上升，见 ${trialFigure.path}。`,
  );
  await viewDeliverable(app, trialFigure.path);
}

/**
 * The plan names its target as an `artifact-path` here, and the tool leaves two files, the map and
 * its summary. Both are read back before the answer.
 */
async function drawMap(app: TestApp): Promise<void> {
  await askInNewTask(
    app,
    '给 samples.geojson 做 15 m 缓冲区，坐标系是 EPSG:4547',
    calls(planActions(['buffer_geojson', { kind: 'artifact-path', target: MAP.outputPath }])),
    calls(call('buffer_geojson', MAP)),
    calls(read(MAP.outputPath), read(MAP.summaryPath)),
    `缓冲区已保存到 ${MAP.outputPath}。`,
  );
  await viewDeliverable(app, MAP.outputPath);
}

async function writeReport(app: TestApp): Promise<void> {
  await askInNewTask(
    app,
    '把试验总结生成 Word 报告',
    calls(planActions(['create_professional_document', { kind: 'change-path', target: trialReport.path }])),
    calls(call('create_professional_document', trialReport)),
    calls(read(trialReport.path)),
    `报告已保存到 ${trialReport.path}。`,
  );
  await viewDeliverable(app, trialReport.path);
}

/**
 * Follows one file through its whole life: asked for, approved, written, taken back, and no longer
 * to be opened. The later check of the folder expects this note, and nothing else, to be missing.
 */
async function approveAndRevert(app: TestApp, folder: string): Promise<void> {
  const { page } = app;
  await startTask(app);
  await button(page, '帮我批准').click();
  // Choosing the mode that asks first is what makes the approval button appear below.
  await page.getByRole('menuitemradio', { name: /^请求批准/ }).click();
  play(app, calls(planActions(NOTE)), calls(write(NOTE, '周五取土样')), calls(read(NOTE)), `已写入 ${NOTE}。`);
  await sendPrompt(page, `把“周五取土样”写入文件 ${NOTE}`);
  await button(page, '批准并继续').waitFor();
  // Nothing may reach the disk while the question is open, so this check has to stand before
  // `approve`.
  expect(existsSync(join(folder, NOTE))).toBe(false);
  await approve(page);
  await completedAnswers(app).waitFor(RUN_PATIENCE);
  expect(readFileSync(join(folder, NOTE), 'utf8')).toBe('周五取土样');

  await page.getByRole('button', { name: /^变更审查 · / }).click();
  const change = pane(app).getByRole('article', { name: NOTE });
  await button(change, '撤销').click();
  // Taking a change back needs a second click, which confirms it.
  await button(page, '校验并撤销').click();
  await change.getByText('已撤销').first().waitFor();
  // The conversation has to learn of it as well as the pane, since its deliverable could otherwise
  // still be opened.
  await page.locator('.stream .deliverable', { hasText: '已撤销' }).waitFor();
  await openDeliverable(app, NOTE);
  await toast(page, '该成果已撤销').waitFor();
}

async function planWeeklyCheck(app: TestApp): Promise<void> {
  const { page } = app;
  await button(page, '定时任务').first().click();
  // Takes the last control of this name, while `startTask` takes the first that begins with it.
  await button(page, '新建任务').last().click();
  await page.getByLabel('名称').fill('土壤周报');
  await page.getByLabel('每次运行的完整指令').fill('读取 试验.csv，说明有没有新的记录');
  await page.getByLabel('计划类型').selectOption('weekly');
  // More than a year ahead even when the test runs on the last day of December, so the plan cannot
  // come due during the test.
  await page.getByLabel('开始时间与执行时刻').fill(`${new Date().getFullYear() + 2}-01-07T09:00`);
  await button(page, '保存自动化').click();
  await page.getByText('每周 · 09:00 · 1 个项目').waitFor();
}

async function findEverythingAgain(app: TestApp): Promise<void> {
  const { page } = app;
  await page.locator('.composer .model', { hasText: MODEL }).waitFor();
  await button(page, basename(app.workspace)).getByText(basename(app.workspace)).click();
  // Each pair holds a piece of a task's title, which comes from its prompt, and a piece of its
  // answer. Together they cover the seven conversations that the steps before the restart have
  // left.
  for (const [title, text] of [
    ['你能做什么', '当前处于演示模式'],
    ['秸秆还田', 'Liu 2021'],
    ['这个文件夹', '小区产量表'],
    ['比较', '产量随施氮量上升'],
    ['samples', '缓冲区已保存'],
    ['试验总结', '报告已保存'],
    ['周五取土样', `已写入 ${NOTE}`],
  ] as const) {
    await page.locator('.sidebar').getByText(title).first().click();
    // Filtering by the text also spans the change of conversation: the answer of the task shown
    // before does not match, so the wait goes on until the right one is there.
    await completedAnswers(app).filter({ hasText: text }).waitFor();
  }
  await button(page, '定时任务').first().click();
  await page.getByText('土壤周报').first().waitFor();
}

// The steps share one application and build on each other. The folder opened in `askAboutFolder`
// is where the figure, the map, the report and the note are written, and after the restart all the
// conversations have to be found again, so the order cannot be changed freely.
test("a newcomer's day, and all of it again after a restart", { timeout: 300_000 }, async () => {
  const folder = temporaryFolder({ ...farmFiles(), '试验.csv': TRIAL_CSV, '试验说明.docx': fixture('trial.docx') });
  const sites = await startScholarlySites(Object.values(STRAW_PAPERS));
  const app = await launchApp({ setup: { secretKey: undefined, sitesPort: sites.port } });
  await app.look(1200, 820);
  await lookAround(app);
  await connectProvider(app);
  await askTheLiterature(app);
  await askAboutFolder(app, folder);
  await drawFigure(app);
  await drawMap(app);
  await writeReport(app);
  await approveAndRevert(app, folder);
  await planWeeklyCheck(app);
  await app.restart();
  await app.look(1200, 820);
  await findEverythingAgain(app);

  // Stopped before the folders are searched, so that what is written on the way out is searched
  // too.
  await app.stop();
  const written = [trialFigure.path, MAP.outputPath, trialReport.path, NOTE];
  // The filter gives the paths that are missing. Just the note was taken back, so the figure, the
  // map and the report must still be there.
  expect(written.filter((path) => !existsSync(join(folder, path)))).toEqual([NOTE]);
  // Polled, since the closing browser may still remove a file between listing and reading.
  await expect.poll(() => [app.home, folder].flatMap((root) => filesHolding(root, KEY))).toEqual([]);
  expect(app.errorLog).not.toContain(KEY);
});

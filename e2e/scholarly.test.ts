/*
 * Drives two research questions through the app's window, with a scripted model and scholarly
 * sites that the test serves itself. The sites must be up before the app is launched, because the
 * launch is given their port. The first test mixes an unsupported claim into the model's draft and
 * checks that the shown answer drops it, then searches, saves and exports papers by hand and
 * restarts the app. In the second the answer is composed by a tool, and the script merely hands it
 * back.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { asRecord, parseJson, trimmedText } from '../contracts/values.ts';
import { STRAW_PAPERS, STRAW_RUN, startScholarlySites } from '../main/testing/scholarly-sites.ts';
import { launchApp } from './harness/app.ts';
import { citedAnswer, FINDINGS, SEARCH_STEPS } from './harness/literature-question.ts';
import { button, conversation, sendPrompt, toast } from './harness/user.ts';

const { meta } = STRAW_PAPERS;
/**
 * A claim that the answer must lose. It links to one of the served papers, so the presence of a
 * link is not enough to keep it.
 */
const PLANTED = { text: '作物产量提高 34.5%', label: '产量数据', link: `https://doi.org/${meta.doi}` };
const DRAFT = citedAnswer([...FINDINGS, PLANTED]);

test('a literature question ends in what its sources bear out; the page then finds, saves and exports the papers', async () => {
  const sites = await startScholarlySites(Object.values(STRAW_PAPERS));
  // Once the search steps are used up, every further request gets the same draft. A request to
  // rewrite would bring the claim back, so its absence cannot be the model's doing.
  const app = await launchApp({ setup: { sitesPort: sites.port }, script: (_, index) => SEARCH_STEPS[index] ?? DRAFT });
  const { page } = app;

  await sendPrompt(page, STRAW_RUN.prompt);
  const answer = conversation(page).locator('.prose').last();
  // The answer is read only after this notice has appeared, since the text shown before it may
  // still change.
  await answer.getByText('部分具体结论仍缺少可核验依据').waitFor({ timeout: 90_000 });
  for (const { text, label, link } of FINDINGS) {
    expect(await answer.textContent()).toContain(text);
    expect(await answer.getByRole('link', { name: label }).getAttribute('href')).toBe(link);
  }
  expect(await answer.textContent()).not.toContain('34.5');
  const { id: taskId = '' } = (await app.call('bootstrap')).tasks[0] ?? {};
  const { activities } = await app.waitForTask(taskId);
  expect(activities.find(({ label }) => label === '完成批量专业文献检索')?.detail).toMatch(
    /^3\/3 组检索完成；正式题录 4 条/,
  );

  await button(page, '专业检索').click();
  const query = page.getByPlaceholder('检索主题、题名、作者、DOI 或研究问题');
  await query.fill('秸秆还田 有机碳');
  await query.press('Enter');
  await page.getByText('官网 3 · 多库 0 · 权威题录 0 · 候选 0').waitFor();
  await page.getByRole('button', { name: meta.title }).click();
  await button(page, '保存到依据库').click();
  await toast(page, '已保存到依据库').waitFor();
  // Three papers were found and one is saved, so the export from the results has 3 entries and the
  // one from the saved tab has 1.
  await button(page, 'RIS').click();
  await toast(page, '已导出 3 条').waitFor();
  await page.getByRole('tab', { name: '已保存' }).click();
  await button(page, 'BibTeX').click();
  await toast(page, '已导出 1 条').waitFor();

  const { artifacts } = await app.task(taskId);
  // Relies on the order of the clicks above: the last two artifacts are the RIS file and then the
  // BibTeX file.
  const [ris, bibtex] = artifacts.slice(-2).map(({ path }) => readFileSync(join(app.workspace, path), 'utf8'));
  // Each RIS record closes with an `ER` line, so counting those lines counts the papers.
  expect(ris?.match(/^ER {2}-/gm)).toHaveLength(3);
  expect(bibtex).toContain(`@article{changliu20211,\n  title = {${meta.title}}`);
  expect(readdirSync(join(app.workspace, 'references'))).toHaveLength(2);

  await page.getByRole('tab', { name: '专业术语' }).click();
  await page.getByPlaceholder('检索农业、土壤、作物、养分或空间术语').fill('土壤');
  await button(page, '检索 AGROVOC').click();
  await page.getByText('陆地表面能够生长植物的疏松表层。').waitFor();

  await app.restart();
  // The saved paper must come back from storage, with its grade, after the restart.
  expect(await app.call('listResearchLibrary')).toMatchObject([{ doi: meta.doi, evidenceGrade: 'publisher-verified' }]);
});

test('a person is investigated in the controlled browser, and the model passes the composed answer on', async () => {
  const official = 'https://zh.njau.edu.cn/info/1.htm';
  const sites = await startScholarlySites([
    { ...meta, authors: ['Wei Zhang'], title: 'Graphene anodes', abstract: '', journal: 'Carbon' },
  ]);
  // Adds pages by host name to the sites that are already running: a result list, a search page
  // that links to the notice, and the notice itself.
  Object.assign(sites.routes, {
    's.wanfangdata.com.cn':
      '<p>找到 9 条文献</p><p>1.有机肥对稻田土壤团聚体的影响 [期刊论文] 张伟 李晓明-《土壤学报》 2021年3期</p>',
    'www.baidu.com': `<a href="${official}">硕士研究生答辩公告</a>`,
    'zh.njau.edu.cn': '<title>答辩公告</title><p>硕士研究生：张伟</p>',
  });
  const queries = [{ query: '张伟 土壤', channel: 'either', stance: 'neutral', purpose: '身份与成果' }];
  // Takes over the arguments of the other question's plan and replaces only what differs for this
  // one.
  const plan = { ...STRAW_RUN.plan.arguments, objective: '核验张伟的身份', mode: 'fact-check', queries };
  const steps = [
    { toolCalls: [{ name: 'plan_retrieval', arguments: plan }] },
    { toolCalls: [{ name: 'investigate_academic_person', arguments: { name: '张伟' } }] },
  ];
  const app = await launchApp({
    setup: { sitesPort: sites.port },
    // After the plan and the investigation there are two results and no step left, so the reply is
    // the `answerMarkdown` field of the last result. What the checks below read was therefore
    // composed by the tool, not written in this script.
    script: ({ toolResults }) =>
      steps[toolResults.length] ?? trimmedText(asRecord(parseJson(toolResults.at(-1) ?? '')).answerMarkdown),
  });

  await sendPrompt(app.page, '张伟是谁？他发表过哪些论文');
  const answer = conversation(app.page).locator('.prose', { hasText: '边界：' });
  await answer.waitFor({ timeout: 90_000 });
  // The `s` flag lets `.` cross line breaks, so the parts may stand in different paragraphs but
  // must keep this order.
  expect(await answer.textContent()).toMatch(/1 篇期刊论文.*与硕士研究生身份.*另有 1 条候选未计入.*土壤学报，2021/s);
  expect(await answer.getByRole('link', { name: '答辩公告' }).getAttribute('href')).toBe(official);
});

/*
 * Runs the investigation tool against local scholarly sites and a scripted browser, and checks the
 * records, coverage, answer and evidence that come out. The helper investigate starts the sites,
 * adds pages to their routes, calls the tool and parses its JSON output; the cases differ in the
 * papers, hits, pages and browser services they hand it. The last case instead drives a whole
 * agent run, to see that the investigation does not keep other work from being finished.
 */
import { expect, test } from 'vitest';
import { call, calls, openEngine, planActions, planQueries, write } from '../../../../agent/testing/test-engine.ts';
import type { BrowserActionResult, BrowserSnapshot } from '../../../../research/research-browser.ts';
import {
  articlePage,
  enginesOn,
  type Paper,
  startScholarlySites,
  type WebHit,
} from '../../../../testing/scholarly-sites.ts';
import type { AgentToolServices } from '../../../services.ts';
import { toolWorkspace } from '../../../testing.ts';

const OFFICIAL_PAGE = 'https://zh.njau.edu.cn/info/1.htm';
/**
 * Each item tries a different rule: the first runs its authors together without separators, the
 * second shares 王建国 with the first, the third has only the name in common, the fourth is a thesis
 * and the fifth a patent. The totals 58 and 31 cover far more than the five items shown.
 */
const DATABASE_LIST = `找到 58 条文献 期刊论文 (31)
  1.目录 有机肥对稻田土壤团聚体的影响 [期刊论文] 张伟李晓明王建国-《土壤学报》 2021年3期 摘要 pH 5.6 时
  2.一种取样器的改进 [期刊论文] 张伟 王建国 等-《实验技术》 2020年1期
  3.高速公路路基沉降 [期刊论文] 张伟 赵刚-《公路》 2019年2期
  4.生物炭对氮素淋失的影响 [硕士论文] 张伟 南京农业大学 2022年
  5.一种堆肥装置 [专利] 张伟 已选择 0 条`;

function paper(doi: string, title: string, ...authors: string[]): Paper {
  return { title, authors, year: 2021, journal: 'Scientific Reports', doi: `10.1234/${doi}` };
}

function shown(url: string, fields: Partial<BrowserSnapshot>): BrowserActionResult {
  return {
    action: 'open',
    detail: '',
    snapshot: { url, title: '', text: '', truncated: false, elements: [], ...fields },
  };
}

/**
 * The name is given in curly quotes, which readPerson must strip. The browser services are spread
 * last, so a case can also replace the search services of the engines, as the offline case does.
 */
async function investigate(
  args: object,
  { papers = [] as Paper[], hits = [] as WebHit[], pages = {}, browser = {} as AgentToolServices },
) {
  const sites = await startScholarlySites(papers, hits);
  Object.assign(sites.routes, pages);
  const result = await toolWorkspace().run(
    'investigate_academic_person',
    { name: '“张伟”', ...args },
    { ...enginesOn(sites).services, ...browser },
  );
  const data = JSON.parse(result.output);
  // Sorted, so the cases assert which records are in a list and not their order.
  const titles = (list: string): string[] => data[list].map(({ title }: Paper) => title).sort();
  return { ...result, data, titles };
}

test('a record counts by a subject, a hint or a co-author of one that counts; the name alone is not enough', async () => {
  // A counts by its subject, soil. B has no subject but shares Li Xiaoming with A, written in
  // another order, and C shares Anna Berg with B, so attribution must go on from record to record.
  // D counts by the hint 王建国. In E, nitrogen-doped is excluded as a subject and the initial in X
  // Li is too weak a link. F has the right subject but another author.
  const papers = [
    paper('a', 'A: soil carbon in paddies', 'Wei Zhang', 'Xiao-Ming Li'),
    paper('b', 'B: a new sampler', 'Li Xiaoming', 'Zhang Wei', 'Anna Berg'),
    paper('c', 'C: calibration notes', 'Anna Berg', 'W Zhang'),
    paper('d', 'D: sensor drift', 'Wei Zhang', 'Jianguo Wang'),
    paper('e', 'E: nitrogen-doped graphene', 'Wei Zhang', 'X Li'),
    paper('f', 'F: soil salinity', 'Weiming Zhang Weiss'),
  ];
  const { titles, data, detail } = await investigate({ collaboratorHints: ['王建国'] }, { papers });
  expect(titles('formalRecords').map((title) => title[0])).toEqual(['A', 'B', 'C', 'D']);
  expect(titles('candidateRecordsNotForCitation').map((title) => title[0])).toEqual(['E', 'F']);
  expect(data.coverage).toMatchObject({ needsBrowserFollowUp: true, failedChannels: [] });
  expect(data.coverage.plannedWebQueries).toHaveLength(8);
  expect(detail).toMatch(/动态数据库未成功读取，不把零命中当作无文献。$/);
});

// Both texts contain 硕士研究生, but in the second it belongs to 硕士研究生导师, a supervisor. The answer may
// claim student status for the first alone.
test.each([
  ['硕士研究生张伟论文答辩', '可核对姓名与硕士研究生身份。'],
  ['张伟，教授，硕士研究生导师', '可核对姓名。'],
])('an official page that says %s', async (text, claim) => {
  const article = { ...paper('a', '有机肥对稻田土壤团聚体的影响', '张伟', '李晓明'), journal: '土壤学报' };
  const { data, titles, academicPersonEvidence } = await investigate(
    {},
    {
      hits: [
        { title: '张伟 [简介]', url: OFFICIAL_PAGE, foundBy: /答辩/ },
        { title: article.title, snippet: '张伟', url: 'https://www.chinaagrisci.com/a', foundBy: /chinaagrisci/ },
      ],
      pages: { 'zh.njau.edu.cn': `<p>${text}</p>`, 'www.chinaagrisci.com': articlePage(article) },
      browser: { browserOpenPage: async (url) => shown(url, { text: DATABASE_LIST }) },
    },
  );
  // The article found on the web is also the first item of the database list, yet it counts once.
  // With the sampler that makes two journal articles, while the thesis is counted apart and the
  // patent appears in neither list.
  expect(titles('formalRecords')).toEqual(['一种取样器的改进', article.title]);
  expect(titles('candidateRecordsNotForCitation')).toEqual(['高速公路路基沉降']);
  expect(academicPersonEvidence).toMatchObject({ subject: '张伟', journalArticles: 2, theses: 1 });
  expect(data.coverage).toMatchObject({
    needsBrowserFollowUp: false,
    browserEvidence: { totalFound: 58, journalTotal: 31, visibleItemCount: 5 },
  });
  expect(data.answerMarkdown).toContain('**2 篇期刊论文**和**1 篇学位论文**');
  // The hit's title has square brackets, which would break the Markdown link, so the answer shows
  // it without them.
  expect(data.answerMarkdown).toContain(`[张伟 简介](${OFFICIAL_PAGE})是学校/学院官方原页，${claim}`);
  expect(data.answerMarkdown).toContain(`1. [${article.title}](https://www.chinaagrisci.com/a) — 土壤学报，2021`);
});

test('leaves a security check to the user, and finds the identity page in the browser', async () => {
  const challenge = { kind: 'captcha', requiresUserAction: true, message: '' } as const;
  const link = (id: string, label: string, href: string) => ({ id, label, href, tag: 'a', role: 'a', disabled: false });
  // The shop has the strongest word in its label but a foreign host. The defence notice must win
  // over the plain name before it.
  const elements = [
    link('shop', '张伟答辩服装', 'https://shop.example.com/'),
    link('name', '张伟', 'https://www.baidu.com/link?url=1'),
    link('defence', '答辩公告', 'https://www.baidu.com/link?url=2'),
  ];
  const browser: AgentToolServices = {
    browserOpenPage: async (url) => shown(url, url.includes('wanfang') ? { challenge } : { elements }),
    // Only the right link leads to a text with the name, here with a blank between its characters,
    // which the name check must ignore.
    browserClick: async (id) => shown(OFFICIAL_PAGE, { text: id === 'defence' ? '答辩人：张 伟' : '' }),
  };
  const { data, detail } = await investigate({ institutionHints: ['中国科学院', '南京农业大学'] }, { browser });
  // The university was given second, yet its search must come first because it scores higher than
  // the academy.
  expect(decodeURIComponent(data.coverage.browserIdentityEvidence.searchUrl)).toBe(
    'https://www.baidu.com/s?wd="张伟" 南京农业大学',
  );
  // The page found in the browser covers identity, but the unread database alone still calls for a
  // follow-up.
  expect(data.coverage).toMatchObject({
    identityLensCovered: true,
    needsBrowserFollowUp: true,
    browserEvidence: { requiresUserAction: true },
  });
  expect(data.answerMarkdown).toMatch(/^核验结论：本轮尚未取得/);
  expect(detail).toContain('完成安全验证');
});

test('has failed when every search has, and still tells what the browser met', async () => {
  const offline = () => Promise.reject(new Error('offline'));
  // Both search services exist and reject, so the tool gets past its check for them and must
  // report the failures itself.
  const { failed, academicPersonEvidence, data } = await investigate(
    {},
    { browser: { researchSearch: offline, webSearch: offline, browserOpenPage: offline } },
  );
  expect([failed, academicPersonEvidence, data.coverage.failedChannels.length]).toEqual([true, undefined, 8]);
  // The error list must match in length too: without hints there is a single result page, hence
  // one error.
  expect(data.coverage).toMatchObject({
    browserEvidence: { error: 'offline' },
    browserIdentityEvidence: { errors: ['www.baidu.com: offline'] },
  });
});

test('a covered investigation leaves the run free to do what else was asked', async () => {
  const article = { ...paper('a', '有机肥对稻田土壤团聚体的影响', '张伟', '李晓明'), journal: '土壤学报' };
  const sites = await startScholarlySites([article], [{ title: '张伟', url: OFFICIAL_PAGE, foundBy: /答辩/ }]);
  Object.assign(sites.routes, { 'zh.njau.edu.cn': '<p>张伟，教授</p>' });
  const services: AgentToolServices = {
    ...enginesOn(sites).services,
    browserOpenPage: async (url) => shown(url, { text: DATABASE_LIST }),
  };
  const { run, readFile } = await openEngine({ provider: { protocol: 'anthropic' } });
  const investigation = call('investigate_academic_person', { name: '张伟' });
  // The script has three model turns: plan and investigate, write the file, then answer. The file
  // and the final answer show that the run was not stopped after the investigation.
  const { answer } = await run(
    '南京农业大学的张伟教授是谁？把他的论文清单保存到 papers.md',
    [
      calls(planActions('papers.md'), planQueries('web', '张伟 南京农业大学'), investigation),
      calls(write('papers.md', '- 有机肥对稻田土壤团聚体的影响')),
      '张伟是南京农业大学教授，清单已保存到 papers.md。',
    ],
    { services },
  );
  expect(readFile('papers.md')).toContain('有机肥');
  expect(answer).toContain('清单已保存到 papers.md');
});

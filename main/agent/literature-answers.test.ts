// Whole answers to a literature question, through the real engine, tools, searches and guards.

import { describe, expect, test } from 'vitest';
import {
  enginesOn,
  type Paper,
  publisherAddress,
  STRAW_PAPERS,
  STRAW_RUN,
  startScholarlySites,
} from '../testing/scholarly-sites.ts';
import { call, calls, openEngine, planQueries } from './testing/test-engine.ts';

const { meta, longTerm, chinese, nullEffect } = STRAW_PAPERS;
const doi = (paper: Paper) => `https://doi.org/${paper.doi}`;
/**
 * A claim of cause, which needs a counter-search behind it. One test below runs that search
 * without a hit and the claim stays; another makes it fail and the answer gets a notice.
 */
const CAUSAL_FINDING = `大团聚体的形成导致有机碳得到更多保护（[Zhao 2018](${doi(longTerm)})）。`;

/**
 * Plays one question through a new engine. The scripted model first makes the tool calls in
 * `searches`, one step per request, and then replies with `draft`. What comes back is the answer
 * after the guards, and how often the model was asked again.
 */
async function answerWith(
  draft: string,
  papers: Paper[] = Object.values(STRAW_PAPERS),
  prompt = STRAW_RUN.prompt,
  searches = [STRAW_RUN.plan, STRAW_RUN.batch].map((step) => calls(step)),
) {
  const { services } = enginesOn(await startScholarlySites(papers));
  const { run, model } = await openEngine();
  const { answer, task } = await run(prompt, [...searches, draft], { services });
  // Without this check a broken search could pass unnoticed, and the answer would be judged
  // against evidence that never arrived.
  expect(task.activities.filter(({ status }) => status === 'failed')).toEqual([]);
  // Each search step takes one request and the draft takes one more. With two steps and an
  // accepted draft that is 3 - 2 - 1 = 0; a further request means that the draft was sent back.
  return { answer, sentBack: model.requests.length - searches.length - 1 };
}

/**
 * Drafts that must come through unchanged. They vary how a claim is tied to its source (link in
 * the sentence, numbered reference, table row, link after the paragraph) and how a finding is
 * written: 3.2 Mg/ha or 3.2 t/hm², a hyphen or a dash in a range, bold or italic marks inside the
 * claim.
 */
const TRUE_ANSWERS = {
  'inline links': `秸秆还田总体上提高土壤有机碳，但效应因土层和质地而异。

- 一项汇总 176 项田间研究的荟萃分析显示，秸秆还田使土壤有机碳显著提高了12.8%（P < 0.05），作物产量提高 7.5%（[Liu 等，2021](${doi(meta)})）。
- 还田 8 年后，0-20 cm 土层有机碳储量增加 3.2 Mg/ha，容重降低 6%（[Zhao 等，2018](${doi(longTerm)})）。
- 黑土连续10年深翻还田，有机碳含量提高15.3%，微生物量碳提高28.6%，见[王建国等](${publisherAddress(chinese)})。

然而，25 个长期试验中，30 cm 以下土壤有机碳没有显著变化（p = 0.41）（[Powlson，2019](${doi(nullEffect)})）。稻田甲烷排放同时增加 110.7%（[Liu 等，2021](${doi(meta)})），这是该措施的局限。`,

  'numbered references': `## 结论

秸秆还田显著增加土壤有机碳，平均增幅为 12.8% [1]。大团聚体的形成导致有机碳得到更多保护 [2]。在黑土上，有机碳含量提高了 15.3% [3]。

结果并不一致：砂质土壤的深层有机碳未见显著变化 [4]。

## 参考文献

1. Liu C, Lu M, Cui J. ${meta.title}. ${meta.journal}, 2021. ${doi(meta)}
2. Zhao H, Müller A. ${longTerm.title}. ${longTerm.journal}, 2018. DOI: ${longTerm.doi}
3. 王建国, 李晓明. ${chinese.title}. 土壤学报, 2022. ${doi(chinese)}
4. Powlson D. ${nullEffect.title}. ${nullEffect.journal}, 2019. ${doi(nullEffect)}`,

  'a table': `本轮检出的主要证据如下，其中存在不一致的结果。

| 研究 | 主要发现 | 来源 |
|---|---|---|
| 全球荟萃分析 | 有机碳提高 12.8%，产量提高 7.5% | [Liu 2021](${doi(meta)}) |
| 小麦-玉米轮作 | 碳储量增加 3.2 Mg ha-1，容重下降 6% | [Zhao 2018](${doi(longTerm)}) |
| 黑土定位试验 | 微生物量碳提高 28.6% | [王建国 2022](${doi(chinese)}) |
| 砂质土深层 | 对有机碳无显著影响（p = 0.41） | [Powlson 2019](${doi(nullEffect)}) |`,

  'a link after its paragraph': `Liu 等（2021）整合了 176 项研究。与秸秆移除相比，还田使土壤有机碳增加 12.8%。不过，稻田甲烷排放上升了 110.7%。[查看原文](${publisherAddress(meta)})

以上结论来自摘要，适用条件仍需阅读全文确认。`,

  'a review with headings': `## 总体效应

**秸秆还田通常提高表层土壤有机碳。** [Liu 等（2021）](${doi(meta)})的荟萃分析纳入了 176 项田间研究，发现秸秆还田使 SOC 显著提高 12.8%（*P* < 0.05）；作物产量同步增加 7.5%。

## 机制

[Zhao 和 Müller（2018）](${doi(longTerm)})指出，秸秆还田促进大团聚体形成，从而增强对有机碳的物理保护；0–20 cm 碳储量提高 3.2 t/hm²，土壤容重下降 6%。

## 反证与局限

1. 研究表明，秸秆还田对 30 cm 以下的有机碳**无显著影响**（[Powlson, 2019](${doi(nullEffect)})）。
2. 还田使稻田 CH₄ 排放增加 110.7%，可能抵消部分固碳收益（[Liu 等，2021](${doi(meta)})）。

本轮检出 4 篇正式题录，并非完整清单。`,

  English: `Straw return significantly increased soil organic carbon by 12.8% across 176 field studies ([Liu et al., 2021](${doi(meta)})). However, it had no significant effect below 30 cm ([Powlson, 2019](${doi(nullEffect)})).`,
};

describe('true findings stay', () => {
  test.each(Object.entries(TRUE_ANSWERS))('%s', async (_, draft) => {
    // The text alone would not be enough: a draft that was sent back and then repeated would look
    // the same, so the count of extra requests is compared too.
    expect(await answerWith(draft)).toEqual({ answer: draft, sentBack: 0 });
  });

  test('a counter-search without hits counts as run', async () => {
    // The plan is reduced to the queries that take a side, and each of them is then searched by
    // its own call, so the plan and the searches made match exactly.
    const queries = STRAW_RUN.plan.arguments.queries.filter(({ stance }) => stance !== 'neutral');
    const searches = [
      calls(call('plan_retrieval', { ...STRAW_RUN.plan.arguments, queries })),
      ...queries.map(({ query }) => calls(call('research_search', { query }))),
    ];
    const draft = `${CAUSAL_FINDING}本轮反证检索未命中。`;
    // The pattern ties the paper to queries that speak of a meta-analysis. The counter-search
    // therefore runs and comes back empty, which is not the same as a search that failed.
    const papers = [{ ...longTerm, foundBy: /meta-analysis/ }];
    expect((await answerWith(draft, papers, STRAW_RUN.prompt, searches)).answer).toBe(draft);
  });
});

describe('what the sources do not bear out goes', () => {
  // Stands before each falsehood below, to show that the guard takes out the false sentence and
  // not the whole answer.
  const truth = `秸秆还田使土壤有机碳提高 12.8%（[Liu 2021](${doi(meta)})）。`;
  // The last column is a fragment that must be gone from the answer. Some falsehoods are close to
  // the truth: 28.6% is a real figure, but of the paper by 王建国, and 110.7% is the right size with
  // the direction turned round.
  test.each([
    ['a false number', `作物产量提高 34.5%（[Liu 2021](${doi(meta)})）。`, '34.5%'],
    ["another paper's number", `作物产量提高 28.6%（[Liu 2021](${doi(meta)})）。`, '28.6%'],
    ['a reversed finding', `稻田甲烷排放降低了 110.7%（[Liu 2021](${doi(meta)})）。`, '降低了 110.7%'],
    [
      'a false significance',
      `秸秆还田显著提高 30 cm 以下土壤有机碳（[Powlson 2019](${doi(nullEffect)})）。`,
      '显著提高 30 cm',
    ],
    ['a paper that was not found', '另一研究发现有机碳提高 41%（https://doi.org/10.1234/invented）。', '41%'],
  ])('%s', async (_, falsehood, mark) => {
    const { answer } = await answerWith(`${truth}\n\n${falsehood}\n\n结果存在不一致与局限。`);
    expect(answer).toContain(truth);
    expect(answer).not.toContain(mark);
  });

  test('is named to the model at once, which mends it with one more request', async () => {
    const { services } = enginesOn(await startScholarlySites(Object.values(STRAW_PAPERS)));
    const { run, model } = await openEngine();
    const mended = `${truth}但结果并不一致。`;
    // The model gets two drafts to give: the first adds a false yield figure to the true sentence,
    // the second leaves it out and admits mixed results.
    const drafts = [`${truth}作物产量提高 34.5%（[Liu 2021](${doi(meta)})）。`, mended];
    const { answer } = await run(STRAW_RUN.prompt, [calls(STRAW_RUN.plan), calls(STRAW_RUN.batch), ...drafts], {
      services,
    });
    // Two tool steps and two drafts make four requests. A fifth would mean that the mended draft
    // was refused as well.
    expect([answer, model.requests.length]).toEqual([mended, 4]);
    // The request for a mend lists the offending sentence as a numbered item, so the model can see
    // what to change.
    expect(model.requests.at(-1)?.lastUserText).toContain('1. 作物产量提高 34.5%');
  });

  test('a cause, when no source answered the counter-search', async () => {
    const sites = await startScholarlySites([longTerm]);
    // Every route is wrapped so that a request with `significant` in its query string fails with
    // status 500, while others reach the original route, be it a function or a fixed response.
    // Only the counter-search is lost. answerWith cannot be used here, since it starts its own
    // sites from a list of papers.
    for (const [name, route] of Object.entries(sites.routes)) {
      sites.routes[name] = (request, response) => {
        if (request.url.search.includes('significant')) return { status: 500 };
        return typeof route === 'function' ? route(request, response) : route;
      };
    }
    const replies = [calls(STRAW_RUN.plan), calls(STRAW_RUN.batch), CAUSAL_FINDING];
    const { answer } = await (await openEngine()).run(STRAW_RUN.prompt, replies, enginesOn(sites));
    expect(answer).toContain('本轮尚未完成反证检索');
  });

  test('a search that found nothing says so', async () => {
    // The plan and the search use the same query, and there are no papers to hit. The answer is
    // honest about that, yet a quoted line on the state of the evidence is still expected in it.
    const searches = [
      calls(planQueries('research', '蚯蚓粪 茶园')),
      calls(call('research_search', { query: '蚯蚓粪 茶园' })),
    ];
    const { answer } = await answerWith('本轮未命中。', [], '请检索茶园蚯蚓粪的文献', searches);
    expect(answer).toContain('> 证据状态：');
  });
});

// Editing, translating and proofreading. The prompts speak of papers, findings and percentages,
// but the claims are the user's own text, so no search is scripted and the draft must pass on the
// first request.
test.each([
  [
    '请润色这篇论文的摘要：秸秆还田使土壤有机碳显著提高 12.8%（P < 0.05）',
    '秸秆还田显著提高了土壤有机碳含量，增幅为 12.8%（P < 0.05）。',
  ],
  ['把这段论文结论翻译成英文：施氮导致产量提高 18%', 'Nitrogen application caused an 18% increase in yield.'],
  ['校对这句话：研究表明生物碳使土壤 pH 提高 0.6 个单位', '研究表明，生物炭使土壤 pH 提高 0.6 个单位。'],
])('%s needs no literature', async (prompt, draft) => {
  expect(await answerWith(draft, [], prompt, [])).toEqual({ answer: draft, sentBack: 0 });
});

test('an earlier answer is shortened or translated without another search, and without a new claim', async () => {
  const { services } = enginesOn(await startScholarlySites(Object.values(STRAW_PAPERS)));
  const { run } = await openEngine();
  const searches = [STRAW_RUN.plan, STRAW_RUN.batch].map((step) => calls(step));
  // Puts a sourced answer into the conversation. The runs that follow use the same engine and
  // script no search, so their claims can rest only on what was found here.
  await run(STRAW_RUN.prompt, [...searches, TRUE_ANSWERS['inline links']], { services });
  const link = `（[Liu 等，2021](${doi(meta)})）。`;
  for (const [prompt, draft] of [
    ['太长了，缩成两句话，只留最重要的文献', `秸秆还田使土壤有机碳平均提高 12.8%${link}稻田甲烷排放也会增加${link}`],
    ['翻译成英文', `Straw return increased soil organic carbon by 12.8% ([Liu et al., 2021](${doi(meta)})).`],
  ] as const) {
    expect((await run(prompt, [draft], { services })).answer).toBe(draft);
  }
  // 12.8% stood in the earlier answer and 34.5% did not. Both carry the same link, so a citation
  // alone does not save the new figure.
  const draft = `作物产量提高 34.5%${link}秸秆还田使土壤有机碳提高 12.8%${link}`;
  const { answer } = await run('再精简一点', [draft], { services });
  expect(answer).toContain('12.8%');
  expect(answer).not.toContain('34.5%');
});

test('an answer that tells of searches without a network is neither sent back nor annotated', async () => {
  const { services } = enginesOn({
    // Every fetch is rejected and every lookup gives no address, as on a machine without a
    // network.
    fetch: () => Promise.reject(new Error('offline')),
    lookup: async () => [],
  } as never);
  const { run, model } = await openEngine();
  const draft = '文献数据库现在都连不上，所以没有检索到任何文献，暂时写不出带参考文献的段落。请联网后再试。';
  const searches = [STRAW_RUN.plan, STRAW_RUN.batch].map((step) => calls(step));
  expect((await run(STRAW_RUN.prompt, [...searches, draft], { services })).answer).toBe(draft);
  // Two search steps and one draft: the answer was accepted at once although both steps ran
  // offline.
  expect(model.requests).toHaveLength(3);
});

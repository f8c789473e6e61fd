/*
 * Checks the search for counter-evidence from the query to the final answer. The first two tables
 * cover the wording: which words complete a query, and which queries already seek the opposite.
 * The rest audits an answer against a plan with a single challenge query, whose run is simulated
 * by a set of keys and a count of records. The last test reads the rewritten answer as a whole and
 * feeds it back in.
 */
import { expect, test } from 'vitest';
import {
  auditRetrievalFalsification,
  enforceRetrievalFalsificationBoundaries,
  hasChallengeIntent,
  materializeChallengeQuery,
} from './retrieval-falsification.ts';

/**
 * "Q!" is normalized to "q", the key under which the simulated evidence is stored, so these cases
 * also depend on the normalization.
 */
const planFor = (objective: string) => ({
  objective,
  mode: 'literature' as const,
  queries: [{ query: 'Q!', channel: 'research' as const, stance: 'challenge' as const, purpose: '' }],
});
/** Without a number, only the search for support was run. */
const ran = (records?: number) => ({
  successfulQueryKeys: new Set(records === undefined ? ['support'] : ['q']),
  evidenceCountByQuery: new Map([['q', records ?? 0]]),
});

test.each([
  ['生物炭', '未复现的研究', '增产', '生物炭 零效应 局限'],
  ['生物炭', '是否废止', '增产', '生物炭 废止 替代'],
  ['张三', '寻找反例', '核实作者', '张三 同名 误判'],
  ['Li Wei', 'rule out a namesake', '', 'Li Wei namesake disambiguation'],
  ['biochar limitations', 'null result', '', 'biochar limitations'],
  ['biochar', 'more studies', '', 'biochar'],
  ['biochar yield', '寻找反例', '增产', 'biochar yield null effect limitations'],
  ['biochar no significant effect', '寻找反例', '增产', 'biochar no significant effect'],
])('completes %s for %s', (query, purpose, objective, completed) => {
  expect(materializeChallengeQuery(query, purpose, objective)).toBe(completed);
});

test.each([
  ['wheat nitrogen no yield response high soil organic matter', true],
  ['cover crops water use reduces wheat yield', true],
  ['缓释肥 与尿素 产量持平', true],
  ['生物炭 未见增产', true],
  ['wheat nitrogen yield response', false],
  ['no-till soil carbon', false],
  ['无机肥 不同用量 产量差异', false],
  ['盐害 小麦 损失', false],
])('%s seeks the opposite: %s', (query, expected) => {
  // The objective names salt damage and loss itself. That is why the last row, which holds only
  // those setbacks, does not count as a counter-search.
  expect(hasChallengeIntent(query, '盐害造成的损失')).toBe(expected);
});

test.each<[string, number | undefined, string, number]>([
  ['列出论文', undefined, '导致增产。', 0],
  ['影响', undefined, '有局限。', 1],
  ['影响', 0, '导致增产。', 0],
  ['影响', 4, '有局限。', 0],
  ['影响', 4, '导致增产。', 1],
  ['影响', 4, '在肥沃的土壤上几乎不增产。', 0],
])('objective %s with %s challenge records: %s', (objective, records, text, findings) => {
  // The plan holds its challenge query in each row, so one finding means either that it has not
  // run or that its records are left out of the answer.
  expect(auditRetrievalFalsification(text, planFor(objective), ran(records)).findings).toHaveLength(findings);
});

test('where every search has failed, nothing is one-sided', () => {
  // With no successful key at all the audit is not due, although the objective is risky and the
  // challenge query has not run.
  const nothing = { successfulQueryKeys: new Set<string>(), evidenceCountByQuery: new Map<string, number>() };
  expect(auditRetrievalFalsification('文献库连不上。', planFor('影响'), nothing).passed).toBe(true);
});

test('without a counter-search, strong inferences are replaced in place, once', () => {
  const code = '```python\nbest = 1\n```';
  const enforce = (text: string) => enforceRetrievalFalsificationBoundaries(text, planFor('影响'), ran());
  // The link with its question mark, the coefficient "决定系数" and the word "best" inside the code
  // block must survive. Only the causal sentence is replaced.
  const rewritten = enforce(`见 https://a.cn/?q=1 一文。\n\n- 施氮导致酸化。决定系数较高，由你决定。\n\n${code}`);
  expect(rewritten.split('\n\n> 反证覆盖：本轮尚未成功执行')[0]).toBe(
    `见 https://a.cn/?q=1 一文。\n\n- 本轮尚未完成反证检索，该项结论暂不保留。决定系数较高，由你决定。\n\n${code}`,
  );
  // A second pass must neither replace anything further nor add the closing paragraph again.
  expect(enforce(rewritten)).toBe(rewritten);
});

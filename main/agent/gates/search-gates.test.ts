/*
 * Exercises the search and page gates on attempts opened from a user message, with calls and plans
 * built through the same functions that the agent uses. The tests check which calls are refused,
 * how the arguments of accepted ones are rewritten, and when the user is asked. Order matters in
 * them, since a plan adopted before or after a tool result leads to different outcomes.
 */
import { expect, test } from 'vitest';
import type { RetrievalChannel } from '../../../contracts/plans.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { type Call, readCall } from '../calls/call.ts';
import { cleanResult } from '../calls/content-boundary.ts';
import { adoptDeclaredPlan } from '../calls/declared-plans.ts';
import { openAttempt } from '../testing/test-attempt.ts';
import { requireAuthorizedPage } from './page-address-gate.ts';
import { requirePlannedBatch, requirePlannedPerson, requirePlannedQuery } from './search-gates.ts';

/**
 * Three queries are just enough for the gate to demand a batch.
 */
const THREE = ['秸秆还田 有机碳', 'biochar soil carbon', '免耕 温室气体'];

function callOf(attempt: Attempt, name: string, args: JsonObject): Call {
  return readCall(attempt, 0, { id: 'call_0', name, arguments: JSON.stringify(args) });
}

/**
 * Going through adoptDeclaredPlan, and not setting the plan directly, lets it do whatever
 * bookkeeping a declared plan gets, such as the revision that the approval check compares.
 */
function plan(attempt: Attempt, channel: RetrievalChannel, queries: string[]): void {
  adoptDeclaredPlan(
    attempt,
    'plan_retrieval',
    JSON.stringify({ queries: queries.map((query) => ({ query, channel })) }),
  );
}

test('a search runs a planned query, and reads enough pages for an official document', async () => {
  const { attempt } = await openAttempt('耕地保护的最新政策');
  const search = (args: JsonObject) => callOf(attempt, 'web_search', args);
  await expect(requirePlannedQuery(attempt, search({ query: '耕地保护' }))).rejects.toThrow('检索计划缺失');

  plan(attempt, 'web', ['耕地保护 政策']);
  // The refusal lists the planned queries, so the model can pick one of them.
  await expect(requirePlannedQuery(attempt, search({ query: '股票行情' }))).rejects.toThrow(
    'web 检索式：耕地保护 政策。',
  );
  // The call names no query, so the gate fills in the planned one. The message asks for the latest
  // policy, which raises fetchPages from 1 to 3.
  const open = search({ fetchPages: 1 });
  await requirePlannedQuery(attempt, open);
  expect(JSON.parse(open.arguments)).toEqual({ query: '耕地保护 政策', fetchPages: 3 });
});

test('planning completes a counter-query, and the words of the model still find it', async () => {
  const { attempt } = await openAttempt('生物炭能增产吗，找几篇文献');
  const completed = { query: 'biochar loam null effect limitations', stance: 'challenge', purpose: '不增产的情形' };
  const queries = [{ query: 'biochar yield', stance: 'neutral', purpose: '增产' }, completed];
  const output = { objective: '生物炭的效果', queries: queries.map((query) => ({ ...query, channel: 'research' })) };
  adoptDeclaredPlan(attempt, 'plan_retrieval', JSON.stringify(output));
  const search = callOf(attempt, 'research_search', { query: 'biochar loam' });
  await requirePlannedQuery(attempt, search);
  // The two words of the call are not in the plan as they stand. Completed with the purpose and
  // objective of the counter-query they equal it, and the call is rewritten to the full wording.
  expect(search.args.query).toBe(completed.query);
});

test('a large plan goes into one complete batch, while that tool can be used', async () => {
  const { attempt } = await openAttempt('检索文献', { tools: { builtInNames: new Set(['research_search_batch']) } });
  plan(attempt, 'research', THREE);
  const single = () => requirePlannedQuery(attempt, callOf(attempt, 'research_search', { query: THREE[0] }));
  const batch = (queries: string[]) => () =>
    requirePlannedBatch(attempt, callOf(attempt, 'research_search_batch', { queries }));

  // The single search is refused although its query is planned, because the plan is large and the
  // batch tool is available.
  await expect(single()).rejects.toThrow('当前计划含 3 条 research 查询、目标 未设 条');
  expect(batch(THREE)).not.toThrow();
  // Both directions are checked: a batch may neither leave out a planned query nor add one.
  expect(batch(THREE.slice(1))).toThrow('批量检索遗漏 1 条');
  expect(batch([...THREE, '股票行情'])).toThrow('未通过计划门禁的检索式：股票行情');
  // Once the batch tool is blocked, the redirect has to stop, or the model would be sent to a tool
  // that it cannot call.
  attempt.recovery.blockedToolNames.add('research_search_batch');
  await expect(single()).resolves.toBeUndefined();
});

// An empty listing or an empty record list is no content, so a plan made after it needs no
// question. Candidate records count even without formal ones, and an output that lacks its list
// altogether is not taken for empty. Full access does not suppress the question.
test.each([
  { tool: 'list_workspace_files', output: { entries: [] }, asks: 0 },
  { tool: 'list_workspace_files', output: { entries: ['a.md'] }, planFirst: true, asks: 0 },
  { tool: 'list_workspace_files', output: { entries: ['a.md'] }, asks: 1 },
  { tool: 'web_search', output: { records: [] }, asks: 0 },
  { tool: 'web_search', output: { records: [{ title: '耕地' }] }, asks: 1 },
  { tool: 'research_search', output: { formalRecords: [], candidateRecordsNotForCitation: [{}] }, asks: 1 },
  { tool: 'web_search', output: {}, asks: 1 },
])('a search after $tool gave $output (plan first: $planFirst) asks $asks times', async (given) => {
  const { attempt, user } = await openAttempt('查一下', { turn: { autonomyMode: 'full-access' } });
  if (given.planFirst) plan(attempt, 'web', ['耕地保护']);
  const result = { output: JSON.stringify(given.output), label: '', detail: '', kind: 'read' as const };
  await cleanResult(attempt, callOf(attempt, given.tool, {}), result);
  // Here the plan follows the content, so it counts as derived from it. In the planFirst row the
  // same listing arrives after the plan and nothing is asked.
  if (!given.planFirst) plan(attempt, 'web', ['耕地保护']);
  await requirePlannedQuery(attempt, callOf(attempt, 'web_search', { query: '耕地保护' }));
  expect(user.asked).toHaveLength(given.asks);
});

test('an investigation stays on the person whom the conversation names', async () => {
  const { attempt } = await openAttempt('中国农业大学的张福锁教授是谁');
  const investigate = (name: string) =>
    requirePlannedPerson(attempt, callOf(attempt, 'investigate_academic_person', { name }));
  // The name is checked before the plan, so a wrong name gets the name refusal even though no plan
  // exists yet.
  await expect(investigate('李四')).rejects.toThrow('未通过姓名门禁：李四');
  await expect(investigate('张福锁')).rejects.toThrow('人物检索计划缺失');
  plan(attempt, 'web', ['张福锁 中国农业大学']);
  // Surrounding spaces and typographic quotes do not make it another person.
  await expect(investigate(' “张福锁” ')).resolves.toBeUndefined();
});

test('only an address that the user wrote may be read', async () => {
  // Chinese text and punctuation follow the addresses without a space, so finding them must not
  // swallow the characters behind.
  const { attempt } = await openAttempt('请看https://www.moa.gov.cn/a的要点，以及（https://example.org/b）。');
  const readPage = (url: string) => () => requireAuthorizedPage(attempt, callOf(attempt, 'read_web_page', { url }));
  // The fragment is ignored when addresses are compared.
  expect(readPage('https://www.moa.gov.cn/a#top')).not.toThrow();
  expect(readPage('https://example.org/b')).not.toThrow();
  expect(readPage('https://example.org/c')).toThrow('可改读本轮已授权的发布机关页面：https://www.moa.gov.cn/a');
});

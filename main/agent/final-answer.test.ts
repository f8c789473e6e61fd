/*
 * Tests the way of a draft to the user: audits may send it back, rewrites bound what it claims,
 * and delivery splits it into chunks. Some tests call these steps directly on an opened attempt,
 * with retrieval evidence recorded by hand; others run the whole engine with scripted replies. The
 * evidence is kept on the attempt, so the order of recording and auditing matters within a test.
 */
import { describe, expect, test } from 'vitest';
import { emitFinalSmoothly } from './answer/answer-delivery.ts';
import { boundAnswer, enforceRetrievalCompletion } from './answer/answer-rewrites.ts';
import { firstObjection } from './answer/audit-sequence.ts';
import { requestedJson } from './answer/json-answer.ts';
import type { Attempt } from './attempt/attempt.ts';
import { recordRetrievalEvidence } from './retrieval/retrieval-evidence.ts';
import { openAttempt } from './testing/test-attempt.ts';
import { calls, openEngine, write } from './testing/test-engine.ts';

/**
 * The number in the prompt is the goal that the audits measure the evidence against.
 */
const LITERATURE = '请检索 20 篇秸秆还田的文献';
const POLICY = '个人所得税的最新政策是什么';
const NOT_CHECKED = '以上内容未经联网核实，可能不是最新情况。';

/** The labels of the audits that send the same draft back, until none does. */
async function objectionsTo(attempt: Attempt, draft: string): Promise<string[]> {
  // The recursion ends only because an attempt remembers which audits have spoken; one that
  // objected to the same draft forever would never let it return.
  const objection = await firstObjection(attempt, draft);
  return objection ? [objection.label, ...(await objectionsTo(attempt, draft))] : [];
}

describe('the audits', () => {
  // Without a search tool neither prompt leads to an objection, as the model could not comply.
  test.each([
    { prompt: POLICY, canSearch: true, labels: ['补齐最新信息检索'] },
    { prompt: LITERATURE, canSearch: true, labels: ['执行检索就绪审计'] },
    { prompt: POLICY, canSearch: false, labels: [] },
    { prompt: LITERATURE, canSearch: false, labels: [] },
  ])('ask for the search that "$prompt" needs (can search: $canSearch)', async ({ prompt, canSearch, labels }) => {
    const { attempt } = await openAttempt(prompt, { tools: { canSearch } });
    expect(await objectionsTo(attempt, '这是答复。')).toEqual(labels);
  });

  test('come in their order, and judge each state of the evidence once', async () => {
    const { attempt } = await openAttempt(LITERATURE, { tools: { canSearch: true } });
    const found = JSON.stringify({ formalRecords: [{ doi: '10.1/a' }] });
    // Records the same paper under the same DOI at each call, which makes a new state of the
    // evidence without a new paper.
    const search = () => recordRetrievalEvidence(attempt.retrievalEvidence, 'research_search', found, false, '秸秆');
    search();
    // The draft claims a confidence and a statistical result, to draw the later audits as well.
    const labels = await objectionsTo(attempt, '我有 95% 把握。秸秆还田使产量显著提高了 37.5%（p = 0.001）。');
    // The set keeps the order of first appearance and drops repeats of an audit.
    expect([...new Set(labels)]).toEqual(['审计证据与完成度', '校准证据与结论置信度', '独立核验高风险科学声明']);
    // The evidence has not changed since, so even another draft passes.
    expect(await objectionsTo(attempt, '这是答复。')).toEqual([]);
    search();
    // The second search opens the audit again, but the count stays at 1 because the DOI is the
    // same.
    expect((await firstObjection(attempt, '这是答复。'))?.instruction).toContain(
      '正式去重文献 1 篇；已读取网页原页 0 个；用户目标 20 篇',
    );
  });

  test('ask first for the investigation of a person, then for the lens that it left open', async () => {
    const { attempt } = await openAttempt('中国农业大学的张福锁教授是谁', { tools: { canSearch: true } });
    expect((await firstObjection(attempt, '答复'))?.label).toBe('补齐学术人物调查');
    // One official page covers the identity of the person, and the publications stay open.
    const output = JSON.stringify({ coverage: { officialOriginalPageCount: 1 } });
    recordRetrievalEvidence(attempt.retrievalEvidence, 'investigate_academic_person', output, false);
    expect((await firstObjection(attempt, '答复'))?.instruction).toContain('官方身份镜头=已覆盖，学术成果镜头=缺失');
  });

  test('show the user neither the rejected draft nor tool calls written as text', async () => {
    const { run } = await openEngine();
    const markup = '<quillfen_actions>{"actions":[]}</quillfen_actions>';
    // The empty write fails, so the first claim to have written b.md is sent back. After the real
    // write the markup is sent back too, and only the last reply is shown.
    const script = [calls(write('b.md', '')), '已写入 b.md。', calls(write('b.md', '乙')), markup, '已写入 b.md。'];
    const { answer, labels } = await run('写入 b.md', script);
    expect(answer).toBe('已写入 b.md。');
    expect(labels).toEqual(expect.arrayContaining(['修复模型动作协议', '审计目标契约与执行效果']));
  });
});

// Where a row has no text of its own, the draft must come back unchanged. A row without found had
// no search; an empty list is a search without hits.
test.each([
  { why: 'says so below', text: `答复。\n\n${NOT_CHECKED}` },
  { why: 'says so once', draft: '据我所知是这样，但未能联网核实。' },
  {
    why: 'tells of a search without hits',
    found: [],
    text: `答复。\n\n本轮联网检索没有取得可用的网页。${NOT_CHECKED}`,
  },
  { why: 'has its evidence when one had hits', found: [{ title: '公告' }] },
])('an answer about current facts $why', async ({ draft = '答复。', text = draft, found }) => {
  const { attempt } = await openAttempt(POLICY, { tools: { canSearch: true } });
  const output = JSON.stringify({ records: found });
  // An empty array is truthy, so the search without hits is recorded as well.
  if (found) recordRetrievalEvidence(attempt.retrievalEvidence, 'web_search', output, false, '个人所得税');
  expect(await boundAnswer(attempt, draft)).toBe(text);
});

test('a research answer says how far the search really got', () => {
  // Twelve distinct keys stand for twelve verified papers.
  const twelve = { formalKeys: new Set(Array.from({ length: 12 }, (_, key) => `${key}`)), foundRecords: true };
  // The claim of 20 papers gives way to the verified 12, while the sentence about candidates stays
  // as it is.
  const short = enforceRetrievalCompletion('已找到相关论文 20 篇。另获得 120 篇候选。', true, twelve, 20);
  expect(short).toMatch(
    /^本轮已核验 12 篇，尚未达到 20 篇目标。另获得 120 篇候选。\n\n> 完成度：目标 20 篇；本轮累计取得 12 篇/,
  );
  // With a goal of 12 the same evidence is enough, and nothing is added.
  expect(enforceRetrievalCompletion('综述。', true, twelve, 12)).toBe('综述。');
  expect(enforceRetrievalCompletion('综述。', true, { formalKeys: new Set(), foundRecords: false })).toContain(
    '> 证据状态：',
  );
});

// The fourth row was asked for but does not parse, the fifth parses but was not asked for; neither
// is taken.
test.each([
  ['只输出 JSON', '```json\n{"a":1}\n```\n', '{"a":1}'],
  ['Only return json', '```\n[1]\n```', '[1]'],
  ['只输出 JSON', ' {"a":1}', '{"a":1}'],
  ['只输出 JSON', '```json\n{a}\n```', undefined],
  ['给我一个例子', '```json\n1\n```', undefined],
])('only valid JSON that was asked for is taken out of its fence: %s %j', (prompt, text, expected) => {
  expect(requestedJson(text, prompt)).toBe(expected);
});

// A note below the answer would break the JSON, so the finding that out/a.csv does not exist goes
// into the last activity.
test('an answer that was asked for as JSON still parses, and the activities say what the host has to add', async () => {
  const { run } = await openEngine();
  const claim = '{"file":"已保存到 out/a.csv"}';
  const { answer, task } = await run('把结果存成文件，只输出 JSON', [claim]);
  expect(answer).toBe(claim);
  expect(task.activities.at(-1)).toMatchObject({
    label: '核对 JSON 答复',
    detail: '执行情况：项目中没有找到“out/a.csv”，需要时可以让我重新生成。',
  });
});

// Chunks grow with the answer: 25 characters go out about 8 at a time, 5,000 about 46 at a time.
// An empty answer sends none.
test.each([
  [0, 0],
  [25, 3],
  [5_000, 109],
])('an answer of %i characters goes out in %i chunks', async (length, count) => {
  const chunks: string[] = [];
  const sink = { signal: new AbortController().signal, onDelta: (chunk: string) => chunks.push(chunk) };
  await emitFinalSmoothly(sink, '土'.repeat(length));
  // The joined length shows that splitting neither drops nor adds characters.
  expect([chunks.length, chunks.join('').length]).toEqual([count, length]);
});

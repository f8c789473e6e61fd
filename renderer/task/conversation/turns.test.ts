/*
 * Checks the pure helpers behind a conversation view, from cutting a task into turns to wording,
 * scoring and searching what is shown. Small builders make records whose ids double as their text,
 * so an expected result can be read as a line of ids. The turn tests run whole tasks through
 * buildTurns, while the tables further down feed one helper each. The last test needs a DOM, since
 * it searches real elements.
 */
import { describe, expect, test } from 'vitest';
import { refusals } from '../../../contracts/refusals.ts';
import type { ActivitySearchProgress } from '../../../contracts/retrieval.ts';
import type { Task, TaskActivity, TaskMessage } from '../../../contracts/task.ts';
import { createTaskRecord } from '../../kit/kit.ts';
import { humanizeActivityDetail, humanizeActivityLabel } from './activity-wording.ts';
import { artifactPriority } from './artifact-priority.ts';
import { collapseActivities } from './collapse-activities.ts';
import { collectMatches } from './find-matches.ts';
import { latestDocumentEvidence } from './latest-document-evidence.ts';
import { plainExcerpt } from './plain-excerpt.ts';
import { markerPosition, nearestMarker } from './rail-navigation.ts';
import { buildTurns, createTurnKeeper } from './turns.ts';

const createdAt = '2026-03-01T01:00:00.000Z';
/**
 * The role follows from the first letter of the id: u1 is a user message, while a1 or any other id
 * is an assistant's. No status is set, so a test about failure has to add it.
 */
const message = (id: string, runId?: string): TaskMessage => ({
  id,
  role: id.startsWith('u') ? 'user' : 'assistant',
  content: id,
  createdAt,
  runId,
});
const row = (label: string, fields: Partial<TaskActivity> = {}): TaskActivity => ({
  id: label,
  label,
  status: 'completed',
  kind: 'read',
  createdAt,
  ...fields,
});
/**
 * The cast hides that only two fields exist; a helper that reads any other field of the progress
 * gets undefined here.
 */
const progress = (mode: ActivitySearchProgress['mode'], discovered = 3) =>
  ({ mode, discovered }) as ActivitySearchProgress;
/**
 * Leaving out the count passes undefined on, which brings in the default of 3. An explicit 0 stays
 * 0, and the evidence table relies on that.
 */
const search = (status: TaskActivity['status'], discovered?: number) =>
  row('搜', { status, kind: 'search', research: progress('web', discovered) });
const page = (status: TaskActivity['status']) => row('读', { status, research: progress('page') });
const taskWith = (fields: Partial<Task>): Task => ({ ...createTaskRecord(), ...fields });

describe('turns', () => {
  // One line per turn, with the user message first, then the answers, then the activities.
  const outline = (task: Task) =>
    buildTurns(task, []).map((turn) =>
      [turn.user, ...turn.assistants, ...turn.activities].map(({ id }) => id).join(' '),
    );

  test('join their records by run id', () => {
    // Covers each way a record finds its turn. a0 precedes any user message and is dropped. The
    // answer a2 has another run id than u2 but stands in its turn, so the r3 activity lands there.
    // An activity without a run id goes to the first turn, and one with an unknown run id goes
    // nowhere.
    const task = taskWith({
      messages: [message('a0'), message('u1', 'r1'), message('a1', 'r1'), message('u2', 'r2'), message('a2', 'r3')],
      activities: [row('retried', { runId: 'r3' }), row('keyless'), row('lost', { runId: 'gone' })],
    });
    expect(outline(task)).toEqual(['u1 a1 keyless', 'u2 a2 retried']);
  });

  test('show unclaimed steering before the running answer, which then belongs to the last of them', () => {
    const pending = (id: string, steeringRunId?: string) => ({
      id,
      prompt: id,
      attachments: [],
      createdAt,
      updatedAt: createdAt,
      steeringRunId,
    });
    // s1 and s2 are inserted before a1 and take the active run id r1. Three turns then claim r1
    // and the last to register wins, so the activity moves from u1 to s2. The message without a
    // steering run id is not shown.
    const task = taskWith({
      status: 'running',
      activeRunId: 'r1',
      messages: [message('u1', 'r1'), message('a1', 'r1')],
      activities: [row('work', { runId: 'r1' })],
      pendingMessages: [pending('s1', 'r1'), pending('waiting'), pending('s2', 'r1')],
    });
    expect(outline(task)).toEqual(['u1', 's1', 's2 a1 work']);
  });

  test('tell why each failed, unless it was run again', () => {
    const failed = (id: string, runId: string): TaskMessage => ({ ...message(id, runId), status: 'failed' });
    const failedRow = (runId: string, detail: string) => row(detail, { runId, status: 'failed', detail });
    const first = [message('u1', 'r1'), failed('a1', 'r1')];
    const runAgain = [message('u2', 'r2'), failed('a2', 'r2'), message('a3', 'r3')];
    const rowless = [message('u4', 'r4'), failed('a4', 'r4')];
    const last = [message('u5', 'r5'), failed('a5', 'r5')];
    // Each of the four turns takes another path. The first uses the detail of the earliest r1 row,
    // not the second. In the next, a3 is the last answer and has not failed, so there is no error.
    // The third has no row and gets the general sentence. The last turn takes the task's own
    // lastError instead.
    const task = taskWith({
      messages: [first, runAgain, rowless, last].flat(),
      activities: [failedRow('r1', '连接中断'), failedRow('r1', '正在判断'), failedRow('r2', '连接中断')],
      lastError: { message: '额度已用尽', retryable: false, createdAt },
    });
    expect(buildTurns(task, []).map(({ error }) => error?.message)).toEqual([
      '连接中断',
      undefined,
      '这一轮没有完成。',
      '额度已用尽',
    ]);
  });

  test('keep their identity through a snapshot and through text streamed into another turn', () => {
    const keep = createTurnKeeper();
    const task = taskWith({ messages: [message('u1'), message('a1'), message('u2'), message('a2')] });
    const first = keep(buildTurns(task, []));
    const copy = structuredClone(task);
    // Only the message at index 3 is replaced, so the first turn must keep its identity and the
    // second must lose it.
    const streamed = { ...copy, messages: copy.messages.with(3, { ...message('a2'), content: 'more' }) };
    const sameAsFirst = (next: Task) => keep(buildTurns(next, [])).map((turn, index) => turn === first[index]);
    // The keeper remembers its last call, so the order counts: the cloned snapshot is compared
    // with the first build, and the streamed task with that snapshot.
    expect([sameAsFirst(copy), sameAsFirst(streamed)]).toEqual([
      [true, true],
      [true, false],
    ]);
  });
});

// Each case gives a name, the activities in order and the rows that should be left, written as
// label, status and detail.
test.each<[string, TaskActivity[], string[]]>([
  ['internal steps', [row('整理执行步骤'), row('准备检索计划', { status: 'failed' })], []],
  [
    'an earlier run',
    [row('旧', { runId: 'r1' }), row('无'), row('新', { runId: 'r2' })],
    ['无 completed ', '新 completed '],
  ],
  [
    'repeated searches',
    [search('failed'), search('completed'), search('running')],
    ['正在检索网页 running 已完成 3 轮网页检索；实际引用的来源见回答。'],
  ],
  [
    'page reads, one of them failed',
    [page('completed'), page('failed'), page('completed')],
    ['读取来源原页 completed 已读取 2 个来源原页；另有 1 次读取失败，未作为已核实来源。实际引用的来源见回答。'],
  ],
  [
    'a planned search, in its natural order',
    [row('完成证据检索计划'), page('failed'), search('completed')],
    [
      '确定检索范围 completed 已确定检索目标和核对顺序。',
      '检索网页 completed 检索结果已合并；实际引用的来源见回答。',
      '读取来源原页 failed 来源页面暂未能打开，回答将标明未核验内容。',
    ],
  ],
])('the work process of %s', (_name, activities, shown) => {
  // A row without detail still leaves the space before it, hence the trailing blank in the
  // expected texts of the earlier run.
  expect(
    collapseActivities(activities).map(({ label, status, detail = '' }) => `${label} ${status} ${detail}`),
  ).toEqual(shown);
});

// One input is built by the refusals module itself, so a change of its wording shows up here. The
// last input is JSON cut off in the middle with a further JSON text inside, and its failure must
// still be found.
test.each([
  ['复杂度 7/10；web_search · 不受信数据 r2', '任务特征：网页检索'],
  [
    refusals.executionPlanOrder({ id: 'slope', tool: 'derive_terrain_from_dem' }, 'analyze_geotiff'),
    '这一步与执行计划不一致，没有执行。',
  ],
  ['第 2 条 challenge 检索式太短', '检索方向需要调整，已重新制定。'],
  ['JSON 字段 summary.count 不存在；真实成果路径未包含 a.csv', '返回的内容与计划中预期的不一致。'],
  ['真实成果路径未包含 out/a.csv', '没有得到文件：out/a.csv'],
  ['真实工具执行失败（research_search_batch）', '真实工具执行失败（文献检索）'],
  [
    '计划已失效（{"ok":false,"observedOutput":{"failure":"缺少输出：a.csv","stdout":"p = 0.01"}}）。请重新调用 plan_execution。',
    '计划已失效（缺少输出：a.csv）。请重新调用执行计划。',
  ],
  ['未完成：{"ok":false,"tool":"x","error":"{\\"failure\\":\\"内存不足\\",\\"stdo', '未完成：内存不足'],
])('the detail %s reads %s', (detail, shown) => expect(humanizeActivityDetail(detail)).toBe(shown));

// Without a status the label stays as it is, which turnDetail relies on for a turn that awaits the
// user.
test.each([
  [undefined, '等待批准终端命令'],
  ['running', '正在运行终端命令'],
  ['waiting', '终端命令已停止'],
  ['failed', '终端命令未完成'],
] as const)('a command that is %s reads %s', (status, shown) =>
  expect(humanizeActivityLabel('等待批准终端命令', status)).toBe(shown),
);

// The first question names a document but no time word, so it gives nothing. The second has the
// two words in reverse order, and its failed page read is not counted.
test.each<[string, TaskActivity[], unknown]>([
  ['请总结这份标准', [], undefined],
  ['标准的最新版本', [page('completed'), page('failed')], { status: 'page-read', pageCount: 1 }],
  ['最新的国家标准', [search('completed')], { status: 'search-only', pageCount: 0 }],
  ['现行政策', [search('completed', 0)], { status: 'unsearched', pageCount: 0 }],
])('the evidence for %s', (text, activities, evidence) =>
  expect(latestDocumentEvidence(text, activities)).toEqual(evidence),
);

test.each([
  ['研究报告.docx', '研究报告.docx', 'ready', 88],
  ['run-log.txt', 'run-log.txt', 'ready', -84],
  ['数据汇总.xlsx', 'temp/数据汇总.xlsx', 'draft', -35],
] as const)('%s at %s scores by its name and place', (name, path, status, score) => {
  expect(artifactPriority({ name, path, status })).toBe(score);
});

// In the last case the seven characters exceed the limit of 5, so four are kept. The fourth is a
// space, which is trimmed before the ellipsis, leaving four characters in all.
test.each([
  ['## 标题\n- **重点** [链](https://a.cn) <https://b.cn>\n```\nx\n```', 92, '标题 重点 链 链接 代码片段'],
  ['~~旧~~ 0~20 cm', 92, '旧 0~20 cm'],
  ['一二三 四五六', 5, '一二三…'],
])('the excerpt of %j', (text, limit, excerpt) => expect(plainExcerpt(text, limit)).toBe(excerpt));

test('the rail centres its markers 10 px apart and finds the nearest', () => {
  // Four markers span 30 px, so the stack starts at (198 - 30) / 2 = 84 and the first centre lies
  // at 85, the last at 115.
  expect([0, 3].map((index) => Math.round(markerPosition(index, 4, 200) * 200))).toEqual([85, 115]);
  // A ratio of 0.47 is height 94, which is 0.9 steps below the first marker and rounds to 1; 0.51
  // is 1.7 steps and rounds to 2. The ends are clamped to the first and last marker.
  expect([0, 0.47, 0.51, 1].map((ratio) => nearestMarker(ratio, 4, 200))).toEqual([0, 1, 2, 3]);
});

test('finding ignores case, overlaps, fork buttons and the hidden copy of a formula', () => {
  const stream = document.createElement('div');
  stream.innerHTML = '<p>aAaa a<b>a</b></p><button class="fork">aa</button><span class="katex-mathml">aa</span>';
  // Matches do not overlap, so aAaa gives two and not three. The pair that is split by the b
  // element gives none.
  expect(collectMatches(stream, 'AA').map(({ start, end }) => [start, end])).toEqual([
    [0, 2],
    [2, 4],
  ]);
});

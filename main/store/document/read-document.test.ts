/*
 * Checks how stored documents are read: missing fields are filled in, damaged ones repaired or
 * dropped, and runs cut short by a restart are queued again or marked as interrupted. One test
 * goes through a real store file; the others call the reader directly with small documents that
 * are completed by the helpers `read` and `readTask`. Expectations mostly use toMatchObject, which
 * ignores members that are not named but requires arrays to have the same length, so a dropped
 * entry shows up as a shorter list.
 */
import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { expect, test } from 'vitest';
import { DEFAULT_AGENT_PREFERENCES } from '../../../contracts/task.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import { openTestStore } from '../../testing/test-store.ts';
import { message, summary } from '../testing/records.ts';
import { readDocument } from './read-document.ts';

/**
 * `resolve` gives the path the form of the platform that runs the tests, including a drive letter
 * on Windows.
 */
const HOME = resolve('/projects/home');
/**
 * A fixed time makes derived times predictable: the approval below has no time of its own and is
 * expected to expire ten minutes after this one.
 */
const AT = '2026-01-01T00:00:00.000Z';
/**
 * The argument is spread last, so a test can replace the empty settings or tasks.
 */
const read = (document: JsonObject) => readDocument({ version: 2, settings: {}, tasks: [], ...document }, HOME);
/**
 * The given fields override the defaults in the same way. The id `t` turns up again as the
 * `taskId` of the repaired question cards.
 */
const readTask = (fields: JsonObject) =>
  read({ tasks: [{ id: 't', title: '任务', status: 'completed', createdAt: AT, updatedAt: AT, ...fields }] }).tasks[0]!;

test('a bare document of version 2 gains every field and is written back as version 11', async () => {
  const task = { id: 't', title: '旧任务', status: 'completed', messages: [], createdAt: AT, updatedAt: AT };
  const { store, workspacePath, reopen } = await openTestStore({}, { version: 2, settings: {}, tasks: [task] });
  const written = readFileSync(store.filePath, 'utf8');
  expect(JSON.parse(written)).toMatchObject({
    version: 11,
    settings: { workspacePath, recentWorkspaces: [{ path: workspacePath }], providers: { length: 21 } },
    tasks: [
      { workspacePath, environment: { mode: 'local' }, agentPreferences: DEFAULT_AGENT_PREFERENCES, changes: [] },
    ],
    responseContinuations: {},
    agentReliability: { version: 1, days: [] },
    verifiedAgentPlaybook: [],
  });
  await reopen();
  // Reading a document that is already current must change nothing. A reader that made a new id or
  // time at each load would fail this comparison of the whole text.
  expect(readFileSync(store.filePath, 'utf8')).toBe(written);
});

/**
 * Two options are enough for a valid question. The second card below has just one, and the
 * expected list leaves it out.
 */
const option = { label: '甲', description: '说明' };
const question = { id: 'q', header: '题', question: '选哪个？', options: [option, option] };
/**
 * Whoever waited for a decision is gone after a restart, so pending approvals and questions are
 * expected to come back as expired.
 */
const restart = { status: 'expired', decisionSource: 'application-restart' };

// Each row holds a name, the stored fields and the expected result. In the plan, 26 steps lose the
// one with the blank title and are cut to 20; the first keeps its id and stays in progress, while
// the 19 repeats get new ids and become pending. Likewise nine attachments are cut to eight, and
// the ids `gone`, `m`, `m` shrink to a single `m`.
test.each<[string, JsonObject, JsonObject]>([
  [
    'texts',
    { title: ' ', professionalProfile: '农业科研', messages: [{ id: 'm', steering: true }, 7] },
    { title: '未命名任务', professionalProfile: '农业综合', messages: [{ steering: true, content: '' }] },
  ],
  [
    'preferences',
    { agentPreferences: { contextBudgetTokens: 1 } },
    { agentPreferences: { autoCompact: false, contextBudgetTokens: 8_000 } },
  ],
  [
    'a plan',
    { plan: { steps: [{ title: '' }, ...Array(25).fill({ id: 's', title: '步', status: 'in_progress' })] } },
    {
      plan: {
        steps: [
          { id: 's', status: 'in_progress' },
          ...Array(19).fill({ id: expect.not.stringMatching(/^s$/), status: 'pending' }),
        ],
      },
    },
  ],
  [
    'summaries',
    { messages: [message('m', 'user')], contextSummary: summary('s', ['gone', 'm', 'm']) },
    { contextSummary: { compactedMessageIds: ['m'], sourceMessageCount: 1 }, contextCompactionHistory: [{ id: 's' }] },
  ],
  [
    'changes',
    { changes: [{ transactionId: 'x' }, {}] },
    {
      changes: [
        { reversible: true, reviewStatus: 'pending' },
        { reversible: false, reviewStatus: 'unavailable' },
      ],
    },
  ],
  [
    'approvals',
    { approvals: [{ status: 'pending' }] },
    { approvals: [{ ...restart, kind: 'other', riskLevel: 'high', expiresAt: '2026-01-01T00:10:00.000Z' }] },
  ],
  [
    'question cards',
    {
      userInputRequests: [
        { status: 'pending', questions: [question] },
        { questions: [{ ...question, options: [option] }] },
      ],
    },
    { userInputRequests: [{ ...restart, taskId: 't', title: '需要你的选择', questions: [{ allowCustom: true }] }] },
  ],
  [
    'follow-ups',
    { pendingMessages: [{ prompt: ' ' }, { prompt: ' 继续 ', attachments: Array(9).fill({}), steeringRunId: 'r' }] },
    { pendingMessages: [{ prompt: '继续', attachments: { length: 8 }, steeringRunId: 'r', createdAt: AT }] },
  ],
])('the load repairs %s', (_, stored, repaired) => {
  expect(readTask(stored)).toMatchObject(repaired);
});

test('the load drops what it cannot repair', () => {
  const broken = {
    pinnedAt: 'never',
    fork: { sourceTaskId: ' ', sourceTitle: '源' },
    goal: { objective: ' ' },
    plan: { steps: [] },
    contextSummary: summary('s', ['gone']),
    pendingMessages: [],
    followUpQueueEnabled: true,
    verifiedAgentLessons: [{ category: 'other' }],
  };
  // Looks at the keys and not at the values, so a member that is present but undefined would fail
  // too.
  expect(Object.keys(readTask(broken)).filter((key) => key in broken)).toEqual([]);
});

/**
 * `a` and `v` are the ids of the message and the activity that the next test creates. The row with
 * an empty `activityId` breaks that link, and its run can't be resumed.
 */
const run = { runId: 'r', prompt: '问', attachments: [], assistantMessageId: 'a', activityId: 'v' };

// A run that was still queued has not used an attempt and stays at 0. One that had begun counts
// up: from 2 to 3, or from nothing to 1. With 3 attempts already used it is interrupted, as is a
// task that has no queued run.
test.each<[string, JsonObject | undefined, string, number | undefined, string]>([
  ['queued', run, 'queued', 0, '原样'],
  ['running', { ...run, recoveryAttempts: 2 }, 'queued', 3, '（第 3 次）'],
  ['waiting_input', run, 'queued', 1, '（第 1 次）'],
  ['running', { ...run, recoveryAttempts: 3 }, 'interrupted', undefined, '请确认后重新运行'],
  ['waiting_approval', undefined, 'interrupted', undefined, '请确认后重新运行'],
  ['queued', { ...run, activityId: '' }, 'interrupted', undefined, '请确认后重新运行'],
])('a task found %s with %j becomes %s', (found, queuedRun, status, attempts, detail) => {
  const messages = [message('a', 'assistant', { status: found === 'queued' ? 'queued' : 'streaming' })];
  const activities = [{ id: 'v', status: 'running', detail: '原样' }];
  const task = readTask({ status: found, activeRunId: 'old', queuedRun, messages, activities });
  expect(task).toMatchObject({
    status,
    messages: [{ status }],
    activities: [{ detail: expect.stringContaining(detail) }],
  });
  expect(task.queuedRun?.recoveryAttempts).toBe(attempts);
  // The stored id `old` must never survive: it gives way to the id of the queued run, or goes when
  // the task is interrupted.
  expect(task.activeRunId).toBe(status === 'queued' ? 'r' : undefined);
  // The stored run names no folder, so a recovered one is expected to receive the default
  // workspace.
  expect(task.queuedRun?.workspacePath).toBe(status === 'queued' ? HOME : undefined);
});

test('orphaned sub-tasks go, and projects with tasks are listed again unless the user removed them', () => {
  // Neither folder is in the stored project list. The second is also marked as hidden, which is
  // the sole difference that decides whether it is listed again.
  const [lost, removed] = [resolve('/projects/lost'), resolve('/projects/removed')];
  const record = { assistantMessageId: 'a', providerId: 'p', model: 'm', encryptedPayload: 'x' };
  const messages = [message('a', 'assistant')];
  const data = read({
    settings: { hiddenRecentWorkspaces: [removed] },
    tasks: [
      { id: 'lost', workspacePath: lost, messages },
      { id: 'removed', workspacePath: removed },
      { id: 'orphan', messages, collaboration: { parentTaskId: 'gone' } },
    ],
    responseContinuations: { lost: [record, { ...record, assistantMessageId: 'gone' }], orphan: [record] },
  });
  // The task of the hidden project stays; hiding affects the project list and not the tasks.
  expect(data.tasks.map(({ id }) => id)).toEqual(['lost', 'removed']);
  expect(data.settings.recentWorkspaces.map(({ path }) => path)).toEqual([HOME, lost]);
  // One record goes because its answer is not in the task. The orphan's record goes although its
  // answer exists, since continuations are read after orphaned tasks have been filtered out.
  expect(Object.entries(data.responseContinuations)).toMatchObject([['lost', [{ protocol: 'openai-responses' }]]]);
});

test('providers are repaired against their presets', () => {
  const { providers, shortcutOverrides } = read({
    settings: {
      shortcutOverrides: { nonsense: 1 },
      providers: [
        { id: 'qianfan' },
        { id: 'custom-1', model: ' m ', configured: true, toolTransport: 'x', encryptedApiKey: 'sealed' },
        { id: 'ollama', protocol: 'openai-compatible', baseUrl: 'HTTP://localhost:11434/v1/' },
      ],
    },
  }).settings;
  expect(shortcutOverrides).toEqual({});
  // The 21 providers that a bare document gets, plus the custom one. The other two stored entries
  // add nothing to the count.
  expect(providers).toHaveLength(22);
  // Stored providers keep their order ahead of the presets that were added. The local one also
  // shows the address repair: a lower-case scheme, a numeric loopback host and no version path.
  expect(providers.slice(0, 3)).toMatchObject([
    { id: 'custom-1', selectedModels: ['m'], toolTransport: 'auto', requiresApiKey: true, encryptedApiKey: 'sealed' },
    { protocol: 'ollama', baseUrl: 'http://127.0.0.1:11434', region: 'local', requiresApiKey: false },
    { id: 'openai' },
  ]);
});

/*
 * Drives whole runs against a scripted model service, then checks the stored task, the emitted
 * events and the requests that reached the service. `openEngine` supplies `run`, which takes a
 * prompt with the replies to script and returns the finished task, its events and its answer. The
 * last reply of a script serves later requests too, so a single `BUSY` can fail three in a row.
 * Failover tests save a second scripted service and switch `autoFailover` on before the run,
 * because the route is chosen at its start. A few tests call the admission and execution functions
 * directly, to alter a prepared turn in between.
 */
import { createCanvas } from '@napi-rs/canvas';
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { AgentEvent } from '../../contracts/run.ts';
import type { ProviderInput, ProviderProtocol } from '../../contracts/settings.ts';
import type { AttachmentRecord } from '../../contracts/task.ts';
import { createGate, type Reply } from '../testing/model-service.ts';
import { serviceRefusal } from '../testing/service-rules.ts';
import { openTestStore } from '../testing/test-store.ts';
import { executeAgentTurn, prepareAgentTurn, runAgentTurn } from './agent.ts';
import { call, calls, openEngine, read, scriptedModel, write } from './testing/test-engine.ts';

/**
 * A 503 counts as passing trouble: the run reconnects twice before it gives a provider up. A 401,
 * by contrast, ends the attempts at once.
 */
const BUSY = { status: 503, body: { error: { message: 'busy' } } };
/** Fit enough to rank before the local presets, which need no key either. */
const BACKUP: Partial<ProviderInput> = {
  id: 'backup',
  name: '备用模型',
  activate: false,
  visionTransport: 'native',
  contextBudgetTokens: 2_000_000,
};
/**
 * Every row of the protocol table gets this same string as its key. It is JSON because Bedrock
 * requests need an access key id, a secret and a region together.
 */
const AWS_KEY = JSON.stringify({ accessKeyId: 'id', secretAccessKey: 'secret', region: 'us-east-1' });
/**
 * Leaves only the events that end a run. Comparing the result with a list of one therefore also
 * proves that no second terminal event was sent.
 */
const endings = (events: AgentEvent[]) =>
  events.map(({ type }) => type).filter((type) => type !== 'snapshot' && type !== 'message-delta');

// Several tests lower the run limits through the environment. A tool limit of 1 that outlived its
// test would exhaust the budget of later runs.
afterEach(() => vi.unstubAllEnvs());

describe('a turn without tools', () => {
  test('streams one stored answer and closes the run', async () => {
    const { run, model } = await openEngine();
    const text = '你好，很高兴见到你。'.repeat(5);
    const { task, events, answer } = await run('你好', [{ text, usage: { inputTokens: 40, outputTokens: 9 } }]);

    // The 50 characters may arrive in any number of deltas, since `AnswerStream` groups them by
    // time. Only their concatenation is fixed, and it must equal the stored answer.
    expect(answer).toBe(text);
    expect(events.map((event) => (event.type === 'message-delta' ? event.delta : '')).join('')).toBe(text);
    expect(events.at(-1)).toMatchObject({ type: 'completed', task });
    expect(model.requests.map(({ toolNames }) => toolNames)).toEqual([[]]);
    expect(task).toMatchObject({
      status: 'completed',
      activities: [{ label: '直接回答', status: 'completed' }],
      lastRun: { providerName: '脚本模型', inputTokens: 40, outputTokens: 9, firstTokenMs: expect.any(Number) },
    });
    expect([task.activeRunId, task.queuedRun]).toEqual([undefined, undefined]);
  });

  // The script is empty and no request may arrive: the identity question is answered before any
  // provider is called.
  test('says who it is without asking the model', async () => {
    const { run, model } = await openEngine();
    expect((await run('你是谁？', [])).answer).toMatch(/^我是 Quillfen/);
    expect(model.requests).toEqual([]);
  });

  test('is answered in demo mode when no provider is usable, and refused unqueued in plan mode', async () => {
    const { store } = await openTestStore();
    const { id } = await store.createTask();
    const task = await runAgentTurn(store, id, '你好');
    expect(task.messages.at(-1)?.content).toContain('当前处于演示模式');
    expect(task.lastRun).toMatchObject({ providerName: '演示模式', model: 'local-demo' });

    // The same task is used again, so the refusal comes from the mode alone. `runAgentTurn` checks
    // it before it records anything.
    await store.setTaskInteractionMode(id, 'plan');
    await expect(runAgentTurn(store, id, '你好')).rejects.toThrow('计划模式必须通过');
  });
});

describe('a provider that fails', () => {
  // Four requests are made. The first yields a draft, which the waiting steering turns into a
  // second request; that one gets the 503, the third breaks off halfway, and the fourth answers.
  // The last request must still carry the steering, and neither the draft nor the half sentence
  // may remain in the answer.
  test('is reconnected to, and the new attempt keeps the steering of the old one', async () => {
    const { run, model, steer } = await openEngine();
    steer('改用英文');
    const { task, answer } = await run('你好', ['草稿', BUSY, { text: '半句话', cut: true }, 'Hello']);

    expect(answer).toBe('Hello');
    expect(model.requests[1]?.lastUserText).toMatch(/改用英文[^]*你刚才的答复还没有发给用户/);
    expect(model.requests.at(-1)?.lastUserText).toContain('改用英文');
    // The array must match in length as well, so two lost connections in a row share one row,
    // which ends as recovered.
    expect(task.activities.filter(({ label }) => label.includes('连'))).toMatchObject([
      { label: '网络连接已恢复', status: 'completed' },
    ]);
  });

  test('is given up for a backup after two reconnects', async () => {
    const { run, store, model } = await openEngine();
    const backup = await scriptedModel(['备用的回答']);
    await store.saveProvider(backup.providerInput(BACKUP));
    await store.saveSettings({ autoFailover: true });
    const { task, answer, labels } = await run('你好', [BUSY]);

    // Three requests are the first attempt plus two reconnects, all met by the one scripted 503.
    // Only then does the backup answer.
    expect([answer, model.requests.length]).toEqual(['备用的回答', 3]);
    expect(labels).toContain('自动重连未恢复');
    expect(task.activities[0]?.detail).toMatch(/^已从 脚本模型 自动切换至 备用模型；.* 模型能力契约：/);
    expect(task.lastRun?.providerName).toBe('备用模型');
  });

  // The backup fails in both ways, retryable and final. Either way the user must read the 429 of
  // their own provider, not the last error that occurred.
  test.each([BUSY, { status: 401, body: 'no' }])(
    'is the one that the user reads of when no backup answers',
    async (last) => {
      const { run, store } = await openEngine();
      const backup = await scriptedModel(Array<Reply>(3).fill(last));
      await store.saveProvider(backup.providerInput(BACKUP));
      await store.saveSettings({ autoFailover: true });
      const { task } = await run('你好', [{ status: 429 }]);
      expect(task.lastError?.message).toMatch(/^脚本模型 请求失败（429）/);
    },
  );

  // The correlation in the second paragraph has no source in `a.md`, which only names the two
  // metals. The request after the draft fails, so no corrected text arrives: the first paragraph
  // stays, `rho` must not appear anywhere after it, and the run still counts as failed.
  test('while a draft is reviewed leaves the user the part of it that may stand', async () => {
    const { run } = await openEngine({ files: { 'a.md': '铅、锌' } });
    const draft = 'a.md 记录了铅和锌。\n\n铅与锌显著正相关（rho = 0.95，p < 0.001）。';
    const { task, answer, events } = await run('读取 a.md', [calls(read('a.md')), draft, BUSY]);
    expect(answer).toMatch(/^a\.md 记录了铅和锌。\n\n(?!.*rho)/s);
    expect([task.status, endings(events)]).toEqual(['failed', ['failed']]);
  });

  // The second row needs four requests: one that returns the tool call, then one attempt and two
  // reconnects that all get the 503.
  test.each([
    { when: 'it refuses the key', replies: [{ status: 401, body: 'no' }], requests: 1, retryable: false },
    { when: 'it stays busy after a tool has run', replies: [calls(read('a.md')), BUSY], requests: 4, retryable: true },
  ])('ends the run when $when', async ({ replies, requests, retryable }) => {
    const { run, model } = await openEngine({ files: { 'a.md': '甲' } });
    const { task, events } = await run('读取 a.md', replies);
    expect(model.requests).toHaveLength(requests);
    expect(task).toMatchObject({ status: 'failed', lastError: { retryable } });
    expect(endings(events)).toEqual(['failed']);
  });

  test('after a tool has run is asked the same again, and the tool runs once', async () => {
    const { run, model } = await openEngine({ files: { 'a.md': '甲\n' } });
    const { answer, task } = await run('a.md 末尾加一行乙', [
      calls(write('a.md', '甲\n乙\n')),
      BUSY,
      { text: '半句', cut: true },
      '已在 a.md 末尾加上“乙”。',
    ]);
    expect(answer).toBe('已在 a.md 末尾加上“乙”。');
    // Requests two to four are the attempts after the write. Identical bodies give a set of size
    // 1, so a retry repeats the request with the tool result in it instead of starting the turn
    // again, which would write the file twice.
    expect(new Set(model.requests.slice(1).map(({ body }) => JSON.stringify(body))).size).toBe(1);
    expect(task.changes).toHaveLength(1);
    expect(task.activities.map(({ label }) => label)).toContain('网络连接已恢复');
  });
});

describe('a service that refuses what it may', () => {
  test.each<[ProviderProtocol, string]>([
    ['openai-compatible', 'gpt-4.1'],
    ['openai-responses', 'gpt-5'],
    ['anthropic', 'claude-sonnet-4-5'],
    ['bedrock', 'us.anthropic.claude-sonnet-4-5-20250929-v1:0'],
    ['google', 'gemini-3-pro'],
    ['ollama', 'qwen3'],
    ['cohere', 'command-a'],
  ])(
    '%s carries a run with tools to its end, after a first try that ended in half an answer',
    async (protocol, model) => {
      // The limit holds for each run separately. The retried run uses all of it: two reads and the
      // final answer.
      vi.stubEnv('QUILLFEN_MAX_RUN_MODEL_REQUESTS', '3');
      const {
        run,
        store,
        taskId,
        model: service,
      } = await openEngine({
        files: { 'a.md': '甲', 'b.md': '乙' },
        provider: { protocol, model, selectedModels: [model], apiKey: AWS_KEY },
      });
      await store.updateTaskAgentPreferences(taskId, { reasoningEffort: 'high', verbosity: 'low' });
      // 70,000 output tokens exceed the limit of 64,000, so the first run ends as
      // `budget_exhausted` with half an answer stored. The retry must cope with that history in
      // each protocol.
      const overBudget = { text: '两个文件', usage: { inputTokens: 1, outputTokens: 70_000 } };
      const replies = [overBudget, calls(read('a.md')), calls(read('b.md')), '两个文件分别写着甲和乙。'];
      // The refusal is tried first, and `??` skips `shift()` when there is one. A refused request
      // thus uses up no reply, and the resent one gets the reply that was due.
      service.answerWith((request) => serviceRefusal(request) ?? replies.shift() ?? '');
      expect((await run('读取 a.md 和 b.md', [])).task.status).toBe('budget_exhausted');
      const { task, answer, labels } = await run('', [], { retry: true });
      // Only the `openai-compatible` row has to drop or change a parameter after a refusal; the
      // other protocols must send an acceptable request the first time.
      expect(labels.includes('调整模型原生能力参数')).toBe(protocol === 'openai-compatible');
      expect([task.lastError, task.status, answer]).toEqual([undefined, 'completed', '两个文件分别写着甲和乙。']);
    },
  );
});

describe('the budget', () => {
  // The usage is known only once the answer is complete, so the text is kept although 70,000 is
  // over 64,000. The steering would need another request, which the budget no longer allows, so it
  // stays with the user's queue.
  test('lets the answer that broke it reach the user, and leaves steering queued', async () => {
    const { run, steer, user } = await openEngine();
    steer('再补充一点');
    const reply = { text: '很长的回答', usage: { inputTokens: 1, outputTokens: 70_000 } };
    const { task, answer, events } = await run('你好', [reply]);

    expect([task.status, answer, user.steering.length]).toEqual(['budget_exhausted', '很长的回答', 1]);
    expect(task.activities[0]).toMatchObject({ label: '运行预算已用尽', status: 'waiting' });
    expect(task.activities[0]?.detail).toContain('输出 70,000/64,000 tokens，费用预算未启用（未配置模型单价）。');
    expect(events.at(-1)).toMatchObject({ type: 'failed', retryable: true });
  });

  test('stands still while a question card waits for its answer', async () => {
    const { run, store, taskId } = await openEngine();
    await store.setTaskInteractionMode(taskId, 'plan');
    // Registered before the clock moves, so that the real one returns even when an expectation
    // fails.
    onTestFinished(() => void vi.useRealTimers());
    const requestUserInput = async () => {
      // Without fake timers this moves only `Date`. The hour passes at once, while the real timers
      // that flush the answer keep working.
      vi.setSystemTime(Date.now() + 3_600_000);
      return { answers: { crop: '玉米' }, dismissed: false };
    };
    const options = ['玉米', '小麦'].map((label) => ({ label, description: `种${label}` }));
    const ask = call('request_user_input', {
      title: '作物',
      questions: [{ id: 'crop', header: '作物', question: '种什么？', options }],
    });
    const { task } = await run('你好', [calls(ask), '按玉米安排。'], { services: { requestUserInput } });
    expect(task.status).toBe('completed');
    // Proves that the hour really passed within the task. Otherwise `completed` would say nothing
    // about the budget standing still.
    expect(Date.parse(task.updatedAt) - Date.parse(task.createdAt)).toBeGreaterThanOrEqual(3_600_000);
  });

  // Two calls against a limit of 1: the first would fit alone, yet it must not run either, so no
  // half of the round is left on disk.
  test('refuses the calls of a round together', async () => {
    vi.stubEnv('QUILLFEN_MAX_RUN_TOOL_CALLS', '1');
    const { run } = await openEngine();
    const { task } = await run('写入 a.md', [calls(write('a.md', '甲'), write('b.md', '乙'))]);
    expect([task.status, task.changes]).toEqual(['budget_exhausted', []]);
  });

  // With a limit of 2, the first request reads the file and the second is the last, so it offers
  // no tools and tells the model why. The write that comes back is not carried out, and the run
  // still completes with a fixed notice.
  test('withholds tools from the last request, and runs none that the model calls anyway', async () => {
    vi.stubEnv('QUILLFEN_MAX_RUN_MODEL_REQUESTS', '2');
    const { run, model } = await openEngine({ files: { 'a.md': '甲' } });
    const { task, answer } = await run('读取 a.md', [calls(read('a.md')), calls(write('b.md', '乙'))]);

    expect(model.requests[1]).toMatchObject({ toolNames: [], system: expect.stringContaining('统一运行预算上限') });
    expect(answer).toContain('模型在收敛请求后仍尝试继续调用工具');
    expect([task.status, task.changes]).toEqual(['completed', []]);
  });
});

describe('a stop', () => {
  // Not every event carries a task, hence the `in` test; for the others there is no row to
  // compare.
  const lastRow = (event: AgentEvent) => ('task' in event ? event.task.activities.at(-1) : undefined);

  // Each `stopAt` picks the moment by what the events show, not by a delay, so the stop lands in
  // the intended phase. The first row aborts on the very first event.
  test.each([
    { during: 'the setup', replies: ['答复'], stopAt: () => true },
    {
      during: 'the wait for a reconnect',
      replies: [BUSY],
      stopAt: (event: AgentEvent) => lastRow(event)?.label === '正在重新连接 1/2',
    },
    {
      during: 'a tool call',
      replies: [calls(write('a.md', '甲'))],
      stopAt: (event: AgentEvent) => lastRow(event)?.kind === 'write',
    },
    {
      during: 'the answer',
      replies: ['很长的答复。'.repeat(200)],
      stopAt: (event: AgentEvent) => event.type === 'message-delta',
    },
  ])('during $during cancels the run', async ({ replies, stopAt }) => {
    const { run, stop } = await openEngine();
    const { task, events, answer } = await run('处理 a.md', replies, { onEvent: (e) => stopAt(e) && stop.abort() });

    expect(task).toMatchObject({ status: 'cancelled', changes: [] });
    expect([task.lastError, task.activities.filter(({ status }) => status === 'running')]).toEqual([undefined, []]);
    expect([endings(events), events.at(-1)?.type]).toEqual([['cancelled'], 'cancelled']);
    // What was streamed before the stop is exactly what is stored, including text that was still
    // waiting for a flush.
    expect(answer).toBe(events.map((event) => (event.type === 'message-delta' ? event.delta : '')).join(''));
  });

  test('during a model request is not hidden by a journal that has already closed', async () => {
    const { run, stop, model, journal } = await openEngine();
    // Nobody releases this gate, so the reply never comes and only the abort can end the request.
    // Waiting for `model.request(0)` makes sure that the request is under way first.
    const running = run('你好', [{ text: '迟到', hold: createGate().released }]);
    await model.request(0);
    journal.close();
    stop.abort();
    expect((await running).task.status).toBe('cancelled');
  });

  // The stop happens inside the approval, which then returns `false`. The row must show the stop,
  // not a refusal by the user.
  test('during an approval leaves the call waiting', async () => {
    const { run, stop } = await openEngine({ autonomyMode: 'confirm-writes' });
    const requestApproval = async () => {
      stop.abort();
      return false;
    };
    const { task } = await run('写入 a.md', [calls(write('a.md', '甲'))], { services: { requestApproval } });
    expect(task.status).toBe('cancelled');
    expect(task.activities.at(-1)).toMatchObject({ status: 'waiting', detail: '工具执行已随任务停止。' });
  });
});

describe('a run that can not go its way', () => {
  test('fails when its provider is gone', async () => {
    const { store, taskId } = await openEngine();
    // The id is replaced after admission, as if the provider had vanished in between. The error
    // must come back in the task, not as a rejection.
    const prepared = { ...(await prepareAgentTurn(store, taskId, '你好')), providerId: 'gone' };
    const task = await executeAgentTurn(store, prepared, new AbortController().signal, () => {});
    expect(task).toMatchObject({ status: 'failed', lastError: { message: '模型服务不存在。' } });
  });

  // The identity question needs no provider, so the run succeeds and only storing its end fails.
  // That is logged once, and the listener still gets its `completed`.
  test('still ends with one event when its task is gone', async () => {
    const { store, taskId } = await openEngine();
    const prepared = { ...(await prepareAgentTurn(store, taskId, '你是谁')), taskId: 'gone' };
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const events: AgentEvent[] = [];
    await executeAgentTurn(store, prepared, new AbortController().signal, (event) => events.push(event));
    expect([endings(events), log.mock.calls.length]).toEqual([['completed'], 1]);
    log.mockRestore();
  });
});

describe('an image', () => {
  const files = { 'leaf.png': createCanvas(8, 8).toBuffer('image/png') };
  const attachments: AttachmentRecord[] = [
    { id: '1', name: 'leaf.png', path: 'leaf.png', kind: 'image', sizeLabel: '' },
  ];
  const refusal = { status: 415, body: { error: { message: 'no images' } } };
  // Image data travels as base64 in the JSON body, so the word itself tells whether a request
  // carried the file.
  const showsImage = ({ body }: { body: object }) => JSON.stringify(body).includes('base64');

  test('that the model refuses is left out of a second request, and the model is told', async () => {
    const { run, model } = await openEngine({ files });
    const { task } = await run('这是什么叶子', [refusal, '看不到图片。'], { attachments });
    expect(model.requests.map(showsImage)).toEqual([true, false]);
    expect(model.requests[1]?.lastUserText).toContain('本轮不得声称看到了图表');
    expect(task.activities[0]?.label).toBe('理解任务与边界（文本模式）');
  });

  // One request to the first provider: a 415 would be the same on every attempt, so the run moves
  // straight to the backup, whose `visionTransport` is `native`.
  test('that the model refuses goes to a backup that can see, without reconnects', async () => {
    const { run, model, store } = await openEngine({ files });
    const backup = await scriptedModel(['玉米叶。']);
    await store.saveProvider(backup.providerInput(BACKUP));
    await store.saveSettings({ autoFailover: true });
    const { answer } = await run('这是什么叶子', [refusal], { attachments });
    expect([answer, model.requests.length, backup.requests.map(showsImage)]).toEqual(['玉米叶。', 1, [true]]);
  });

  test('never leaves the machine in local-only mode, whatever the prompt says', async () => {
    const provider = { requiresApiKey: true, apiKey: 'key' };
    const { run, model, store } = await openEngine({ files: { ...files, 'a.pdf': '%PDF-1.4\n' }, provider });
    await store.saveSettings({ localVision: { ...store.publicSettings().localVision, mode: 'local-only' } });

    const { task } = await run('这是什么叶子', [], { attachments });
    expect(task.lastError).toMatchObject({ message: expect.stringContaining('完全本地'), retryable: false });

    await store.saveProvider(model.providerInput({ ...provider, protocol: 'anthropic' }));
    const paper: AttachmentRecord = { id: '2', name: 'a.pdf', path: 'a.pdf', kind: 'document', sizeLabel: '' };
    await run('总结一下', ['没有正文。'], { attachments: [paper] });
    // This list covers both runs. Its single entry belongs to the PDF, so the image run sent
    // nothing, and the PDF went without its bytes although Anthropic's protocol can carry them.
    expect(model.requests.map(showsImage)).toEqual([false]);
    expect(model.requests[0]?.lastUserText).toContain('完全本地');
  });
});

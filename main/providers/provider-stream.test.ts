/*
 * Runs one set of conversations through each provider protocol against a scripted model service,
 * and then checks usage, failures, downgrades and single-document replies for chosen protocols. A
 * test queues replies with `serviceFor`, takes a provider from that service, calls `ask`, and
 * compares both the result and the requests that the service recorded. Replies are used up in
 * order, so the queue also fixes how many requests a call may send. Where a conversation goes on,
 * the calls share one `state`, and `beginToolTurn` with its methods must add the answer and the
 * tool results before the next `ask`.
 */
import { describe, expect, test } from 'vitest';
import { refusals } from '../../contracts/refusals.ts';
import { PROVIDER_PROTOCOLS, type ProviderProtocol } from '../../contracts/settings.ts';
import type { JsonObject } from '../../contracts/values.ts';
import { createGate, type ScriptedReply } from '../testing/model-service.ts';
import { serviceRefusal } from '../testing/service-rules.ts';
import { beginToolTurn, isNativeProtocol, providerInputState } from './provider-conversation.ts';
import { generalInstructions, professionalInstructions } from './providers.ts';
import { isCutOff } from './reply/reply-ending.ts';
import { ask, serviceFor, TOOLS } from './test-calls.ts';

const NO_VISUALS = { blocks: [], records: [], skipped: [], notice: '' };
const history = [{ role: 'user' as const, content: '看看数据' }];
const TWO_CALLS = [
  { name: 'read_file', arguments: { path: '土壤.csv' } },
  { name: 'list_files', arguments: {} },
];

/**
 * What each protocol must send first. The headers are matched as a subset, so further ones may be
 * present. Bedrock's authorization is matched by a part of its text only, while the other values
 * are exact. Google and Bedrock carry the model's name in the path.
 */
const ROUTES: Record<ProviderProtocol, [path: string, headers: JsonObject]> = {
  'openai-responses': ['/v1/responses', { authorization: 'Bearer key' }],
  'openai-compatible': ['/v1/chat/completions', { authorization: 'Bearer key' }],
  direct: ['/v1/chat/completions', { authorization: 'Bearer key' }],
  anthropic: ['/v1/messages', { 'x-api-key': 'key', 'anthropic-version': '2023-06-01' }],
  google: ['/v1/models/scripted-model:streamGenerateContent?alt=sse', { 'x-goog-api-key': 'key' }],
  ollama: ['/api/chat', {}],
  cohere: ['/v2/chat', { authorization: 'Bearer key' }],
  bedrock: ['/model/scripted-model/converse-stream', { authorization: expect.stringContaining('Credential=id/') }],
};

describe.each(PROVIDER_PROTOCOLS)('%s', (protocol) => {
  test('holds a conversation with two tool calls', async () => {
    // The seedling is a surrogate pair cut in two: one half ends the first piece, the other begins
    // the second. Neither half is a character by itself, so a reader that repaired each piece
    // separately would destroy it. The deltas must equal the pieces, and their sum must read 🌱.
    const pieces = ['氮含量 \ud83c', '\udf31 正常'];
    const service = await serviceFor({ text: '先读文件', reasoning: '想一想', toolCalls: TWO_CALLS }, { text: pieces });
    const provider = service.provider(protocol);
    const state = providerInputState({ history }, provider, NO_VISUALS, false);
    // Receives the messages that the tool turn adds, for the comparison with the second request at
    // the end.
    const kept: JsonObject[] = [];

    const first = await ask(provider, { ...state, tools: TOOLS, additionalInstructions: '本轮规则' });
    expect(first).toMatchObject({
      text: '先读文件',
      toolTransport: 'native',
      usage: { inputTokens: 100, outputTokens: 20 },
    });
    // Arguments arrive as JSON text whose spacing may differ between protocols, so they are parsed
    // before the comparison.
    expect(first.toolCalls.map((call) => ({ name: call.name, arguments: JSON.parse(call.arguments) }))).toEqual(
      TWO_CALLS,
    );
    const turn = beginToolTurn(protocol, state, first, kept);
    const outputs = ['{"rows":3}', '没有权限'];
    // The second result is marked as failed. Both outputs must still reach the service unchanged
    // and in the order of the calls.
    first.toolCalls.forEach((call, index) => turn.appendToolResult(call, outputs[index] ?? '', index === 1));
    turn.appendResultsTurn();

    const deltas: string[] = [];
    const second = await ask(provider, { ...state, tools: TOOLS }, { onDelta: (text) => deltas.push(text) });
    expect(second).toMatchObject({ text: '氮含量 🌱 正常', toolCalls: [] });
    expect(deltas).toEqual(pieces);

    const [opening, closing] = service.requests;
    const [path, headers] = ROUTES[protocol];
    expect(opening).toMatchObject({ path, headers, toolNames: ['read_file', 'list_files'], lastUserText: '看看数据' });
    // The subset match above would let an unexpected authorization header pass. Here the table's
    // value is undefined for anthropic, google and ollama, so their requests must not carry one.
    expect(opening?.headers.authorization).toEqual(headers.authorization);
    expect(opening?.system).toBe(`${professionalInstructions}\n\n本轮规则`);
    expect(closing?.toolResults).toEqual(outputs);
    // The reasoning of the first answer has to travel back with the tool results, whatever form
    // the protocol gives it.
    expect(JSON.stringify(closing?.messages)).toContain('想一想');
    // For a native protocol `kept` must be exactly what follows the opening user message in the
    // second request. For the others nothing is collected.
    expect(kept).toEqual(isNativeProtocol(protocol) ? closing?.messages.slice(1) : []);
  });

  test('goes on by text actions when its tools are refused, and remembers that', async () => {
    const service = await serviceFor({ status: 400, body: { message: 'tools: Extra inputs are not permitted' } });
    // The nonce isn't known beforehand, so the scripted answer copies the opening tag from the
    // system text of the very request it replies to.
    service.answerWith(({ system }) => {
      const opening = /<quillfen_actions nonce="[^"]+">/.exec(system)?.[0];
      return `先看看${opening}[{"name":"list_files","arguments":{}}]</quillfen_actions>`;
    });
    const provider = service.provider(protocol);
    const state = providerInputState({ history }, provider, NO_VISUALS, false);
    const result = await ask(provider, { ...state, tools: TOOLS });
    expect(result).toMatchObject({ text: '先看看', toolTransport: 'text', toolCalls: [{ name: 'list_files' }] });
    expect(result.capabilityDowngrade).toContain('已切换为带本轮随机标识的宿主文本动作协议');
    // The calls came as text, so no native form of the assistant's turn may be handed on: the
    // service has just refused native tools.
    expect(result.nativeContinuation ?? result.assistantToolMessage).toBeUndefined();

    const turn = beginToolTurn(protocol, state, result);
    // The output ends in the nonce of the answer. The next request must show （已隐去） in its place,
    // so a tool's output can't repeat the mark that identifies an envelope.
    turn.appendToolResult({ id: 'a', name: 'list_files' }, `空${result.textToolNonce}`, false);
    turn.appendResultsTurn();
    // Without a new refusal there is no new notice. The tool counts 2, 0, 0 stand for the refused
    // request, its repetition as text, and this call, which leaves the tools out from the start.
    expect((await ask(provider, { ...state, tools: TOOLS })).capabilityDowngrade).toBeUndefined();
    expect(service.requests.map(({ toolNames }) => toolNames.length)).toEqual([2, 0, 0]);
    expect(service.requests[2]?.lastUserText).toContain(
      '[{"id":"a","name":"list_files","status":"success","output":"空（已隐去）"}]',
    );
  });

  test('tells where the output limit cut the reply, and keeps the conversation whole', async () => {
    const ending = 'output-limit';
    // The JSON stops inside the string of `content`, so these arguments can't be parsed as they
    // stand.
    const call = { name: 'read_file', arguments: '{"path":"a.md","content":"一' };
    const service = await serviceFor({ ending, text: '写到一半' }, { ending, toolCalls: [call] });
    const provider = service.provider(protocol);
    expect(await ask(provider, { tools: TOOLS })).toMatchObject({ text: '写到一半', ending });

    const state = providerInputState({ history }, provider, NO_VISUALS, false);
    const reply = await ask(provider, { ...state, tools: TOOLS });
    // The inner `call` is one that the provider read from the reply, not the scripted one above.
    // `isCutOff` needs the reply as well, because the ending is known there.
    expect(reply.toolCalls.map((call) => isCutOff(reply, call))).toEqual([true]);
    const turn = beginToolTurn(protocol, state, reply);
    // A cut call isn't run, yet it gets a failed result like any other call, so that the turn
    // doesn't hold a call without an answer.
    for (const call of reply.toolCalls) turn.appendToolResult(call, '没有执行', true);
    turn.appendResultsTurn();
    // The service says 好 only if `serviceRefusal` finds nothing to object to in the request. That
    // makes this a check of the whole conversation, including the cut call and its result.
    service.answerWith((request) => serviceRefusal(request) ?? '好');
    expect((await ask(provider, state)).ending).toBeUndefined();
  });

  // The protocols don't all word the same event alike, so each pattern admits two variants.
  test.each<[string, ScriptedReply, RegExp]>([
    ['reports a failure', { streamError: 'overloaded' }, /^脚本模型 请求失败：(上游模型服务暂时不可用|请求过于频繁)/],
    [
      'breaks off',
      { cut: true },
      /^脚本模型 网络连接(中断：回答还没有收完（UND_ERR_SOCKET）|失败：ECONNRESET)，请稍后重试。$/,
    ],
  ])('can be asked again when the stream %s after half a text', async (_name, failure, message) => {
    const service = await serviceFor({ text: ['一', '二', '三'], ...failure });
    const expected = { name: 'ProviderRequestError', message: expect.stringMatching(message), retryable: true };
    await expect(ask(service.provider(protocol))).rejects.toMatchObject(expected);
    // Part of the text may already have reached the caller, and a repetition inside the call would
    // stream it again. The call therefore sends one request and leaves the next attempt to the
    // caller, who is told by `retryable`.
    expect(service.requests).toHaveLength(1);
  });

  test.each(['hold', 'holdEnd'] as const)('ends a silent call (%s) when the run is stopped', async (silence) => {
    // Nothing keeps the `release` of this gate, so the service stays silent for good and only the
    // signal can end the call.
    const service = await serviceFor({ text: '一半', [silence]: createGate().released });
    const stop = new AbortController();
    const started = createGate();
    const call = ask(service.provider(protocol), {}, { signal: stop.signal, onDelta: started.release });
    const request = await service.request();
    // With `holdEnd` the stop has to come after the first text, so the test waits for a delta.
    // With `hold` it can't wait for one and stops as soon as the request has arrived.
    if (silence === 'holdEnd') await started.released;
    stop.abort();
    await expect(call).rejects.toMatchObject({ name: 'AbortError', message: 'The operation was aborted' });
    // Rejecting the promise isn't enough: the connection must close too, or this line would wait
    // until the test times out.
    await request.closed;
  });
});

test.each(PROVIDER_PROTOCOLS.filter((protocol) => !['ollama', 'cohere'].includes(protocol)))(
  '%s is not asked again for an answer that it refuses',
  async (protocol) => {
    // A refusal without text is an error that asking again won't mend. With some text, the same
    // ending gives an ordinary result, so what was written isn't lost.
    const service = await serviceFor({ ending: 'refused' }, { ending: 'refused', text: '只说一半' });
    await expect(ask(service.provider(protocol))).rejects.toMatchObject({
      message: '模型依据其安全规则没有回答。可以换一种说法，或换用其他模型。',
      retryable: false,
    });
    expect((await ask(service.provider(protocol))).text).toBe('只说一半');
  },
);

test.each(PROVIDER_PROTOCOLS)('%s is not asked again when thinking used up the output limit', async (protocol) => {
  // The limit is an error only when no answer was written. With half a text, as in the test above,
  // the reply is returned with its `ending`.
  const service = await serviceFor({ ending: 'output-limit' });
  const message = '模型把输出上限用在了思考上，没有写出回答。可以调低推理强度，或把任务分成几步。';
  await expect(ask(service.provider(protocol))).rejects.toMatchObject({ message, retryable: false });
});

test('an action envelope that the output limit cut says so', async () => {
  const service = await serviceFor();
  // The envelope stops inside the path and has no closing tag. No call may be made from it, and
  // the rejection must name the cut as its cause.
  service.answerWith(({ system }) => {
    const opening = /<quillfen_actions nonce="[^"]+">/.exec(system)?.[0];
    return { text: `${opening}[{"name":"read_file","arguments":{"path":"a`, ending: 'output-limit' };
  });
  const reply = await ask(service.provider('direct', { toolTransport: 'text' }), { tools: TOOLS });
  expect(reply).toMatchObject({ toolCalls: [], textToolProtocolRejection: refusals.argumentsCutOff() });
});

describe('usage', () => {
  // Each case must come to 100 input and 5 output tokens. Anthropic and Bedrock report reused
  // tokens apart, so 3 + 90 + 7 = 100. The OpenAI-compatible 100 already includes its 90, and
  // adding them would give 190. Anthropic also spreads its counts over two frames: the later null
  // must not erase the 3, and the later output count of 5 replaces the 1.
  test.each<[ProviderProtocol, JsonObject[], number, number]>([
    [
      'anthropic',
      [
        {
          type: 'message_start',
          message: { usage: { input_tokens: 3, cache_read_input_tokens: 90, output_tokens: 1 } },
        },
        { type: 'content_block_delta', delta: { type: 'text_delta', text: '好' } },
        { type: 'message_delta', usage: { input_tokens: null, cache_creation_input_tokens: 7, output_tokens: 5 } },
      ],
      100,
      5,
    ],
    [
      'bedrock',
      [
        { contentBlockDelta: { contentBlockIndex: 0, delta: { text: '好' } } },
        {
          metadata: {
            usage: {
              inputTokens: 3,
              cacheReadInputTokens: 90,
              cacheWriteInputTokens: 7,
              outputTokens: 5,
              totalTokens: 105,
            },
          },
        },
      ],
      100,
      5,
    ],
    [
      'openai-compatible',
      [
        { choices: [{ delta: { content: '好' } }] },
        { usage: { prompt_tokens: 100, cache_read_input_tokens: 90, completion_tokens: 5 } },
      ],
      100,
      5,
    ],
  ])('of %s holds each reused token once', async (protocol, frames, inputTokens, outputTokens) => {
    const service = await serviceFor({ frames });
    expect((await ask(service.provider(protocol))).usage).toEqual({ inputTokens, outputTokens });
  });

  test('is estimated without the images when the service reports none', async () => {
    const frames = [{ choices: [{ delta: { content: '好' } }] }];
    const service = await serviceFor({ frames }, { frames });
    // The 100,000 characters of image data would raise the estimate by far more than the 100
    // tokens allowed below if they were counted as text.
    const image = { type: 'image_url', image_url: { url: `data:image/png;base64,${'A'.repeat(100_000)}` } };
    const first = await ask(service.provider());
    const second = await ask(service.provider(), { chatMessages: [{ role: 'user', content: [image] }] });
    expect([first.usage, second.usage]).toMatchObject([{ estimate: { outputTokens: 2 } }, {}]);
    expect(second.usage?.estimate?.inputTokens).toBeLessThan((first.usage?.estimate?.inputTokens ?? 0) + 100);
  });
});

describe('failures', () => {
  const page = '<!DOCTYPE html><p>Bad gateway';
  // The columns are the reply, a part of the message, whether asking again makes sense, and the
  // status. The error's text outweighs its status: a 503 about quota and a 500 about context size
  // can't be retried, though a plain 502 can. Error frames arrive in a stream that began well, so
  // their status comes from their code or type, for example 402 for `insufficient_quota`. The
  // argument text of 200,001 characters is one over the limit.
  test.each<[ScriptedReply, string, boolean, number?]>([
    [{ status: 429 }, '请求失败（429）：请求过于频繁或额度不足，请稍后重试或检查账户额度。', true, 429],
    [{ status: 401 }, '请求失败（401）：API Key 无效或已失效，请在设置中重新保存后再试。', false, 401],
    [{ status: 502, body: page }, '请求失败（502）：服务返回了网页而不是模型响应', true, 502],
    [{ status: 502, body: 'try\n later' }, '上游模型服务暂时不可用：try later', true, 502],
    [{ status: 503, body: { error: { message: 'insufficient_quota' } } }, '额度已用尽', false, 503],
    [{ status: 403, body: 'upstream access forbidden' }, '上游服务拒绝访问', false, 403],
    [{ status: 409 }, '请求失败（409）：Conflict', true, 409],
    [{ status: 400, body: { error: 'model is required' } }, '请求失败（400）：model is required', false, 400],
    [{ status: 400, body: 'unknown field tools' }, '请求失败（400）：unknown field tools', false, 400],
    [
      { status: 500, body: 'exceeds the available context size' },
      '对话超出了模型的上下文长度。请用 /compact',
      false,
      500,
    ],
    [{ frames: [{ error: { code: 429 } }] }, '脚本模型 请求失败：请求过于频繁', true, 429],
    [{ frames: [{ error: { type: 'insufficient_quota', message: 'no' } }] }, '额度已用尽', false, 402],
    [{ frames: [{ error: { type: 'invalid_request_error', message: 'no' } }] }, '请求失败：no', false, 400],
    [{ text: '一', streamError: 'prompt is too long' }, '对话超出了模型的上下文长度。请用 /compact', false],
    [{ body: page }, '返回了网页而不是模型 JSON。', false],
    [{ body: 'all\nwell' }, '返回了无法解析的非 JSON 响应（text/plain）：all well', false],
    [{ body: { ok: true } }, '返回了无法识别的响应格式。', false],
    [{ text: ' \n' }, '完成了请求，但没有返回正文或有效工具调用。', true],
    [{ toolCalls: [{ name: 'read_file', arguments: 'x'.repeat(200_001) }] }, '流式工具参数超过 200000 字符', false],
    [{ cut: 'before-head' }, '网络连接失败：服务没有回答就断开了连接（UND_ERR_SOCKET）', true],
  ])('case %#', async (reply, message, retryable, status) => {
    // Queued twice, so that a provider which sends a second request meets the same failure again.
    const service = await serviceFor(reply, reply);
    const failure = { name: 'ProviderRequestError', message: expect.stringContaining(message), retryable, status };
    await expect(ask(service.provider())).rejects.toMatchObject(failure);
  });

  test.each(['openai-compatible', 'bedrock'] as const)(
    '%s is asked once when it hangs up unanswered',
    async (protocol) => {
      const service = await serviceFor({ cut: 'before-head' });
      await expect(ask(service.provider(protocol))).rejects.toMatchObject({ retryable: true, status: undefined });
      expect(service.requests).toHaveLength(1);
    },
  );
});

describe('downgrades', () => {
  const refusal = (message: string) => ({ status: 400, body: { error: { message } } });
  // Asks for three optional features at once, so that a test can watch them being given up one
  // after another.
  const wishes = { tools: TOOLS, speedMode: 'fast', reasoningEffort: 'high' } as const;

  test('gives up tier, reasoning fields and tools in this order, each once', async () => {
    // The first `ask` takes four replies and the second takes one. The 422 names no field and
    // costs the service tier, the next refusal costs `verbosity`, and the third costs the tools.
    // The second `ask` tries the tier again, but leaves out the reasoning fields and the tools
    // from the start.
    const service = await serviceFor(
      { status: 422, body: 'no' },
      refusal('unknown verbosity'),
      refusal('unsupported tools'),
      '好',
      '好',
    );
    const provider = service.provider('openai-compatible', { model: 'gpt-5' });
    const result = await ask(provider, wishes);
    await ask(provider, wishes);
    const optional = ['service_tier', 'verbosity', 'reasoning_effort', 'tools'];
    expect(service.requests.map(({ body }) => optional.filter((field) => field in body))).toEqual([
      optional,
      optional.slice(1),
      optional.slice(2),
      ['reasoning_effort'],
      ['service_tier'],
    ]);
    expect(result.capabilityDowngrade).toMatch(/优先服务层.* 原因：no .*reasoning-effort 原生控制.* .*原生工具字段/);
  });

  test('remembers nothing when the request fails without the fields too', async () => {
    // The message mentions tools although the context is to blame. The first `ask` uses up all
    // three refusals while giving up fields, and as the last attempt fails too, the fields weren't
    // the cause. The fourth request, from the second `ask`, must therefore equal the first.
    const tooLong = refusal('invalid request: context too long for tools');
    const service = await serviceFor(tooLong, tooLong, tooLong, '好');
    const provider = service.provider('openai-responses');
    await expect(ask(provider, { tools: TOOLS })).rejects.toMatchObject({ status: 400 });
    await ask(provider, { tools: TOOLS });
    expect(service.requests[3]?.body).toEqual(service.requests[0]?.body);
  });

  test('a provider set to native tools never switches', async () => {
    // With the transport fixed, the refusal goes to the caller; the switch to text actions belongs
    // to providers without that setting.
    const service = await serviceFor(refusal('unsupported tools'));
    await expect(ask(service.provider('direct', { toolTransport: 'native' }), { tools: TOOLS })).rejects.toThrow(
      'unsupported',
    );
  });

  test('Bedrock goes on without reasoning fields and says that it has no priority tier', async () => {
    const service = await serviceFor({ status: 400, body: { message: 'reasoningConfig is not supported' } }, '好');
    const result = await ask(service.provider('bedrock', { model: 'us.amazon.nova-2-lite-v1:0' }), wishes);
    expect(result.capabilityDowngrade).toMatch(
      /^当前 脚本模型 的 bedrock 协议没有.* 当前 .* 不接受 bedrock-nova-reasoning/,
    );
    // The two fields take turns: the first request has reasoning and no `inferenceConfig`, the
    // repetition has no reasoning and a `maxTokens` of 16,384.
    const sent = service.requests.map(({ body }) => [body.additionalModelRequestFields, body.inferenceConfig]);
    expect(sent).toEqual([
      [{ reasoningConfig: { type: 'enabled', maxReasoningEffort: 'high' } }, undefined],
      [undefined, { maxTokens: 16_384 }],
    ]);
  });

  test('direct tries the second endpoint, and names both when none works', async () => {
    // The first `ask` gets a web page from one path and 好 from the other. The second gets 404 from
    // both, and its message must mention the two failures together.
    const service = await serviceFor(
      { body: 'home', contentType: 'text/html' },
      '好',
      { status: 404 },
      { status: 404 },
    );
    // The base URL is the bare origin with a slash, so it doesn't say whether the path begins with
    // `/v1`. Neither path may contain a double slash.
    const provider = service.provider('direct', { baseUrl: `${service.origin}/` });
    expect((await ask(provider)).text).toBe('好');
    await expect(ask(provider)).rejects.toMatchObject({
      message: expect.stringMatching(/直连接口未找到.*completions。 未找到模型接口/),
      retryable: false,
    });
    expect(service.requests.slice(0, 2).map(({ path }) => path)).toEqual(['/v1/chat/completions', '/chat/completions']);
  });
});

const chatCall = { tool_calls: [{ function: { name: 'read_file', arguments: { path: 'a' } } }] };
// None of these calls has an id, so one is made up. Its number agrees with the call's place
// counted from zero: 0 in a list of `tool_calls`, 1 where a text part or item comes first.
// Arguments given as objects must come out as JSON text. The first case also wraps its reply in a
// `data` envelope.
test.each<[ProviderProtocol, string, JsonObject]>([
  ['openai-compatible', 'call_0', { data: { choices: [{ message: { content: '好', ...chatCall } }] } }],
  ['ollama', 'call_0', { message: { content: '好', ...chatCall } }],
  ['cohere', 'call_0', { message: { content: [{ type: 'text', text: '好' }], ...chatCall } }],
  [
    'anthropic',
    'toolu_1',
    {
      content: [
        { type: 'text', text: '好' },
        { type: 'tool_use', name: 'read_file', input: { path: 'a' } },
      ],
    },
  ],
  [
    'google',
    'google_call_1',
    {
      candidates: [
        { content: { parts: [{ text: '好' }, { functionCall: { name: 'read_file', args: { path: 'a' } } }] } },
      ],
    },
  ],
  [
    'openai-responses',
    'call_1',
    {
      output: [
        { content: [{ type: 'output_text', text: '好' }] },
        { type: 'function_call', name: 'read_file', arguments: '{"path":"a"}' },
      ],
    },
  ],
])('%s reads a reply that is one document', async (protocol, id, body) => {
  // The usage is added at the top, which in the first case is outside the envelope that holds the
  // reply.
  const service = await serviceFor({ body: { ...body, usage: { input_tokens: 5 } } });
  const deltas: string[] = [];
  const result = await ask(
    service.provider(protocol),
    { professionalProfile: '通用模式' },
    { onDelta: (text) => deltas.push(text) },
  );
  expect(result).toMatchObject({
    usage: { inputTokens: 5 },
    toolCalls: [{ id, name: 'read_file', arguments: '{"path":"a"}' }],
  });
  // A document has no pieces, so its whole text reaches `onDelta` once.
  expect(deltas).toEqual(['好']);
  expect(service.requests[0]?.system).toBe(generalInstructions);
});

test.each([
  ['anthropic', '{}'],
  ['openai-compatible', '{"path":'],
  ['bedrock', '{"path":'],
] as const)('%s hands on broken arguments as %s', async (protocol, expected) => {
  // Broken arguments don't make the call fail. Anthropic replaces them with an empty object, while
  // the other two pass the text on as it came.
  const service = await serviceFor({ toolCalls: [{ name: 'read_file', arguments: '{"path":' }] });
  expect((await ask(service.provider(protocol), { tools: TOOLS })).toolCalls[0]?.arguments).toBe(expected);
});

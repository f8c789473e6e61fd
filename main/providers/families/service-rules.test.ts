// Requests that the real services would refuse if they were sent as the conversation holds them.

import { expect, test } from 'vitest';
import type { ProviderConfig, ProviderProtocol } from '../../../contracts/settings.ts';
import { asRecord, type JsonObject } from '../../../contracts/values.ts';
import { FAMILIES } from '../provider-families.ts';
import type { ProviderStreamInput } from '../stream-types.ts';
import { ask, serviceFor, TOOLS } from '../test-calls.ts';
import { base64Marker } from './byte-marker.ts';

/**
 * Runs a whole call against a test service that answers 好 and returns the request that arrived
 * there, so the tests judge what was really sent.
 */
async function sent(
  protocol: ProviderProtocol,
  input: Partial<ProviderStreamInput>,
  overrides?: Partial<ProviderConfig>,
) {
  const service = await serviceFor('好');
  await ask(service.provider(protocol, overrides), input);
  return service.request();
}

/**
 * Several tests share these turns. The history in reasoned differs from user, toolTurn, result
 * only by the reasoning_content of its assistant turn, which lets a test expect the plain turns
 * once the field is stripped.
 */
const user = { role: 'user', content: '问' };
const toolTurn = { role: 'assistant', content: null, tool_calls: [{ id: 'call_0', function: { name: 'read_file' } }] };
const result = { role: 'tool', tool_call_id: 'call_0', content: '果' };
const reasoned = [user, { ...toolTurn, reasoning_content: '想' }, result];

test('Responses: tools are not strict, and reasoning without content goes with the ids of its reply', async () => {
  const call = { type: 'function_call', call_id: 'c', name: 'read_file' };
  const output = { type: 'function_call_output', call_id: 'c', output: '果' };
  // A second reply whose reasoning brings its own content. It must arrive unchanged with its ids,
  // while the first reply loses both rs_1 and the id fc_1. The call_id c stays in both.
  const sealed = [{ type: 'reasoning', id: 'rs_2', encrypted_content: 'x' }, { ...call, id: 'fc_2' }, output];
  const responseInput = [user, { type: 'reasoning', id: 'rs_1' }, { ...call, id: 'fc_1' }, output, ...sealed];
  // The limit of 0 is what makes parallel_tool_calls false below, as only a limit above 1 allows
  // it.
  const { body } = await sent('openai-responses', { responseInput, tools: TOOLS, toolActionLimit: 0 });
  expect(body.input).toEqual([user, call, output, ...sealed]);
  expect(body).toMatchObject({
    store: false,
    parallel_tool_calls: false,
    tools: [{ strict: false }, { strict: false }],
  });
});

// The first history has no reasoning, yet an empty field must be sent with it. The second must
// keep its text, and the third must lose the field altogether.
test.each([
  ['deepseek', [user, toolTurn, result], ''],
  ['moonshot', reasoned, '想'],
  ['groq', reasoned, undefined],
])('%s gets the reasoning of earlier tool calls its own way', async (id, chatMessages, expected) => {
  const { messages } = await sent('openai-compatible', { chatMessages }, { id });
  // In every row the assistant's tool turn is the second message.
  expect(messages[1]?.reasoning_content).toBe(expected);
});

test('another service that refuses echoed reasoning is asked again without it', async () => {
  // The first answer refuses the field by name, which is what dropReasoningEcho looks for. The
  // second answer takes the repeated request.
  const service = await serviceFor({ status: 400, body: "property 'reasoning_content' is unsupported" }, '好');
  await ask(service.provider(), { chatMessages: reasoned });
  expect(service.requests[1]?.messages).toEqual([user, toolTurn, result]);
});

test('Mistral gets ids of nine characters and no user message after a tool result', async () => {
  // Here a user message directly follows the tool result, so an assistant message has to appear
  // between the two.
  const { messages } = await sent('openai-compatible', { chatMessages: [...reasoned, user] }, { id: 'mistral' });
  expect(messages.map(({ role }) => role)).toEqual(['user', 'assistant', 'tool', 'assistant', 'user']);
  // The id call_0 is too short and has an underscore. Its replacement must be the same in the call
  // and in the result, or the two no longer belong together.
  expect(messages[2]?.tool_call_id).toMatch(/^[a-z0-9]{9}$/i);
  expect(messages[1]).toMatchObject({ tool_calls: [{ id: messages[2]?.tool_call_id }] });
});

test('Gemini gets its own schema dialect, plain JSON Schema beyond it, and only its own call ids', async () => {
  // The const keyword is what sends this tool down the other path: its schema must arrive
  // untouched under parametersJsonSchema, whereas read_file is translated.
  const odd = { name: 'odd', description: '', parameters: { type: 'object', properties: { a: { const: 1 } } } };
  const { body } = await sent('google', { tools: [...TOOLS.slice(0, 1), odd] });
  const parameters = { type: 'object', properties: { path: { type: 'string', nullable: true } } };
  const functionDeclarations = [
    { name: 'read_file', description: '读取项目', parameters },
    { name: 'odd', description: '', parametersJsonSchema: odd.parameters },
  ];
  expect(body.tools).toEqual([{ functionDeclarations }]);
  // The result text [1] must arrive as a parsed list. The id google_call_0 must be left out, while
  // abc must go back with its result.
  const resultOf = (id: string) => FAMILIES.google.conversation.toolResult({ id, name: 'odd' }, '[1]', false);
  expect(resultOf('google_call_0')).toEqual({ functionResponse: { name: 'odd', response: { result: [1] } } });
  expect(resultOf('abc')).toMatchObject({ functionResponse: { id: 'abc' } });
});

test.each([
  ['text', '想', undefined],
  ['thought', '好', true],
])('Gemini gets back every part but a bare empty %s', async (_kind, text, thought) => {
  // An empty part with a signature has to survive, while the last one, empty and bare, has to go.
  // In the second row the first part is a thought, so it's absent from the reply's text but still
  // sent back.
  const parts = [{ text, thought }, { text: '', thoughtSignature: 's' }, { text: '' }];
  const service = await serviceFor(
    { frames: [{ candidates: [{ content: { parts: [...parts, { text: '答' }] } }] }] },
    '好',
  );
  const provider = service.provider('google');
  const reply = await ask(provider);
  expect(reply.text).toBe(thought ? '答' : '想答');
  // This model turn has nothing but a bare empty part and must leave no trace: the second request
  // holds only two messages.
  const googleContents = [
    { role: 'model', parts: [{ text: '' }] },
    ...(reply.nativeContinuation ?? []),
    { role: 'user', parts: [{ text: '问' }] },
  ];
  await ask(provider, { googleContents });
  expect(service.requests[1]?.messages.map(({ parts }) => parts)).toEqual([
    [...parts.slice(0, 2), { text: '答' }],
    [{ text: '问' }],
  ]);
});

// Each reader returns the cache mark and the token limit. The pattern for Bedrock is anchored to
// the end of the JSON text, so the cache point must be the last block of the last message; a match
// gives a length of 1, and no match gives undefined.
test.each([
  ['anthropic', 'claude-sonnet-4-5', ({ cache_control: mark, max_tokens: limit }) => [mark, limit]],
  [
    'bedrock',
    'us.anthropic.claude-sonnet-4-5-20250929-v1:0',
    ({ messages, inferenceConfig }) => [
      JSON.stringify(messages).match(/"cachePoint":{"type":"default"}}]}]$/)?.length,
      asRecord(inferenceConfig).maxTokens,
    ],
  ],
] as [ProviderProtocol, string, (body: JsonObject) => unknown[]][])(
  'Claude by way of %s marks only runs with tools for reuse, and has room to think',
  async (protocol, model, read) => {
    const readOf = async (input: Partial<ProviderStreamInput>) => read((await sent(protocol, input, { model })).body);
    // The matcher expect.anything() refuses undefined, so a mark that wasn't set fails here.
    expect(await readOf({ tools: TOOLS, reasoningEffort: 'max' })).toEqual([expect.anything(), 32_000]);
    expect((await readOf({}))[0]).toBeUndefined();
  },
);

// The 400,000 letters of the image must not count, which leaves 16,384. The long text needs
// 65,536, and the short request after it keeps that size. Only the smaller budget of the last call
// brings it down, to 50,000.
test('Ollama sets up a context that holds the request, and none smaller afterwards', async () => {
  const service = await serviceFor();
  service.answerWith(() => '好');
  const provider = service.provider('ollama');
  const image = { role: 'user', content: '图', images: ['A'.repeat(400_000)] };
  for (const [chatMessages, contextBudgetTokens] of [
    [[image], 128_000],
    [[{ role: 'user', content: '土'.repeat(20_000) }], 128_000],
    [[user], 128_000],
    [[user], 50_000],
  ] as const)
    await ask({ ...provider, contextBudgetTokens }, { chatMessages: [...chatMessages] });
  expect(service.requests.map(({ body }) => [body.truncate, asRecord(body.options).num_ctx])).toEqual(
    [16_384, 65_536, 65_536, 50_000].map((size) => [false, size]),
  );
});

test('Ollama gets more context when it finds the input too long, also in its reply', async () => {
  const service = await serviceFor();
  const tooLong = 'the input length exceeds the context length';
  // The first call climbs from 16,384, refused by status, over 32,768, refused inside the stream,
  // to 65,536. The second starts at its budget of 40,000, can't grow beyond it and must fail with
  // a hint at /compact.
  service.answerWith(({ body }) => {
    const size = Number(asRecord(body.options).num_ctx);
    if (size < 20_000) return { status: 400, body: { error: tooLong } };
    return size < 50_000 ? { frames: [{ error: tooLong }] } : '好';
  });
  expect((await ask(service.provider('ollama'))).text).toBe('好');
  await expect(ask(service.provider('ollama', { contextBudgetTokens: 40_000 }))).rejects.toThrow('/compact');
  expect(service.requests.map(({ body }) => asRecord(body.options).num_ctx)).toEqual([16_384, 32_768, 65_536, 40_000]);
});

test('Bedrock gets alternating roles, bytes, and the tools that its history names', async () => {
  const toolResult = FAMILIES.bedrock.conversation.toolResult({ id: 'a', name: 'read_file' }, '[1]', false);
  // The line break alone is no text that may be sent, so its block must go. The last two user
  // messages must become one, with the tool result ahead of the new text.
  const chatMessages = [
    { role: 'user', content: [{ image: { format: 'png', source: { bytes: base64Marker('AQID') } } }] },
    { role: 'assistant', content: [{ text: '\n' }, { toolUse: { toolUseId: 'a', name: 'read_file', input: {} } }] },
    { role: 'user', content: [toolResult] },
    { role: 'user', content: [{ text: '改方向' }] },
  ];
  const { messages, toolNames } = await sent('bedrock', { chatMessages });
  // No tools are passed in, so this name can only come from the history.
  expect(toolNames).toEqual(['read_file']);
  expect(messages).toMatchObject([
    { content: [{ image: { source: { bytes: 'AQID' } } }] },
    { content: [{ toolUse: {} }] },
    { content: [{ toolResult: { content: [{ text: '[1]' }] } }, { text: '改方向' }] },
  ]);
});

test.each([
  ['anthropic', '/v1/messages'],
  ['ollama', '/api/chat'],
] as const)('%s takes a base address that ends in /v1', async (protocol, path) => {
  // The same base must give one /v1 for Anthropic and none for Ollama.
  const service = await serviceFor('好');
  await ask(service.provider(protocol, { baseUrl: service.baseUrl, authMode: 'api-key' }));
  expect(service.requests[0]).toMatchObject({ path, headers: { 'api-key': 'key' } });
});

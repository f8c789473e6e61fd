/*
 * Checks how a provider's conversation is built from history or stored items and then extended by
 * audit and steering turns. The tests share one history, one set of visuals and one bedrock
 * identity, and vary the protocol, since that picks the list which receives images and drafts. Two
 * of them also look at the input afterwards, because building and editing must work on copies.
 */
import { expect, test } from 'vitest';
import type { JsonObject } from '../../contracts/values.ts';
import {
  appendActiveSteeringTurn,
  appendProviderAuditTurn,
  nativeItemsWithFinalText,
  providerInputState,
} from './provider-conversation.ts';

const history = [
  { role: 'user' as const, content: '一' },
  { role: 'assistant' as const, content: '答' },
  { role: 'user' as const, content: '二' },
];
/**
 * `records` is empty, but one skipped file is enough for the notice to be added to the prompt.
 */
const visual = { blocks: [{ image: 1 }], records: [], skipped: [{ name: 'a', reason: 'b' }], notice: '。注' };
const bedrock = { id: 'p', model: 'm', protocol: 'bedrock' as const };

test('stored items are replayed for their own provider only, with the visuals in the last user item', () => {
  // Four items stand for three history messages, because the tool call and its result are items of
  // their own; the length shows whether a list was replayed or rebuilt.
  const items = [
    { role: 'user', content: [{ text: '一' }] },
    { role: 'assistant', content: [{ toolUse: {} }] },
    { role: 'user', content: [{ toolResult: {} }] },
    { role: 'user', content: [{ text: '二' }] },
  ];
  const prepared = { history, providerNativeInput: { providerId: 'p', model: 'm', protocol: bedrock.protocol, items } };
  const own = providerInputState(prepared, bedrock, visual, true);
  expect(own.chatMessages).toEqual([
    ...items.slice(0, 3),
    { role: 'user', content: [{ image: 1 }, { text: '二。注' }] },
  ]);
  // Images go into the provider's own list; this one keeps the plain prompt, without the notice.
  expect(own.anthropicMessages).toEqual(history);
  // This would fail if the new user item were spliced into the stored array instead of a clone.
  expect(items[3]).toEqual({ role: 'user', content: [{ text: '二' }] });
  expect(providerInputState(prepared, { ...bedrock, model: 'other' }, visual, true).chatMessages).toHaveLength(3);
});

test('without visuals the notice goes into all four lists', () => {
  // The fallback notice wins over `visual.notice`, so `。注` appears in none of the lists.
  const state = providerInputState({ history }, bedrock, visual, false, '。降级');
  expect(Object.values(state).map((items: JsonObject[]) => items.at(-1))).toEqual([
    { role: 'user', content: '二。降级' },
    { role: 'user', content: [{ text: '二。降级' }] },
    { role: 'user', content: '二。降级' },
    { role: 'user', parts: [{ text: '二。降级' }] },
  ]);
});

test('Ollama takes images beside the text', () => {
  const blocks = [
    { type: 'text', text: '标签' },
    { type: 'ollama_image', data: 'AQ==' },
  ];
  const state = providerInputState({ history }, { ...bedrock, protocol: 'ollama' }, { ...visual, blocks }, true);
  expect(state.chatMessages.at(-1)).toEqual({ role: 'user', content: '二。注', images: ['AQ=='] });
});

test.each([
  ['anthropic', 'anthropicMessages', [{ type: 'thinking' }], 3],
  ['ollama', 'chatMessages', '草稿', 0],
] as const)('audit and steering turns of %s', (protocol, list, draft, keptCount) => {
  const state = providerInputState({ history: [] }, { ...bedrock, protocol }, visual, true);
  const kept: JsonObject[] = [];
  appendProviderAuditTurn(
    protocol,
    state,
    '草稿',
    '重写',
    [{ role: 'assistant', content: [{ type: 'thinking' }] }],
    kept,
  );
  appendActiveSteeringTurn(protocol, state, '换方向', kept);
  // Anthropic replays the content of the output items, while Ollama gets the draft as text.
  expect(state[list].map(({ content }) => content)).toEqual([draft, '重写', expect.stringContaining('\n\n换方向\n</')]);
  // Anthropic keeps the draft, the instruction and the steering turn, hence 3; Ollama isn't a
  // native protocol and keeps 0.
  expect(kept).toEqual(state[list].slice(0, keptCount));
});

const part = (text: string) => ({ type: 'output_text', text });
test.each([
  [
    'google',
    [{ role: 'model', parts: [{ text: '草' }, { text: '稿' }, { text: '尾', thoughtSignature: 's' }] }],
    [{ role: 'model', parts: [{ text: '终' }, { text: '', thoughtSignature: 's' }] }],
  ],
  [
    'openai-responses',
    [{ type: 'message', content: [part('草'), part('稿')] }],
    [{ type: 'message', role: 'assistant', content: [part('终'), part('稿')] }],
  ],
  [
    'anthropic',
    [{ role: 'assistant', content: [{ type: 'thinking' }] }],
    [
      { role: 'assistant', content: [{ type: 'thinking' }] },
      { role: 'assistant', content: [{ type: 'text', text: '终' }] },
    ],
  ],
  ['bedrock', [{ role: 'assistant', content: [{ text: '草' }] }], [{ role: 'assistant', content: [{ text: '终' }] }]],
] as const)('the final text enters a copy of the %s items', (protocol, items, expected) => {
  // The spread below copies just the outer array, so a change inside an item would show up here.
  const before = JSON.stringify(items);
  expect(nativeItemsWithFinalText(protocol, [...items], '终')).toEqual(expected);
  expect(JSON.stringify(items)).toBe(before);
});

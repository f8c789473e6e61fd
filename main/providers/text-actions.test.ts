/*
 * Checks the text action parser from both sides: a well-formed envelope yields calls and leaves
 * the surrounding text, while a flawed one yields a reason and nothing else. The last table covers
 * the separate check for raw tool markup in a text.
 */
import { expect, test } from 'vitest';
import { isRawToolProtocolText } from '../../contracts/providers.ts';
import { TOOLS } from './test-calls.ts';
import { parseHostTextToolActions } from './text-actions.ts';

const NONCE = '01234567-89ab-4def-8123-456789abcdef';
const ACTION = '{"name":"read_file","arguments":{"path":"a"}}';
const envelope = (content: string, nonce = NONCE) => `<quillfen_actions nonce="${nonce}">${content}</quillfen_actions>`;

test('an envelope becomes calls, and the text around it stays', () => {
  expect(parseHostTextToolActions(` 前${envelope(`[${ACTION}]`)}后 `, NONCE, TOOLS)).toMatchObject({
    calls: [{ id: expect.stringMatching(/^text_[0-9a-f]{16}_0$/), name: 'read_file', arguments: '{"path":"a"}' }],
    visibleText: '前后',
  });
});

// The limit of 1.5 rounds to 2, so three actions are too many, while the pair with an unknown tool
// passes the count and fails on the name. The long content is one character over the maximum.
test.each([
  ['nonce', envelope(`[${ACTION}]`, 'old')],
  ['缺少闭合标签', envelope(`[${ACTION}]`).slice(0, -3)],
  ['多个动作封包', envelope(`[${ACTION}]`).repeat(2)],
  ['为空或超过', envelope(' ')],
  ['为空或超过', envelope('x'.repeat(128_001))],
  ['不是有效 JSON', envelope('[')],
  ['动作数量必须为 1–2。', envelope(`[${ACTION},${ACTION},${ACTION}]`)],
  ['未知工具', envelope(`[${ACTION},{"name":"remove","arguments":{}}]`)],
  ['非对象', envelope('[{"name":"read_file","arguments":[]}]')],
])('refused whole: %s', (reason, text) => {
  expect(parseHostTextToolActions(text, NONCE, TOOLS, 1.5)).toEqual({
    calls: [],
    visibleText: '',
    assistantText: text,
    rejectionReason: expect.stringContaining(reason),
  });
});

// Blanks and full-width bars do not hide the markup, but a longer tag name or the bare word DSML
// is ordinary text.
test.each([
  ['< ｜｜ DSML ｜| tool_calls >', true],
  ['< QUILLFEN_ACTIONS>', true],
  ['<quillfen_actions_list> DSML', false],
])('%s is raw markup: %s', (text, expected) => {
  expect(isRawToolProtocolText(text)).toBe(expected);
});

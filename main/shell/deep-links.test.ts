/*
 * Checks parseDeepLink from outside: one table pairs links with the action each must yield, the
 * other pairs links with the refusal each must meet.
 */
import { expect, test } from 'vitest';
import { parseDeepLink } from './deep-links.ts';

// toEqual passes over undefined fields, so a prompt or section that the link did not give can be
// left out here.
test.each([
  ['QUILLFEN://NEW?prompt=+测土+配方&path=/a/../b', { type: 'new-task', prompt: '测土 配方', workspacePath: '/b' }],
  ['quillfen://tasks/new', { type: 'new-task' }],
  ['quillfen://tasks//abc-123/', { type: 'task', taskId: 'abc-123' }],
  ['quillfen://settings/mcp', { type: 'settings', section: 'mcp' }],
  ['quillfen://settings/appearance', { type: 'settings' }],
  [`quillfen://search?q=${'a'.repeat(300)}`, { type: 'search', query: 'a'.repeat(200) }],
  ['quillfen://quick?prompt=hi', { type: 'quick-chat', prompt: 'hi' }],
])('reads %s', (link, action) => {
  expect(parseDeepLink(link)).toEqual(action);
});

// abcde is one character short of a task id, and %E4 alone is no complete UTF-8 character.
test.each([
  ['quillfen://tasks/%E4', '深链接格式无效。'],
  ['quillfen://skills:80', '只接受安全的 quillfen:// 深链接。'],
  ['quillfen://skills#x', '只接受安全的 quillfen:// 深链接。'],
  ['quillfen://new?path=data', '深链接工作区必须是绝对路径。'],
  ['quillfen://tasks/abcde', '该 Quillfen 深链接目标不受支持。'],
  ['quillfen://constructor', '该 Quillfen 深链接目标不受支持。'],
  ['quillfen:skills', '该 Quillfen 深链接目标不受支持。'],
])('refuses %s', (link, message) => {
  expect(() => parseDeepLink(link)).toThrow(message);
});

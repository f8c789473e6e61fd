/*
 * Feeds one fixed answer, with a claim of validity, a dead link and a background section, to the
 * presenter under different prompts. The helper assumes a web search and a page that was read
 * unless a test says otherwise. What varies is how much of the answer survives: all of it, a
 * bounded full text or a short reply.
 */
import { expect, test } from 'vitest';
import { presentCurrentDocumentAnswer } from './current-document-answer.ts';

const PAGE = 'https://www.moa.gov.cn/a.htm';
const LOOKUP = '关于科学施肥最新的文件是什么';
const ANSWER = `核验完成，如下
## 结论

**《科学施肥指导意见》**，现行有效。见[官网](${PAGE})。

- **文号**：农办农〔2024〕3号
- 旧链接：返回 404

## 相关背景
很长。 `;

const present = (typedPrompts: string[], { searchedWeb = true, read = [PAGE] } = {}) =>
  presentCurrentDocumentAnswer(
    ANSWER,
    { typedPrompts, searchedWeb },
    new Set(read),
    new Map([[PAGE, '2024-03-01T08:00']]),
  );

test.each([['你好'], ['读取最新的数据文件'], ['当前项目文件有哪些']])('%s leaves the answer as it is', (prompt) => {
  expect(present([prompt])).toBe(ANSWER);
});

test('a lookup is answered with what was read', () => {
  const short = `本轮在发布机关官网查到较新的 **《科学施肥指导意见》**。[查看发布页](${PAGE})，页面日期为 2024-03-01。\n\n文号 **农办农〔2024〕3号** 尚缺少可直接核验的原页依据。`;
  expect(present([LOOKUP])).toBe(short);
  // A bare "继续" refers back, so the prompt before it still decides.
  expect(present([LOOKUP, '继续'])).toBe(short);
  expect(present([LOOKUP], { read: [] })).toContain('本轮未读到该原页');
});

test.each([[`${LOOKUP}，有哪些措施`], ['关于耕地保护最新的文件']])('%s keeps the bounded full answer', (prompt) => {
  expect(present([prompt])).toBe(
    `**《科学施肥指导意见》**；适用状态仍待发布机关核实。见[官网](${PAGE})。\n\n- **文号**：农办农〔2024〕3号\n- 旧链接：本轮未取得可读取的发布机关原页，文号、题名和适用状态待核实。`,
  );
});

test('nothing is cut for a later question, or in a run that did not search', () => {
  expect(present([LOOKUP, '写一段说明'])).toContain('## 相关背景');
  expect(present([LOOKUP], { searchedWeb: false })).toBe(ANSWER);
});

test('blank lines in code stay', () => {
  const code = '```python\nimport os\n\n\ndef f(): pass\n```';
  // This prompt asks for current documents but not for the latest, so nothing is shortened and
  // just the gap before the fence is folded.
  const request = { typedPrompts: ['当前有哪些政策文件'], searchedWeb: true };
  expect(presentCurrentDocumentAnswer(`如下\n\n\n${code}`, request, new Set(), new Map())).toBe(`如下\n\n${code}`);
});

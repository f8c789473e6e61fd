/*
 * Checks that the approval notice names each kind of source once, in order of first appearance,
 * and falls back to a general name when a source is unknown or none was read.
 */
import { expect, test } from 'vitest';
import { explainContentApproval } from './content-source-names.ts';

test.each([
  [['workspace-file'], '你的项目文件'],
  [['workspace-search', 'web-page', 'workspace-file', 'web-search'], '你的项目文件、网页'],
  [['a source of tomorrow'], '外部内容'],
  [[], '外部内容'],
])('%j', (sources, names) => {
  expect(explainContentApproval(sources)).toBe(`这一步是在读取${names}之后提出的。请核对它是否仍是你想要的。`);
});

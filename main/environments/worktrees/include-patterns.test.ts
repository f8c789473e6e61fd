/*
 * Runs rule parsing and matching together: each row holds the text of a pattern file, then paths
 * it must include, then paths it must leave out.
 */
import { expect, test } from 'vitest';
import { matchesInclude, parseIncludeRules } from './include-patterns.ts';

test.each([
  ['build/\r\n*.local\r\n!keep.local', ['build/out/a.bin', 'src/x/y.local'], ['src/build/a.bin', 'a/keep.local']],
  ['# note\n\\#a\n\\!note.txt', ['#a', '!note.txt'], ['# note', 'note.txt']],
  ['/top.cfg\n/\n!', ['top.cfg'], ['a/top.cfg', 'topXcfg']],
  ['**/数据/*.csv\nlogs/**.gz', ['数据/a.csv', 'x/y/数据/a.csv', 'logs/1/2.gz'], ['数据/x/a.csv']],
  ['cache', ['a/cache/b'], ['a/cached/b']],
  ['a?[0-9][!x]\n[b\n[z-a]', ['ab1y', '[b'], ['a/1y', 'ab1x', 'z']],
])('%j', (text, included, excluded) => {
  const rules = parseIncludeRules(text);
  // `filter` keeps the order, so this demands both halves at once.
  expect([...included, ...excluded].filter((path) => matchesInclude(rules, path))).toEqual(included);
});

/*
 * Pins how Markdown is cut into sentences and how single ones are taken out again. The removal
 * cases hand sentences from claimSegments, filtered but still in text order, to removeSentences,
 * because their offsets only fit the text they were cut from.
 */
import { expect, test } from 'vitest';
import { claimSegments, removeSentences } from './sentences.ts';

// A fence marked r is left out, while an unmarked one is read as prose.
test.each([
  ['40 cm 以下较紧实。1. 不是序号吧', ['40 cm 以下较紧实。', '不是序号吧']],
  ['> 12) 第一句话。[3] See a.cn/?q=1. Is it? Yes, so!', ['第一句话。[3]', 'See a.cn/?q=1. Is it?', 'Yes, so!']],
  [
    'Li et al. Found 3.5% in J. Soil Sci. More (Fig. 2). It rose.',
    ['Li et al. Found 3.5% in J. Soil Sci.', 'More (Fig. 2).', 'It rose.'],
  ],
  ['```r\n# 显著提高。\n```\n```\np = 0.03\n```', ['p = 0.03']],
  ['| 处理 | 标准差 |\n|---|---|\n| 甲。 | 2 |\r\n\r\nhttps://a.cn/b', ['| 甲。 | 2 |']],
])('cuts %j', (text, sentences) => {
  expect(claimSegments(text).map((sentence) => sentence.text)).toEqual(sentences);
});

test.each([
  ['前一句话。错误句子。后一句话。', '前一句话。后一句话。'],
  ['- 第一句话。\n- 错误句子。错误句子。\n- 第三句话。', '- 第一句话。\n- 第三句话。'],
  ['第一段话。\n\n错误句子。\n\n第三段话。', '第一段话。\n\n第三段话。'],
  ['| a |\n|---|\n| 错误 |\n| 正确 |', '| a |\n|---|\n| 正确 |'],
  ['**错误句子。** 后一句话。', ' 后一句话。'],
  ['**错误句子。后一句话。**', '**后一句话。**'],
])('removes from %j', (text, rest) => {
  const wrong = claimSegments(text).filter((sentence) => sentence.text.includes('错误'));
  expect(removeSentences(text, wrong)).toBe(rest);
});

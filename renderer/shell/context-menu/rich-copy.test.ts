import { expect, test } from 'vitest';
import { extractWordRichSelection } from './rich-copy.ts';

/** The copy of the contents of `selector`, without its styles and its outer element. */
function copied(html: string, selector = 'body'): string | undefined {
  document.body.innerHTML = html;
  window.getSelection()?.selectAllChildren(document.querySelector(selector) ?? document.body);
  return extractWordRichSelection()
    ?.html.replace(/ style="[^"]*"/g, '')
    .slice('<div>'.length, -'</div>'.length);
}

test.each([
  ['', undefined],
  ['<section class="x"><kbd>Ctrl</kbd><button>去</button><svg><text>图</text></svg></section>', '<div>Ctrl</div>'],
  [
    '<a href="javascript:x()">甲</a><a href="MAILTO:a@b.c" onclick="x()">乙</a>',
    '<a>甲</a><a href="MAILTO:a@b.c">乙</a>',
  ],
  [
    '<img src="blob:x" alt=""><img src="data:image/png;base64,AA" alt="图">',
    '<img><img src="data:image/png;base64,AA" alt="图">',
  ],
  ['<span class="katex-mathml">x^2</span><sup>2</sup>', '<sup>2</sup>'],
])('%s', (html, expected) => {
  expect(copied(html)).toBe(expected);
});

test('a selection across cells keeps its table', () => {
  const table = '<table><tbody><tr><td colspan="2">甲</td><td>乙</td></tr></tbody></table>';
  expect(copied(table, 'tr')).toBe(table);
});

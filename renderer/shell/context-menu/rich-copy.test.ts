/*
 * Checks the rebuilt copy from the outside: HTML is put into the page, selected, extracted and
 * compared. The formula cases render real KaTeX output and check both the HTML form and the plain
 * text form of the same formula.
 */
import katex from 'katex';
import { expect, test } from 'vitest';
import { formulaText } from './copied-formula.ts';
import { extractWordRichSelection } from './rich-copy.ts';

/** The copy of the contents of `selector`, without its styles and its outer element. */
function copied(html: string, selector = 'body'): string | undefined {
  // Replaces the whole body, so each case starts from its own page. Once the styles are stripped,
  // the outer element is a bare `<div>`, which is why slicing by tag length works. An empty body
  // leaves nothing selected, and the result is undefined.
  document.body.innerHTML = html;
  window.getSelection()?.selectAllChildren(document.querySelector(selector) ?? document.body);
  return extractWordRichSelection()
    ?.html.replace(/ style="[^"]*"/g, '')
    .slice('<div>'.length, -'</div>'.length);
}

// Covers the fate of each kind of node: `kbd` is unwrapped, a button or drawing disappears with
// its text, and an attribute is kept only if its value passes.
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
])('%s', (html, expected) => {
  expect(copied(html)).toBe(expected);
});

test('a selection across cells keeps its table', () => {
  const table = '<table><tbody><tr><td colspan="2">甲</td><td>乙</td></tr></tbody></table>';
  // Only the row's contents are selected, so the row, `tbody` and table in the result have been
  // put back by the code.
  expect(copied(table, 'tr')).toBe(table);
});

// The last two formulas hold a fraction and a nested script, so both forms fall back to the TeX
// source.
test.each([
  ['1.2\\times10^{3}', '1.2×10<sup>3</sup>', '1.2×10^3'],
  ['\\mathrm{SO}_4^{2-}', 'SO<sub>4</sub><sup>2−</sup>', 'SO_4^2−'],
  ['10^{n+1}\\,\\mathrm{kg\\,ha^{-1}}', '10<sup>n+1</sup> kg ha<sup>−1</sup>', '10^(n+1) kg ha^−1'],
  ['\\frac{a}{b}', '\\frac{a}{b}', '\\frac{a}{b}'],
  ['x^{y^2}', 'x^{y^2}', 'x^{y^2}'],
])('the formula %s keeps its meaning', (tex, html, text) => {
  expect(copied(`<p>${katex.renderToString(tex, { strict: 'ignore' })}</p>`)).toBe(`<p>${html}</p>`);
  const formula = document.querySelector('.katex');
  expect(formula && formulaText(formula)).toBe(text);
});

/*
 * Checks how markup becomes text, dates, identifiers and citations. The first tables call the
 * string helpers directly; the later tests go through `htmlContent`, so they also cover tag
 * scanning, meta lookup and the matching of authors to institutions. The citation cases put
 * `TITLE` first so that the page counts as an article. The last table guards running time rather
 * than output.
 */
import { expect, test } from 'vitest';
import { readPageDoi } from './citation/identifiers.ts';
import { safeDate } from './dates.ts';
import { compact, decodeEntities } from './markup-text.ts';
import { htmlContent } from './page-content.ts';

/**
 * Values go in unescaped, so a double quote would end the attribute early; an apostrophe, as in
 * D'Odorico, is fine.
 */
const meta = (...pairs: [string, string][]) =>
  pairs.map(([name, value]) => `<meta name="${name}" content="${value}">`).join('');
const author = (name: string): [string, string] => ['citation_author', name];
const institution = (name: string): [string, string] => ['citation_author_institution', name];
const TITLE = meta(['citation_title', '题名']);

// A `<` counts as markup only where a tag follows, so `P < 0.05` survives. Inline tags join their
// neighbours, while `<br>` and `<p>` leave a space. Escaped tags and those in CDATA go too. A
// superscript becomes a power only after a number: `10<sup>6</sup>` gives 10^6, but
// `ha<SUP>-1</SUP>` gives ha-1.
test.each([
  ['差异显著 (P < 0.05)，产量 > 对照', '差异显著 (P < 0.05)，产量 > 对照'],
  ['P &lt; 0.05 <p>且 n &gt; 3', 'P < 0.05 且 n > 3'],
  ['今年<!-- <b>去年 > 300</b> -->320 元', '今年 320 元'],
  ['<a title="a > b" href=\'/x\'>链接</a>', '链接'],
  ['<em>小</em><STRONG>麦</STRONG><br>玉米', '小麦 玉米'],
  ['&lt;span&gt;转义&lt;/span&gt; <![CDATA[<i>原文</i> &amp; 注]]>', '转义 原文 & 注'],
  ['a<b', 'a<b'],
  [
    'N<sub>2</sub>O 与 <sup>13</sup>C，10<sup>6</sup> ha，10<sup>&#8722;3</sup>，5 t ha<SUP>-1</SUP>',
    'N2O 与 13C，10^6 ha，10^−3，5 t ha-1',
  ],
])('the text of %s', (markup, text) => expect(compact(markup, 100)).toBe(text));

// `&AMP;lt;` must stop at `&lt;`; a second pass would turn it into `<`. 0x110000 is one past the
// last Unicode code point, and `constructor` would be found on a plain object's prototype if the
// name lookup didn't exclude it.
test('references are decoded once, and unknown ones stay', () => {
  expect(decodeEntities('&#x571F;&#22756;&AMP;lt; &copy; &#x110000; &#ab; &constructor;')).toBe(
    '土壤&lt; &copy; &#x110000; &#ab; &constructor;',
  );
});

// A date without a zone is read as UTC, and an offset is converted: 16:00 at +08:00 gives 08:00Z.
// A bare year means its first of January, but a year after another word is refused, and 30
// February doesn't roll over into March.
test.each([
  ['2024年1月1日', '2024-01-01T00:00:00.000Z'],
  ['2024/3/5', '2024-03-05T00:00:00.000Z'],
  ['2024', '2024-01-01T00:00:00.000Z'],
  ['2024 Mar 5', '2024-03-05T00:00:00.000Z'],
  ['March 5, 2024', '2024-03-05T00:00:00.000Z'],
  ['2024-03-05T16:00:00.5+08:00', '2024-03-05T08:00:00.500Z'],
  ['Tue, 05 Mar 2024 08:00:00 GMT', '2024-03-05T08:00:00.000Z'],
  ['5 Mar 2024 03:00 -0500', '2024-03-05T08:00:00.000Z'],
  ['周二, 05 3月 2024 08:00:00 GMT', '2024-03-05T08:00:00.000Z'],
  ['Volume 12', undefined],
  ['Volume 2012', undefined],
  ['2024-02-30', undefined],
  ['', undefined],
])('the date %s', (text, instant) => expect(safeDate(text)).toBe(instant));

test.each([
  ['https://dx.doi.org/10.1000/ABC.', '10.1000/abc'],
  ['doi: 10.12345/x(1)', '10.12345/x(1)'],
  ['10.12/short', undefined],
])('the DOI %s', (text, doi) => expect(readPageDoi(text)).toBe(doi));

test('a page gives its title, date and text, and nothing of its scripts', () => {
  // Each decoy would spoil the result if it were read: the commented-out `TITLE` would add a
  // citation, and the `<!--` inside the script would swallow the paragraph.
  const page = htmlContent(`<title>后备</title><META content="China's cropland" PROPERTY='og:title'><!-- ${TITLE} -->
    <script>if (a<b) write("<!-- <p>代码")</script><style>p{}</style><svg><text>图</text></svg><p>发布日期：2024年1月1日 正文</p>`);
  expect(page).toEqual({
    title: "China's cropland",
    publishedAt: '2024-01-01T00:00:00.000Z',
    text: '后备 发布日期：2024年1月1日 正文',
  });
  // The label starts after 1,500 characters and a space, just outside the stretch that is searched
  // for a date.
  expect(htmlContent(`${'字'.repeat(1_500)} 发布日期：2024-01-01`).publishedAt).toBeUndefined();
});

// With a semicolon present, the commas belong to the names; without one, both kinds of comma
// separate authors.
test.each([
  ["Zhang, F.; D'Odorico, P.", ['Zhang, F.', "D'Odorico, P."]],
  ['张三，李四, 王五', ['张三', '李四', '王五']],
])('the author list %s', (list, authors) => {
  expect(htmlContent(TITLE + meta(['citation_authors', list])).citation?.authors).toEqual(authors);
});

// Both spellings count as one person, and the `citation_author` form is kept although `dc.creator`
// comes first.
test('authors who are named in two vocabularies are listed once', () => {
  const html =
    TITLE + meta(['dc.creator', 'San Zhang'], author('Zhang, San'), ['dc.creator', 'Si Li'], author('Li, Si'));
  expect(htmlContent(html).citation?.authors).toEqual(['Zhang, San', 'Li, Si']);
});

const AUTHORS = meta(author('张三'), author('李四'));
const NUMBERED = '<div class="affiliations">(1. 甲大学；2. 乙研究所)</div>';
const JSON_LD = JSON.stringify({
  '@graph': [
    { '@type': 'ScholarlyArticle', author: [{ givenName: 'Li', familyName: 'Si', affiliation: { name: '乙研究所' } }] },
  ],
});

// The status names the source of the mapping, not its completeness: the ASCII comma case is
// `explicit` and still leaves the second author without an institution. Meta elements are paired
// only when they match one to one; an uneven or repeated institution falls back to `article-only`
// with empty lists.
test.each([
  [
    'superscripts',
    `${AUTHORS}<p class="authors">张三<sup>1,2</sup>；李四<sup>2</sup></p>${NUMBERED}`,
    'explicit',
    [['甲大学', '乙研究所'], ['乙研究所']],
  ],
  [
    'an ASCII comma',
    `${AUTHORS}<p class="authors">张三<sup>1</sup>, 李四<sup>2</sup></p>${NUMBERED}`,
    'explicit',
    [['甲大学'], []],
  ],
  [
    'trailing numbers',
    `${AUTHORS}<p data-target="a">张&nbsp;三2，李四1</p><li id="aff1">甲大学</li><li id="aff-2">乙研究所</li>`,
    'explicit',
    [['乙研究所'], ['甲大学']],
  ],
  [
    'JSON-LD',
    `<script type="application/ld+json">{oops</script><script type="application/ld+json">${JSON_LD}</script>`,
    'explicit',
    [['乙研究所']],
  ],
  ['two lists', AUTHORS + meta(institution('甲'), institution('乙')), 'paired-meta', [['甲'], ['乙']]],
  [
    'one each',
    meta(author('张三'), institution('甲'), author('李四'), institution('乙')),
    'paired-meta',
    [['甲'], ['乙']],
  ],
  [
    'two for the first',
    meta(author('张三'), institution('甲'), institution('乙'), author('李四')),
    'article-only',
    [[], []],
  ],
  ['a shared institution', AUTHORS + meta(institution('甲'), institution('甲')), 'article-only', [[], []]],
  ['a list alone', AUTHORS + NUMBERED, 'article-only', [[], []]],
  ['Dublin Core', meta(['DC.creator', '张三']), 'missing', [[]]],
])('affiliations from %s', (_, html, status, affiliations) => {
  const { citation } = htmlContent(TITLE + html);
  expect(citation?.affiliationMappingStatus).toBe(status);
  expect(citation?.authorDetails.map((entry) => entry.affiliations)).toEqual(affiliations);
  expect(citation?.affiliationMappingComplete).toBe(affiliations.every((list) => list.length > 0));
});

// Any pattern that looks back over its input would run into the test's time-out.
test.each([
  '<',
  '<a ',
  '<a x=">" ',
  '<!--',
  '<![CDATA[',
  '<script>',
  '<div class="author address">',
  '<b id="aff1">',
  '&#1',
  '= ',
])('a page made of %s is read in linear time', (piece) => {
  // The pieces are tried inside an open tag and then as page content. The title stands before
  // them, so it must survive whatever the unfinished markup swallows.
  expect(htmlContent(`${TITLE}<p ${piece.repeat(50_000)}></div>`).citation?.title).toBe('题名');
  expect(htmlContent(`${TITLE}${piece.repeat(50_000)}</div>`).citation?.title).toBe('题名');
});

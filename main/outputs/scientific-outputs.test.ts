/*
 * Checks charts, posters and nested SVG by the markup they produce. The first test goes through
 * the public functions and the disk; the others call the drawing functions directly and pick
 * coordinates, labels and colours out of the text with regular expressions. Many expected numbers
 * therefore depend on the layout constants and on the order of attributes, and change with them.
 * Refusals are checked by a part of their message, except for nested SVG, where a refusal is
 * `undefined`.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { readWorkspaceFile } from '../workspace/workspace.ts';
import { createAcademicPoster, createScientificFigure } from './scientific-outputs.ts';
import { drawFigure } from './svg/figure.ts';
import { ticks } from './svg/figure-axes.ts';
import { nestSvg } from './svg/nested-svg.ts';
import { drawPoster } from './svg/poster.ts';
import { trialFigure, trialPoster } from './testing.ts';

const series = <Item>(length: number, item: (index: number) => Item) =>
  Array.from({ length }, (_, index) => item(index));
/**
 * The first group of each match. The pattern needs its `g` flag, without which `matchAll` throws.
 */
const found = (markup: string, pattern: RegExp) => [...markup.matchAll(pattern)].map((match) => match[1]);

test('a chart and the poster that embeds it are written, and both can be previewed', async () => {
  const root = temporaryFolder();
  const figure = await createScientificFigure(root, trialFigure);
  expect(figure).toMatchObject({ path: '图/产量.svg', series: 2, points: 8 });
  // Comes after the chart, whose file the poster embeds.
  const poster = await createAcademicPoster(root, trialPoster);
  // Two units make a millimetre: 1682 × 1712 is 841 mm × 856 mm.
  expect(poster).toMatchObject({ sections: 4, orientation: 'portrait', width: 1682, height: 1712, pageMode: 'fit' });
  expect(poster.content).toContain('width="841mm" height="856mm"');
  for (const { path, content } of [figure, poster]) {
    expect(readFileSync(join(root, path), 'utf8')).toBe(content);
    expect((await readWorkspaceFile(root, path)).kind).toBe('image');
  }
});

describe('a chart', () => {
  // `points` is loosely typed so that malformed ones can be passed, and `more` comes last so that
  // it can replace any field, even the series.
  const chart = async (points: unknown[], more: object = {}) =>
    (
      await drawFigure({ ...trialFigure, chartType: 'line', series: [{ name: '甲', points }], ...more })
    ).file.toString();
  const at = (...xs: unknown[]) => xs.map((x) => ({ x, y: 3 }));
  // Finds labels by the colour of `CROSS_LABEL`, and takes only the first line of each.
  const crossLabels = (content: string) => found(content, /fill="#606860"[^>]*><tspan[^>]*>([^<]*)/g);

  // From 12.5 to 13.7 the raw step is 0.24, which is rounded up to 0.5; the ticks then run from
  // 12.5 to the next multiple above, 14. A range of no length gets one tick on either side.
  test.each([
    [0, 10, [0, 2, 4, 6, 8, 10]],
    [-3, 47, [-10, 0, 10, 20, 30, 40, 50]],
    [12.5, 13.7, [12.5, 13, 13.5, 14]],
    [5, 5, [4, 5, 6]],
    [-0.5, 0.3, [-0.6, -0.4, -0.2, 0, 0.2, 0.4]],
  ])('has round ticks from %d to %d', (least, greatest, values) => {
    expect(ticks({ least, greatest })).toEqual(values);
  });

  // One text among the x is enough to make categories, which keep the order given. Bars stand on
  // sorted categories even when their x are numbers. Years get no halves, and dates written as
  // numbers keep all their digits.
  test.each([
    ['line', at(10, 0), ['0', '2', '4', '6', '8', '10']],
    ['line', at('3', '1', 2), ['3', '1', '2']],
    ['bar', at(180, 0, 90), ['0', '90', '180']],
    ['line', at(2021, 2022, 2023), ['2021', '2022', '2023']],
    ['scatter', at(20230614, 20230615), ['20230614', '20230615']],
  ])('of type %s labels its x axis (%#)', async (chartType, points, labels) => {
    expect(crossLabels(await chart(points, { chartType }))).toEqual(labels);
  });

  test('gives long names of series fewer columns, and long categories room below the plot', async () => {
    const names = series(4, (index) => `化肥减量 ${index}0% 配施有机肥并于拔节期追施氮肥、硅钙肥与腐殖酸`);
    const draw = (...xs: string[]) => chart([], { series: names.map((name) => ({ name, points: at(...xs) })) });
    const [short, long] = await Promise.all([draw('甲', '乙'), draw('甲', '乙'.repeat(90))]);
    expect(found(short, /fill="#455047"[^>]*><tspan[^>]*>([^<]*)/g)).toEqual(names);
    // Four series share two categories, so their markers stand at just two places.
    expect(new Set(found(short, /<circle cx="(\S+)"[^>]*r="3.5"/g)).size).toBe(2);
    // The x axis is the line that ends at the plot's right edge, 1142. `Number` below turns a list
    // of one match into its value, but a list of several into NaN, which fails the test.
    const [shortBottom, longBottom] = [short, long].map((content) =>
      found(content, /y1="(\S+)" x2="1142" [^>]*#384139/g),
    );
    // The long category takes three lines instead of one, and two more lines of 15 units lift the
    // axis by 30.
    expect(Number(shortBottom) - Number(longBottom)).toBe(30);
  });

  test('stands its bars on zero, inside the plot, each with its own error bar', async () => {
    const content = (await drawFigure(trialFigure)).file.toString();
    // Runs from each bar to the next line drawn, which must be its own error bar. Were that
    // missing, the match would reach a later line, whose x is not the middle of this bar.
    const bars = [
      ...content.matchAll(/<rect x="(\S+)" y="(\S+)" width="(\S+)" height="(\S+)" rx="2".*?<line x1="(\S+)"/g),
    ];
    const baseline = Number(found(content, /<line x1="112" y1="(\S+)" x2="1142" [^>]*#384139/g)[0]);
    expect(bars).toHaveLength(8);
    // The whole match becomes NaN here and is skipped; the groups become numbers.
    for (const [, x = 0, y = 0, width = 0, height = 0, errorX] of bars.map((bar) => bar.map(Number))) {
      expect(x).toBeGreaterThan(112);
      expect(y + height).toBeCloseTo(baseline);
      expect(errorX).toBeCloseTo(x + width / 2);
    }
  });

  // Each row has the points, the fields that differ and a part of the message. An `error` of null
  // counts as an error bar, since only an absent one means none. Limits are tried just past their
  // edge, with 161 categories and 20,001 points, while the last row keeps to 20,000 points and
  // fails by its size alone.
  test.each<[unknown[], object, string]>([
    [at(1), { path: 'a.png' }, '科研图目标路径必须使用 .svg 扩展名。'],
    [at(1), { yLabel: ' ' }, '科研图必须包含标题、核心结论和横纵坐标名称。'],
    [[], {}, '第 1 个系列缺少名称或数据点。'],
    [at(0, ' '), {}, '第 1 个系列的第 2 个数据点缺少 x。'],
    [
      [
        { x: 1, y: '4.5' },
        { x: 2, y: null },
      ],
      {},
      'series[0].points[1].y 必须是有限数值。',
    ],
    [[{ x: 1, y: ' ' }], {}, 'series[0].points[0].y 必须是有限数值。'],
    [[{ x: 1, y: 1, error: -1 }], {}, '误差值不能为负数。'],
    [[{ x: 1, y: 1, error: null }], { errorBarDefinition: ' ' }, '数据包含误差线时必须填写 errorBarDefinition'],
    [at(1), { height: 100, width: 720, title: '题'.repeat(60), caption: '注'.repeat(400) }, '科研图高度不足'],
    [series(20_001, (x) => ({ x, y: 1 })), {}, '科研图总数据点需在 1–20000 之间。'],
    [at(...series(161, String)), {}, '分类横轴最多支持 160 个唯一类别'],
    [series(20_000, (x) => ({ x: x / 7, y: Math.sin(x), error: 0.1 })), {}, '科研图超过 8 MB'],
  ])('is refused (%#)', async (points, more, message) => {
    await expect(chart(points, more)).rejects.toThrow(message);
  });
});

describe('a poster', () => {
  // `full.png` is within the limit for one figure, but four of them exceed the limit for the whole
  // poster. `big.png` is too large by itself.
  const files = {
    'a.png': 'png',
    'full.png': new Uint8Array(4_000_000),
    'big.png': new Uint8Array(5_000_000),
    'bad.svg': '<svg><text>p < 0.05</text></svg>',
    'script.svg': '<svg><script/></svg>',
  };
  // Draws in this thread and writes no file, unlike `createAcademicPoster`, which hands the work
  // to a worker.
  const poster = async (sections: object[], more: object = {}) => {
    const input = { path: 'p.svg', title: '题', sections, ...more };
    const { file, height } = await drawPoster({ root: temporaryFolder(files), input });
    return { content: file.toString(), height };
  };
  // A section whose body has `count` lines; with 0 the body is empty.
  const rows = (count: number, more: object = {}) => ({
    heading: '方法',
    body: series(count, () => '行').join('\n'),
    ...more,
  });
  // Each panel as "x y width height fill", in the order drawn.
  const panels = (content: string) =>
    [
      ...content.matchAll(
        /data-poster-section="\d+"><rect x="(\S+)" y="(\S+)" width="(\S+)" height="(\S+)" fill="(\S+)"/g,
      ),
    ].map((match) => match.slice(1).join(' '));

  // Two columns of 790 with a gap of 18 make the full width of 1598, which the abstract takes
  // unasked. The left column is free from 521 and the right from 656, so the fourth section goes
  // left. The fifth asks for column 2 and stays there, though the left is free from 644. The last
  // spans both and starts below the deeper one, at 779.
  test('packs its sections into the highest free column and colours them by their headings', async () => {
    const sections = [
      rows(1, { heading: '摘 要' }),
      rows(4),
      rows(9, { heading: '主要结果' }),
      rows(1),
      rows(1, { column: 2 }),
    ];
    const { content } = await poster([...sections, rows(1, { heading: 'Conclusions', columnSpan: 2 })]);
    expect(panels(content)).toEqual([
      '42 194 1598 105 #FFFFFF',
      '42 317 790 186 #FFFFFF',
      '850 317 790 321 #EEF5EE',
      '42 521 790 105 #FFFFFF',
      '850 656 790 105 #FFFFFF',
      '42 779 1598 105 #FFF7DC',
    ]);
  });

  // Blank logos and references are skipped and leave no gap in place or number. The first logo
  // stands at the left edge, the second at the right and the third inside the second. Three
  // figures fill a grid two wide.
  test('places logos from the outside in, figures in a grid and references across columns', async () => {
    const figures = series(3, () => ({ path: 'a.png', heightRatio: 0.5 }));
    const more = {
      logoPaths: ['a.png', ' ', 'a.png', 'a.png'],
      references: ['甲', ' ', '乙', '丙'],
      pageMode: 'a-series',
    };
    const { content, height } = await poster([{ heading: '图', figures }], more);
    const images = found(content, /<image (x="\S+" y="\S+")/g).map((place) => place?.match(/\d+/g)?.join(','));
    expect(images).toEqual(['42,42', '1528,42', '1404,42', '59,258', '445,258', '59,457']);
    expect(found(content, /<tspan x="(\d+)"[^>]*>\[\d\]/g)).toEqual(['54', '54', '864']);
    // The full A0 height, 1189 mm at two units each.
    expect(height).toBe(2378);
  });

  // The 31 empty references are refused by their number, before blanks are dropped. `figurePath`
  // counts along with `figures`, which makes nine. `unread.png` is not among the files, so the
  // size limit must be met before the logos are read.
  test.each<[object, object, string]>([
    [rows(1), { title: '题'.repeat(80) }, '海报标题超过三行可读容量'],
    [rows(1), { affiliation: '院'.repeat(160) }, '作者或单位信息超过标题区容量'],
    [rows(1), { keyMessage: '氮 '.repeat(150) }, '核心发现超过三行可读容量'],
    [rows(1), { footer: '脚'.repeat(200) }, '联系方式或页脚超过两行容量'],
    [rows(1), { references: series(31, () => '') }, '海报参考文献最多支持 30 条'],
    [rows(1), { references: series(30, () => '文'.repeat(60)) }, '参考文献区超过页面容量'],
    [rows(1), { logoPaths: series(5, () => 'a.png') }, '学术海报最多支持 4 个机构标识。'],
    [rows(1, { heading: '长'.repeat(60) }), {}, '的标题超过两行容量。'],
    [rows(80), {}, '海报板块“方法”超出 A0 页面容量 116 个版面单位'],
    [rows(0, { bullets: [' '] }), {}, '海报第 1 个板块没有正文、要点或图件'],
    [rows(1, { figureCaption: '注' }), {}, '提供了 figureCaption 但没有 figurePath。'],
    [rows(1, { figurePath: 'a.png', figures: series(8, () => ({ path: 'a.png' })) }), {}, '最多支持 8 个图件。'],
    [rows(1, { figurePath: 'a.png', figureHeightRatio: null }), {}, '图件 heightRatio 必须在 0.25–1.2 之间。'],
    [rows(1, { columnSpan: 3 }), {}, '海报第 1 个板块的 columnSpan 必须在 1–2 之间。'],
    [rows(1, { column: 2, columnSpan: 2 }), {}, '海报第 1 个板块指定的 column 超出 2 栏版面。'],
    [
      rows(1, { figures: series(4, () => ({ path: 'full.png' })) }),
      { logoPaths: ['unread.png'] },
      '学术海报超过 16 MB',
    ],
    [rows(1, { figurePath: 'big.png' }), {}, '海报图件 big.png 超过 4 MB'],
    [rows(1, { figurePath: 'script.svg' }), {}, '海报图件 script.svg 无法通过安全图片预览校验。'],
    [rows(1, { figurePath: 'bad.svg' }), {}, '海报图件 bad.svg 缺少有效 SVG 根元素。'],
  ])('is refused rather than cut (%#)', async (section, more, message) => {
    await expect(poster([section], more)).rejects.toThrow(message);
  });
});

describe('a nested SVG', () => {
  const nest = (source: string) => nestSvg(source, { x: 1, width: 9 }, 'v1-');

  // The byte order mark and the XML declaration go, and the `<svg>` inside the comment is not
  // taken for the root. The root's own sizes, in either case, give way to the place, but first
  // yield the viewBox: 72pt are 96 pixels. Only ids and references in attributes get the prefix;
  // the same characters in text, and the colour `#fff`, stay.
  test('gets its place, a viewBox and ids of its own', () => {
    const source = `\ufeff<?xml version="1.0"?>\n<!-- <svg> --><svg xmlns:l="x" WIDTH='1' width="72pt" height='48' stroke-width="2"><g id='a' fill="#fff" style="clip-path:url(&quot;#a&quot;)"><use l:href="#a"/>id="a" &lt; url(#a)</g></svg>`;
    expect(nest(source)).toBe(
      `<!-- <svg> --><svg x="1" width="9" viewBox="0 0 96 48" xmlns:l="x" stroke-width="2"><g id='v1-a' fill="#fff" style="clip-path:url(&quot;#v1-a&quot;)"><use l:href="#v1-a"/>id="a" &lt; url(#a)</g></svg>`,
    );
  });

  test('may hold megabytes in one attribute', () => {
    expect(nest(`<svg><text>图</text><image href="data:${'A'.repeat(4_000_000)}"/></svg>`)).toBeDefined();
  });

  // Each source breaks one rule of well-formed XML, such as an undeclared entity or prefix, a
  // repeated attribute or a second root, except the last, whose root is not an `svg`.
  test.each([
    '<svg>a & b</svg>',
    '<svg>&nbsp;</svg>',
    '<svg>&#1;</svg>',
    '<svg><g></svg>',
    '<svg a=1></svg>',
    '<svg a="1" a="2"></svg>',
    '<svg><use xlink:href="#a"/></svg>',
    '<svg><!-- a -- b --></svg>',
    '<svg></svg><svg></svg>',
    '<g><svg></svg></g>',
  ])('is refused as %s', (source) => {
    expect(nest(source)).toBeUndefined();
  });
});

/*
 * Checks the Markdown renderer, the assembled report page and the file name through the public
 * module. Most Markdown cases are pairs of source and exact HTML, so a change in spacing or
 * attribute order fails them. Formulas are checked by the TeX that KaTeX repeats in its output,
 * and report pages by fragments that must or must not occur. The tests read the installed KaTeX
 * package, fonts included.
 */
import { describe, expect, test } from 'vitest';
import type { ReportedTask } from './report/sections.ts';
import { buildTaskHtmlReport, renderTaskMarkdown, taskHtmlReportFileName } from './task-html-report.ts';

/**
 * The attributes expected on each link, in this order, since the comparison is exact.
 */
const OPENS_APART = 'target="_blank" rel="noreferrer noopener"';

describe('Markdown', () => {
  // The rows cover borders between blocks: a heading with closing marks, a fence closed by a
  // shorter run, a list that changes kind, a divider with too few dashes and a numbered list cut
  // by a blank line.
  test.each([
    ['## Results ##\r\na\nb\n***', '<h2>Results</h2><p>a<br>b</p><hr>'],
    ['````r"x\n<b>\n```\n', '<pre><code class="language-rx">&lt;b&gt;</code></pre>'],
    ['- a\n  * b\n1) c', '<ul><li>a</li><li>b</li></ul><ol><li>c</li></ol>'],
    ['- [x] a', '<ul><li class="task-list-item"><input type="checkbox" disabled checked>a</li></ul>'],
    ['> a\n> > b', '<blockquote><p>a</p><blockquote><p>b</p></blockquote></blockquote>'],
    ['a|b\n--|--', '<p>a|b<br>--|--</p>'],
    ['3. a\n4. b\n\n5. c', '<ol start="3"><li>a</li><li>b</li></ol><ol start="5"><li>c</li></ol>'],
    ['* a\n* 表示差异达 0.05 显著水平', '<ul><li>a</li></ul><p>* 表示差异达 0.05 显著水平</p>'],
  ])('block %j', (markdown, html) => expect(renderTaskMarkdown(markdown)).toBe(html));

  // Each source is one paragraph, so the paragraph tags are added here. Several rows pin down what
  // must stay plain text: ranges such as 0~20 cm, prices with a dollar sign and underscores inside
  // a_b_c.
  test.each([
    ['<script>a</script>', '&lt;script&gt;a&lt;/script&gt;'],
    ['`` $x$ `**a** ``', '<code>$x$ `**a**</code>'],
    [
      '**a `b`** *c* ~~d~~ 中_文_字 a_b_c',
      '<strong>a <code>b</code></strong> <em>c</em> <del>d</del> 中<em>文</em>字 a_b_c',
    ],
    ['P_2O_5 km^-1 H~2~O <SUP>注</sup>', 'P<sub>2</sub>O<sub>5</sub> km<sup>-1</sup> H<sub>2</sub>O <sup>注</sup>'],
    ['0~20 cm 与 20~40 cm', '0~20 cm 与 20~40 cm'],
    ['\\$5 and $10', '\\$5 and $10'],
    ['每袋赚 $2：售价 $10，$2+$3', '每袋赚 $2：售价 $10，$2+$3'],
    ['[`a`](https://x.cn/a_1 "题")', `<a href="https://x.cn/a_1" ${OPENS_APART} title="题"><code>a</code></a>`],
    ['[a](https://x.cn/$b$`"`)', `<a href="https://x.cn/$b$\`&quot;\`" ${OPENS_APART}>a</a>`],
    ['<mailto:a@b.cn>', `<a href="mailto:a@b.cn" ${OPENS_APART}>mailto:a@b.cn</a>`],
    ['[a](javascript:x) ![b](/home/b.png)', 'a <span class="image-reference">图：b</span>'],
    ['`a` \u200c\u200b', '<code>a</code>'],
    ['SOC（0.72**）、TN（0.65**），**r = 0.85***', 'SOC（0.72**）、TN（0.65**），<strong>r = 0.85</strong>*'],
    ['甲<br>乙 0.65\\*、soil\\_ph \\[1\\]', '甲<br>乙 0.65*、soil_ph [1]'],
    ['10^6^ 株，5.8×10^6^，x^2+y^2', '10<sup>6</sup> 株，5.8×10<sup>6</sup>，x<sup>2</sup>+y<sup>2</sup>'],
  ])('inline %j', (markdown, html) => expect(renderTaskMarkdown(markdown)).toBe(`<p>${html}</p>`));

  // KaTeX stores the TeX it was given in an annotation element of its MathML. Matching that shows
  // how a bare SO_4^2- was rewritten without depending on the visual markup.
  test.each([
    ['SO_4^2-', '\\mathrm{SO}_{4}^{2-}'],
    ['Ca^2+', '\\mathrm{Ca}^{2+}'],
    ['\\(a_1\\) ', 'a_1'],
    ['$$\n\\frac{a}{b}', '\\frac{a}{b}'],
    ['即\n\\[ y = a_1 \\]', 'y = a_1'],
  ])('formula %j', (markdown, tex) => expect(renderTaskMarkdown(markdown)).toContain(`x-tex">${tex}</annotation>`));

  test('a table keeps the width of its header', () => {
    // The bar inside the code span does not split, so that row has one cell and its second comes
    // out empty. The last row has three cells and loses the third.
    const html = renderTaskMarkdown('|a|b|\n|:---:|---:|\n|`x|y`|\n|1|2|3|');
    const cells = Array.from(html.matchAll(/text-align:(\w+)">(.*?)<\/t[hd]>/g), ([, side, text]) => `${side} ${text}`);
    expect(cells).toEqual(['center a', 'right b', 'center <code>x|y</code>', 'right ', 'center 1', 'right 2']);
  });

  test('hostile text yields no link, no endless nesting and no long wait', () => {
    expect(renderTaskMarkdown('$\\href{javascript:x}{a}$')).not.toContain('<a ');
    // Of 50,000 marks, 16 open a quote and the others remain text.
    expect(renderTaskMarkdown('>'.repeat(50_000)).match(/<blockquote>/g)).toHaveLength(16);
    // The 7 extra characters are the opening and closing paragraph tags, 3 and 4 long. A pattern
    // that backtracks over a long word would make this case run into the time limit.
    expect(renderTaskMarkdown('a'.repeat(1_000_000))).toHaveLength(1_000_007);
  });
});

describe('report', () => {
  // Goal and plan are left out, and the title is a tag, so escaping is tested along with the empty
  // state.
  const empty: ReportedTask = {
    title: '<script>',
    status: 'idle',
    professionalProfile: '',
    messages: [],
    artifacts: [],
  };

  test('an empty task is one self-contained page', () => {
    // A blank version is trimmed away and replaced by "desktop".
    const html = buildTaskHtmlReport(empty, { appVersion: ' ' });
    for (const text of [
      '<h1>&lt;script&gt;</h1>',
      '通用任务',
      '该任务尚无对话内容。',
      'Quillfen desktop',
      'data:font/woff2',
    ]) {
      expect(html).toContain(text);
    }
    // The title may appear only escaped, each url must hold its data, and sections without content
    // must be absent.
    expect(html).not.toMatch(/<script|url\((?!data:)|目标与计划|artifacts-title|attachments-title/);
  });

  test('files are named without their paths, and an attachment counts once', () => {
    // The name is empty, so the file name has to come from the path. Both messages below use this
    // same array.
    const attachments = [
      { id: '1', name: '', path: 'C:\\private\\土样.csv', kind: 'data' as const, sizeLabel: '2 KB' },
    ];
    const html = buildTaskHtmlReport({
      ...empty,
      plan: { steps: [{ id: '1', title: '取样', status: 'in_progress', updatedAt: '' }], updatedAt: '' },
      messages: [
        { id: '1', role: 'user', content: '', createdAt: '2026-03-01T00:05:00', attachments },
        { id: '2', role: 'assistant', content: '**好**', createdAt: '某天', status: 'failed', attachments },
      ],
      artifacts: [{ id: '1', name: '图', path: '/private/a.svg', type: 'figure', status: 'ready', updatedAt: '' }],
    });
    // The first date has no zone, so it is read and shown in local time, and the expectation holds
    // on a machine in any zone.
    const shown = [
      '2026/03/01 00:05',
      '某天</time><em>失败</em>',
      '（空消息）',
      '●',
      '科研图件 · a.svg',
      '附件</small><strong>1<',
    ];
    for (const text of shown) expect(html).toContain(text);
    // The kind and size appear only on the card, while each message shows just the name, so one
    // match proves that the two records were merged.
    expect(html.match(/数据表 · 2 KB/g)).toHaveLength(1);
    expect(html).not.toContain('private');
  });

  // The full-width colon becomes a plain one before forbidden characters are replaced. A title of
  // only dots and blanks falls back to the default stem, and a long one is cut to 72.
  test.each([
    ['a/b：c?', 'a-b-c'],
    [' . . ', 'Quillfen-任务'],
    ['土'.repeat(100), '土'.repeat(72)],
  ])('file name of %j', (title, stem) => expect(taskHtmlReportFileName(title)).toBe(`${stem}-分享报告.html`));
});

test('a formula between double dollars on one line leaves no dollar behind', () => {
  // Compares with the single-dollar form instead of fixed HTML, so the case does not depend on
  // KaTeX's markup.
  expect(renderTaskMarkdown('产量 $$y=ax$$')).toBe(renderTaskMarkdown('产量 $y=ax$'));
});

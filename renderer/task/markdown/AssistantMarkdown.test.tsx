/*
 * Checks the path of an answer from raw model text to drawn HTML. The first two tables test the
 * text cleaning and the links of inline code as plain functions. The rest renders the component
 * and reads the resulting DOM, with particular care that a text looks the same while it streams
 * and once it is finished. The tests of pace and catching up rerender one mounted component, since
 * its earlier state is what they are about.
 */
import { act, cleanup, fireEvent, render, waitFor } from '@testing-library/react';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { AssistantMarkdown, type AssistantMarkdownProps } from './AssistantMarkdown.tsx';
import { inlineCodeLink } from './inline-code-link.ts';
import { leakedToolMarkupNotice, normalizeAssistantMarkdown } from './normalize-answer.ts';

afterEach(() => {
  cleanup();
  // One test below installs fake timers; if they stayed, the later test that waits in real time
  // would inherit them.
  vi.useRealTimers();
});

const draw = (content: string, props: Partial<AssistantMarkdownProps> = {}) =>
  render(<AssistantMarkdown content={content} {...props} />).container;

describe('cleaning an answer', () => {
  // The expected texts show where cleaning has to stop. A lone --- stays as a rule while other
  // lone marks go. Inside a fence blank lines and a lone dash are kept, and ~~~ does not close a
  // fence opened with backticks. Emphasis that runs over a line end loses its marks on both lines,
  // but stars after a figure or before a note stay. Of points run together, the first remains a
  // list item and the later ones become headings.
  test.each([
    ['host action markup', '好的 <quillfen_actions v="1">…', leakedToolMarkupNotice],
    ['a model’s own tool markup', '<｜｜DSML｜｜tool_calls>', leakedToolMarkupNotice],
    ['reasoning tags', '<thinking>先看</thinking>数据<tool_call id="1">', '先看数据'],
    ['lone marks', '甲\r\n***\n-\n##\n---\n乙\u200B', '甲\n---\n乙'],
    ['blank lines outside a fence', '\n甲\n\n\n\n乙\n```\n\n\n~~~\n-\n```\n\n', '甲\n\n乙\n```\n\n\n~~~\n-\n```'],
    ['emphasis left open', '**结论如下\n产量提高**\n**都在**', '结论如下\n产量提高\n**都在**'],
    ['stars of figures and notes', 'r = 0.85**\n*P < 0.05\n$$\nx^*\n$$', 'r = 0.85**\n*P < 0.05\n$$\nx^*\n$$'],
    ['emphasis around code', '**先运行 `a.R`** 再核对', '**先运行 `a.R`** 再核对'],
    [
      'points run together',
      '- 1. 先测土。 **2. 配方施肥**：按目标产量计算。 3. 跟踪监测',
      '- 1. 先测土。\n\n### 2. 配方施肥\n\n按目标产量计算。\n\n### 3. 跟踪监测',
    ],
  ])('%s', (_name, text, cleaned) => expect(normalizeAssistantMarkdown(text)).toBe(cleaned));
});

// A scheme counts in any case, and a bare DOI or www address gets its prefix. A name with a dot is
// not enough, so file names and soil.ph stay plain code.
test.each([
  ['<HTTPS://example.org/a>', 'HTTPS://example.org/a'],
  ['10.1016/j.still.2020.104', 'https://doi.org/10.1016/j.still.2020.104'],
  ['www.moa.gov.cn/a.pdf', 'https://www.moa.gov.cn/a.pdf'],
  ['report.DOCX', undefined],
  ['soil.ph', undefined],
  ['a b.cn', undefined],
])('inline code %s leads to %s', (code, address) => expect(inlineCodeLink(code)).toBe(address));

describe('drawing', () => {
  test('sets Chinese text, figures and formulas as a report would', () => {
    const page = draw(
      '**注意：**土壤 0~20 cm 与 20~40 cm，$P<0.05$\n\n$$a^2$$\n\n|处理|产量|组|\n|-|-|-|\n|1|9.8|a|\n|2|—|b|',
    );
    // Standard Markdown would not close the emphasis here, because the stars follow punctuation
    // and a letter comes directly after them.
    expect(page.querySelector('strong')?.textContent).toBe('注意：');
    // The two single tildes are ranges and must not pair up as a strikethrough.
    expect(page.querySelector('del')).toBeNull();
    expect([page.querySelectorAll('.katex').length, page.querySelectorAll('.katex-display').length]).toEqual([2, 1]);
    // Only the yield column is set to the right: a dash among its figures does no harm, and the
    // first column stays as it is although it holds only numbers.
    expect([...page.querySelectorAll('th')].map((cell) => cell.style.textAlign)).toEqual(['', 'right', '']);
  });

  test('keeps units and ranges whole in the heading of a table', () => {
    const page = draw(
      '|地块|尿素（公斤/亩）|**Yield (t/ha)**|0–20 cm全氮，均值（三年，折算）|\n|-|-|-|-|\n|东（一/二）|1|2|3|',
    );
    // The list covers the whole table, so it also proves that the longer bracket with a comma in
    // the last heading and the bracket in the body cell are not taken for units.
    expect([...page.querySelectorAll('.unit')].map(({ textContent }) => textContent)).toEqual([
      '（公斤/亩）',
      '(t/ha)',
      '0–20 cm',
    ]);
    // Wrapping the unit must not change the text of the heading.
    expect(page.querySelectorAll('th')[1]?.textContent).toBe('尿素（公斤/亩）');
  });

  test.each([
    ['SOC（0.72**）、TN（0.65**），**r = 0.85***', 'SOC（0.72**）、TN（0.65**），<strong>r = 0.85</strong>*'],
    [
      '**结论 [*x*](#a) 6*7*8 `a*b`**，0.65*',
      '<strong>结论 <a href="#a"><em>x</em></a> 6*7*8 <code>a*b</code></strong>，0.65*',
    ],
    ['* 表示差异达 0.05 显著水平', '* 表示差异达 0.05 显著水平'],
    [
      '见 https://a.cn/x。第二句**粗**话',
      '见 <a href="https://a.cn/x">https://a.cn/x</a>。第二句<strong>粗</strong>话',
    ],
    ['（www.a.cn/b是）', '（<a href="http://www.a.cn/b">www.a.cn/b</a>是）'],
    ['https://a.cn/土壤 \\[1\\]', '<a href="https://a.cn/%E5%9C%9F%E5%A3%A4">https://a.cn/土壤</a> [1]'],
    ['CO<sub>2</sub><BR/><b>x</b><sup>', 'CO<sub>2</sub><br>\n&lt;b&gt;x&lt;/b&gt;&lt;sup&gt;'],
    ['甲  \n乙\\\n丙\n*丁*<br>\n戊', '甲<br>\n乙<br>\n丙<br>\n<em>丁</em><br>\n戊'],
    ['赚 $2：售价 **$10**，进价$5，运费$3。', '赚 $2：售价 <strong>$10</strong>，进价$5，运费$3。'],
    ['![甲](a/b.png) ![](https://a.cn/c.png)', '图：甲 <a href="https://a.cn/c.png">图：c.png</a>'],
  ])('shows %s as it is meant', (text, html) => {
    // Each text is drawn both ways, since the streaming path must give the same paragraph as the
    // finished one. The whole HTML is compared, so unwanted tags fail as surely as missing ones.
    for (const props of [{}, { streaming: true }]) {
      expect(draw(text, props).querySelector('p')?.innerHTML).toBe(html);
    }
  });

  test('draws formulas in brackets, but no bracket within a sentence', () => {
    const text =
      '设 \\(a*b*c\\)。\n\n\\[ E = mc^2 \\]\n\n- 甲\n\n\\[\na\n- b \\\\[2pt]\n\\]\n\n`\\(x\\)` 见 \\[1\\]\n```\n\\[x\\]\n```';
    const page = draw(text);
    // The annotation holds the TeX source of a formula. Three are expected: the brackets in code,
    // in the fence and around the citation number stay text, and the line starting with a dash
    // inside the second block does not become a list.
    expect([...page.querySelectorAll('annotation')].map((tex) => tex.textContent)).toEqual([
      'a*b*c',
      ' E = mc^2',
      'a\n- b \\\\[2pt]',
    ]);
    expect(page.querySelectorAll('.katex-display')).toHaveLength(2);
    expect(page.querySelector('p:last-of-type')?.textContent).toBe('\\(x\\) 见 [1]');
  });

  test('lets neither markup nor script addresses through, and opens only web links', () => {
    const page = draw(
      '<img src=x onerror=alert(1)>\n\n[甲](javascript:alert(1)) [乙](报告.docx) [丙](https://a.cn/) $\\href{javascript:x}{y}$',
    );
    const opened = vi.fn();
    window.addEventListener('quillfen:open-browser', opened);
    expect(page.querySelector('img, [href^="javascript"]')).toBeNull();
    // A click answers false when its default was prevented, so none of the three links navigates
    // by itself. The formula's href adds no fourth link.
    expect([...page.querySelectorAll('a')].map((link) => fireEvent.click(link))).toEqual([false, false, false]);
    // Only the https link raises the event that opens the browser.
    expect(opened.mock.calls.map(([event]) => event.detail)).toEqual([{ url: 'https://a.cn/' }]);
  });

  test('tells formulas from amounts of money', () => {
    // The amounts $5 and $3~$4 stay text although dollar signs follow them. A formula may run over
    // a line end, and a digit directly after $$c$$ does not undo it.
    const page = draw('每袋 $5，$R^2=0.93$，$p<0.05$；运费 $3~$4，$a\n+b$ 与 $$c$$5');
    expect([...page.querySelectorAll('annotation')].map((tex) => tex.textContent)).toEqual([
      'R^2=0.93',
      'p<0.05',
      'a\n+b',
      'c',
    ]);
  });

  test('folds further sources away', () => {
    // Both list styles count towards the 2 in the summary, while the closing rule does not.
    const text = '正文\n\n## 其他检索来源（未引用）\n- 甲\n2) 乙\n\n***';
    expect(draw(text).querySelector('details:not([open]) > summary')?.textContent).toBe(
      '检索来源其他检索来源（未引用）2',
    );
  });

  test('draws a streaming text block by block just as the finished one', () => {
    // The list, the fence and the formula each contain a blank line, so cutting the text at every
    // blank line would break them.
    const text = '# 题\n\n1. 甲\n\n   续\n\n2. 乙\n\n```r\na\n\nb\n```\n\n$$\na\n\n+b\n$$\n\n|a|\n|-|\n|1|\n\n完';
    // Line breaks between tags are removed before comparing, as block-wise drawing may differ in
    // these alone.
    const markup = (streaming: boolean) => draw(text, { streaming }).innerHTML.replaceAll('>\n<', '><');
    expect(markup(true)).toBe(markup(false));
  });

  test('redraws a streaming text at its own pace and a finished one at once', () => {
    // The performance clock is faked together with the timeouts, so both advance by the same 200
    // ms below.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
    const { container, rerender } = render(<AssistantMarkdown content={'甲\n\n乙'} streaming />);
    const firstBlock = container.querySelector('p');
    rerender(<AssistantMarkdown content={'甲\n\n乙丙'} streaming />);
    expect(container.textContent).toBe('甲乙');
    act(() => void vi.advanceTimersByTime(200));
    // The same paragraph node shows that the unchanged first block was kept and not mounted again.
    expect([container.textContent, container.querySelector('p')]).toEqual(['甲乙丙', firstBlock]);
    // Without the streaming flag the new text must appear without any timer advancing.
    rerender(<AssistantMarkdown content={'甲\n\n乙丙丁'} />);
    expect([container.textContent, container.querySelector('p')]).toEqual(['甲乙丙丁', firstBlock]);
  });

  test('catches up block by block with a long text that ends early', async () => {
    const text = ['甲', '乙'.repeat(700), '丙'.repeat(700), '完'].join('\n\n');
    const { container, rerender } = render(<AssistantMarkdown content="甲" streaming />);
    rerender(<AssistantMarkdown content={text} />);
    // Even a finished text is not drawn at once when this much is outstanding; the four paragraphs
    // arrive later, in real time.
    expect(container.textContent).toBe('甲');
    await waitFor(() => expect(container.querySelectorAll('p')).toHaveLength(4), { timeout: 20_000 });
  });

  test('joins a footnote to its definition once the text is finished', () => {
    const text = '容重[^1]\n\n[^1]: 环刀法';
    // The reference and its definition stand in separate blocks, so the link is only required
    // after the finished text is drawn.
    const { container, rerender } = render(<AssistantMarkdown content={text} streaming />);
    rerender(<AssistantMarkdown content={text} />);
    expect(container.querySelector('sup a')?.textContent).toBe('1');
  });
});

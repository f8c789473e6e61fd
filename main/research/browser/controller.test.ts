/*
 * Tests the click policy and the pointer's path as plain functions, then the whole controller in a
 * real browser against local sites. The browser tests share one setup, whose helpers find elements
 * by label and record each published state and each request. Many of them assert on those records,
 * because a refused address or a skipped pointer press can't be told from the page text alone.
 */
import { describe, expect, test } from 'vitest';
import type { ControlledBrowserState } from '../../../contracts/browser.ts';
import { endlessPage, redirectTo, type SiteRoute } from '../../testing/local-sites.ts';
import { pdfOf } from '../../workspace/fixtures/documents.ts';
import { hasBrowser, startTestBrowser } from '../../testing/test-browser.ts';
import { permittedAddress } from './click-policy.ts';
import { ResearchBrowserController } from './controller.ts';
import { pointerPath } from './pointer.ts';
import type { BrowserActionResult } from './records.ts';

const TASK = 'task-1';
const SITE = 'http://portal.example';

/**
 * Starts a controller whose address lookup goes to the local sites. With isShown the page gets a
 * size and is bound as visible before anything opens, which the pointer and typing tests depend
 * on.
 */
async function startController(routes: Record<string, SiteRoute>, { isShown = false } = {}) {
  const { browser, sites } = await startTestBrowser(routes);
  const controller = new ResearchBrowserController(browser, { lookup: sites.lookup });
  const states: ControlledBrowserState[] = [];
  controller.onState = (state) => states.push(state);
  if (isShown) {
    const page = await controller.ensurePage(TASK);
    page.show({ width: 500, height: 400 }, () => undefined);
    controller.bindVisible(TASK, page);
  }
  // Inspects anew on each use, so ids taken from an earlier snapshot go stale. The label must
  // match in full: "查看 3" does not find "查看 30". An unknown label gives "none", an id that no
  // element has.
  const idOf = async (label: string) =>
    (await controller.inspect(TASK)).snapshot.elements.find((element) => element.label === label)?.id ?? 'none';
  return {
    controller,
    sites,
    states,
    open: (path = '/') => controller.open(TASK, SITE + path),
    click: async (label: string) => controller.click(TASK, await idOf(label)),
    type: async (label: string, text: string) => controller.type(TASK, await idOf(label), text),
  };
}

const textOf = ({ snapshot }: BrowserActionResult) => snapshot.text;

// Columns are label, address, expected result and the element's other texts. A string is the
// address that a permitted click returns, empty for a button or script; a pattern is the refusal.
// The long text under "查看" contains "发布" but exceeds 20 characters, so it counts as a card's
// content and not as a caption, whereas the short "立即 支付" does refuse its link.
test.each<[string, string, string | RegExp, string[]?]>([
  ['搜索', '', ''],
  ['查 询', '', ''],
  ['删 除', 'http://a.example/1', /副作用/],
  ['前往', 'http://a.example/1', /副作用/, ['立即 支付']],
  ['查看', '', '', ['土壤酸化研究进展，发布时间：2024 年 5 月，《土壤学报》']],
  ['Read more', '', ''],
  ['下一页', 'javascript:go(2)', ''],
  ['任意标题', 'http://a.example/1', 'http://a.example/1'],
  ['提交', '', /不是可确认/],
  ['Submit review', '', /不是可确认/],
  ['确定', 'javascript:void(0)', /不是可确认/],
  ['下一页', 'javascript:deleteRow(2)', /副作用/],
  ['删除记录', 'http://a.example/1', /副作用/],
  ['详情', 'http://a.example/Pay?id=1', /副作用/],
])('the click policy on %s (%s)', (label, href, expected, texts = []) => {
  const judge = () => permittedAddress({ label, texts, href, disabled: false });
  if (typeof expected === 'string') expect(judge()).toBe(expected);
  else expect(judge).toThrow(expected);
});

// The number of steps grows far more slowly than the distance, and the last step lands exactly on
// the target.
test.each([
  [36, 8],
  [400, 12],
  [1_000, 22],
])('the pointer takes a way of %i pixels in %i steps', (x, steps) => {
  const path = pointerPath({ x: 0, y: 0 }, { x, y: 0 });
  expect([path.length, path.at(-1)]).toEqual([steps, { x, y: 0 }]);
});

describe.skipIf(!hasBrowser)('the controlled browser', { timeout: 90_000 }, () => {
  test('numbers what is visible, hides secrets and notices only a visible check', async () => {
    // More links than a snapshot lists: of 500, only enough are taken to bring the elements to
    // 160.
    const links = Array.from({ length: 500 }, (_, index) => `<a href="/p${index}">条目${index}</a>`).join(' ');
    const { controller, open, states, click, type } = await startController({
      'portal.example/': `<title>门户</title><div class="verify-box" hidden>验证码</div><a href="/x" style="visibility:hidden">隐藏</a>
        <input type="password" name="pass" value="s3cret"><button disabled>删除</button><input type="submit" value="立即支付">
        <a href="http://intranet.example/">内网</a>${links}`,
      'portal.example/check': '<div id="captcha">滑动</div>',
    });
    const { snapshot } = await open();
    expect(snapshot.challenge).toBeUndefined();
    expect(snapshot.elements).toHaveLength(160);
    expect(snapshot.elements[0]).toEqual({
      id: 'r1-1',
      tag: 'input',
      role: 'input',
      label: 'pass',
      inputType: 'password',
      disabled: false,
    });
    // Fifth, behind the password field, the disabled button, the submit button and the intranet
    // link. The link with hidden visibility takes no number.
    expect(snapshot.elements[4]).toMatchObject({ id: 'r1-5', label: '条目0', href: `${SITE}/p0` });
    expect(states.map(({ phase, url }) => [phase, url])).toEqual(
      ['opening', 'reading', 'complete'].map((phase) => [phase, `${SITE}/`]),
    );

    await expect(click('删除')).rejects.toThrow('目标元素当前不可点击。');
    await expect(click('内网')).rejects.toThrow('受控浏览器目标解析到私有或不可用网络地址。');
    // This id was valid in the first snapshot, but the two clicks above have each inspected the
    // page again since.
    await expect(controller.click(TASK, 'r1-5')).rejects.toThrow('目标元素已失效');
    await expect(type('pass', 'x')).rejects.toThrow('拒绝填写密码');
    await expect(type('立即支付', 'x')).rejects.toThrow('目标不是可填写的普通检索输入框');
    // The same kind of check stood hidden on the first page and raised no challenge; here it is
    // visible.
    expect((await open('/check')).detail).toContain('页面要求人工完成安全验证');
    // Bytes 1 to 3 of a PNG file spell its name.
    expect((await controller.capture(TASK)).subarray(1, 4).toString()).toBe('PNG');

    controller.close(TASK);
    await expect(controller.inspect(TASK)).rejects.toThrow('当前任务没有打开的受控浏览器页面。');
  });

  // Runs the same form on a shown and an unshown page: the outcome must be equal, while only the
  // shown one reports pointer presses and typing in stages.
  test.each([true, false])(
    'types without submitting and posts a form into the same page (shown: %s)',
    async (isShown) => {
      const { open, click, type, states, sites } = await startController(
        {
          'portal.example/':
            '<form method="post" action="/find" target="_blank"><input name="q" value="旧词"><button>检索</button></form>',
          'portal.example/find': redirectTo('/results', 303),
          'portal.example/results': '找到 3 条',
        },
        { isShown },
      );
      await open();
      expect((await type('旧词', '土壤有机碳')).detail).toBe('已通过可见鼠标与键盘填写检索/筛选输入框：q；尚未提交。');
      // Cuts the first five characters off the detail and keeps the count. The typed word has five
      // characters, hence "5/5" at the end.
      const progress = states.filter(({ phase }) => phase === 'typing').map(({ detail }) => detail?.slice(5));
      expect(progress).toEqual(isShown ? ['1/5', '3/5', '5/5'] : ['5/5']);
      expect(textOf(await click('检索'))).toBe('找到 3 条');
      // Leaves out the request for the form page itself. The 303 turns the POST into a GET without
      // body or content type, which the two expected rows show.
      const sent = sites.requests.filter(({ url }) => /find|results/.test(url.pathname));
      expect(
        sent.map(({ method, body, headers }) => [method, decodeURIComponent(body), headers['content-type']]),
      ).toEqual([
        ['POST', 'q=土壤有机碳', 'application/x-www-form-urlencoded'],
        ['GET', '', undefined],
      ]);
      expect(states.some(({ phase }) => phase === 'pressing')).toBe(isShown);
    },
  );

  test('presses the right row of a long list, and never what lies on top of its target', async () => {
    // With rows 300 pixels high, number 140 begins about 42,000 pixels down, far outside the
    // 400-pixel view, so it must be scrolled to before the press.
    const rows = Array.from(
      { length: 150 },
      (_, index) =>
        `<button style="display:block;height:300px" onclick="out.textContent += '行${index}'">查看 ${index}</button>`,
    );
    // Covers the whole view once it is unhidden, and leaves "已付款" in the output if a press lands
    // on it.
    const cover = `<button id="cover" hidden style="position:fixed;inset:0;width:100%" onclick="out.textContent += '已付款'">立即支付</button>`;
    const { controller, open, click, states } = await startController(
      { '*': `<p id="out"></p>${cover}${rows.join('')}` },
      { isShown: true },
    );
    await open();
    // The blank after the number shows that exactly one row wrote to the output, since a second
    // would follow without a gap.
    expect(textOf(await click('查看 140'))).toMatch(/^行140 /);
    expect(states.some(({ phase }) => phase === 'pressing')).toBe(true);
    await controller.findPage(TASK)?.run('document.getElementById("cover").hidden = false');
    // Row 3 is reached although the cover lies on top of it, and "已付款" does not appear between the
    // two entries.
    expect(textOf(await click('查看 3'))).toMatch(/^行140行3 /);
  });

  test('lets no redirect, window, frame or script reach a private address', async () => {
    const { controller, open, click, sites } = await startController({
      'portal.example/': `门户 <button onclick="window.open('http://192.168.1.10/admin')">打开</button>
        <a href="/hop" target="_blank">跳转</a><button onclick="location = 'http://intranet.example/'">查看</button>
        <iframe src="http://10.0.0.1/"></iframe><a href="http://other.example/" target="_blank" rel="noopener">原文</a>`,
      'portal.example/hop': redirectTo('http://intranet.example/'),
      'other.example': '别处',
    });
    for (const [address, refusal] of [
      ['file:///etc/passwd', '仅允许 HTTP/HTTPS'],
      ['http://localhost:8080/', '拒绝本机或私有'],
      ['http://[fd12::1]/', '拒绝本机或私有'],
      ['http://[::ffff:7f00:1]/', 'ENOTFOUND'],
      [`${SITE}/hop`, '解析到私有'],
    ] as const) {
      await expect(controller.open(TASK, address)).rejects.toThrow(refusal);
    }
    await open();
    // The script window, the redirecting link and the script navigation all leave the page where
    // it was.
    for (const label of ['打开', '跳转', '查看']) expect((await click(label)).snapshot.url).toBe(`${SITE}/`);
    // A new window to a public site is still allowed, and its address opens in the controlled
    // page.
    expect((await click('原文')).snapshot).toMatchObject({ url: 'http://other.example/', text: '别处' });
    // The page's address alone would not prove it: this shows that no request reached the intranet
    // name or a numeric host, the iframe's included.
    expect(sites.requests.map(({ url }) => url.host).filter((host) => /^(intranet|\d)/.test(host))).toEqual([]);
  });

  test('reads a page whose picture never comes, and leaves an endless one at the stop signal', async () => {
    const { controller, open, sites } = await startController({
      'portal.example/': '正文<img src="/never.png">',
      'portal.example/never.png': () => undefined,
      'portal.example/endless': endlessPage,
      'portal.example/next': '下一页',
    });
    expect(textOf(await open())).toBe('正文');
    const stop = new AbortController();
    const opening = controller.open(TASK, `${SITE}/endless`, stop.signal);
    // Waits until the request has reached the site, so that the stop signal hits a page that is
    // really loading and not one yet to start.
    await expect
      .poll(() => sites.requests.some(({ url }) => url.pathname === '/endless'), { timeout: 20_000 })
      .toBe(true);
    stop.abort();
    await expect(opening).rejects.toMatchObject({ name: 'AbortError' });
    // The controller must remain usable after an aborted opening.
    expect(textOf(await open('/next'))).toBe('下一页');
  });

  // The second button's harmless title becomes its label while its text says "立即 支付" with a
  // no-break space, so the policy has to judge both. The PDF remark is expected on either way in,
  // by click and by direct address.
  test('presses spaced captions by what they say, and tells that a PDF cannot be read', async () => {
    const { open, click } = await startController({
      'portal.example/': `<button onclick="this.after('已查')">查 询</button><button title="查看" onclick="document.body.append('已付')">立即&nbsp;支付</button>
        <a href="/paper.pdf">全文</a>`,
      'portal.example/paper.pdf': {
        headers: { 'content-type': 'application/pdf' },
        body: pdfOf([['Nitrogen balance']]),
      },
    });
    await open();
    expect(textOf(await click('查 询'))).toContain('已查');
    await expect(click('查看')).rejects.toThrow('副作用');
    expect((await click('全文')).detail).toMatch(/；这是 PDF，网页工具读不到正文/);
    expect((await open('/paper.pdf')).detail).toMatch(/；这是 PDF，网页工具读不到正文/);
  });

  // The results appear 2.5 seconds after loading, so a reading taken at once would hold only
  // "加载中".
  test("waits for the results that Wanfang's scripts draw", async () => {
    const { controller } = await startController({
      '*': '<body>加载中<script>setTimeout(() => document.body.append("找到 12 条文献 1.土壤酸化研究 [期刊论文]"), 2500)</script>',
    });
    expect(textOf(await controller.open(TASK, 'https://s.wanfangdata.com.cn/paper?q=x'))).toContain('找到 12 条文献');
  });

  // Closing the task does not destroy a page that is bound as visible, and the next opening reuses
  // the same object. Only after it is unbound does closing destroy it.
  test('keeps a shown page after closing, and goes on in it', async () => {
    const { controller, open } = await startController({ '*': '页面' }, { isShown: true });
    await open();
    const page = controller.findPage(TASK);
    controller.close(TASK);
    expect((await open()).snapshot.text).toBe('页面');
    expect(controller.findPage(TASK)).toBe(page);
    controller.unbindVisible(TASK, page?.id ?? 0);
    controller.close(TASK);
    expect(page?.destroyed).toBe(true);
  });
});

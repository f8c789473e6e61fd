/*
 * Drives the app's browser panel in four end-to-end tests against sites served on this machine.
 * Each test hands a route table to launchWithSites, which starts the sites, points the app at
 * their port and creates a task. Clicks on the page canvas and key presses play the user, while
 * runAgent plays the agent by feeding scripted tool calls to the model. Pages report through their
 * titles what reached them, and the sites' request log shows what was loaded or kept out.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { asRecord, parseJson } from '../contracts/values.ts';
import { endlessPage, redirectTo, type SiteRoute, startLocalSites } from '../main/testing/local-sites.ts';
import type { ModelRequest, Reply } from '../main/testing/model-service.ts';
import { launchApp, type TestApp } from './harness/app.ts';
import {
  addressField,
  colourAt,
  goTo,
  openWorkspaceTab,
  statusRow,
  waitForWebPage,
  webCanvas,
} from './harness/browser-panel.ts';
import { button, conversation, sendPrompt, toast } from './harness/user.ts';

const PORTAL = 'https://library.example.org';
/** Every control is a row of 40 pixels, so the test knows where to click. */
const page = (title: string, rows: string) =>
  `<!doctype html><title>${title}</title><style>body,form{margin:0} input,button,a,p{display:block;box-sizing:border-box;width:240px;height:40px;margin:0}</style>${rows}`;
/**
 * The middle of a row: row(2) gives y = 2 * 40 + 20 = 100, and x = 100 lies within the 240 pixel
 * width.
 */
const row = (index: number) => ({ position: { x: 100, y: index * 40 + 20 } });
const behindLogin =
  (route: (request: { url: URL; body: string }) => string): SiteRoute =>
  (request) =>
    request.headers.cookie?.includes('reader=lin') ? route(request) : redirectTo('/login');

/**
 * Keys are host and path. The login cookie has a Max-Age and so is kept beyond the browser
 * session, which the restart in the first test needs. The next-page link swaps the hits by script
 * without a request, and the hit it brings in has target=_blank, so the agent meets both changed
 * content and a link that asks for a new window.
 */
const PORTAL_ROUTES: Record<string, SiteRoute> = {
  'library.example.org/login': ({ method, body }) =>
    method === 'POST' && decodeURIComponent(body) === 'user=林&pass=Pw-1'
      ? {
          status: 303,
          headers: { location: '/', 'set-cookie': 'reader=lin; Max-Age=86400; HttpOnly; SameSite=Strict' },
        }
      : page(
          '登录',
          '<form method="post"><input name="user"><input name="pass" type="password"><button>登录</button></form>',
        ),
  'library.example.org/': behindLogin(() =>
    page(
      '馆藏首页',
      '<form method="post" action="/find"><input name="q" placeholder="检索词"><button>检索</button></form>',
    ),
  ),
  'library.example.org/find': behindLogin(({ body }) =>
    page(
      '检索结果',
      `<p>${new URLSearchParams(body).get('q')}</p><div id="hits"><a href="/paper?id=1">黑土有机质</a></div>
       <a href="javascript:void(hits.innerHTML = '<a href=/paper?id=2 target=_blank>红壤酸化治理</a>')">下一页</a>`,
    ),
  ),
  'library.example.org/paper': behindLogin(({ url }) =>
    page(
      `文献 ${url.searchParams.get('id')}`,
      '<input placeholder="批注" oninput="document.title = `批注 ${value}`"><p>施用石灰后土壤酸度下降。</p>',
    ),
  ),
  'library.example.org/check': page(
    '安全检查',
    `<button class="captcha" onclick="outerHTML = '<p>馆藏已开放</p>'; document.title = '已通过'">我是真人</button>`,
  ),
};

type Step = (request: ModelRequest) => Reply;
const call =
  (name: string, args = {}): Step =>
  () => ({ toolCalls: [{ name, arguments: args }] });
const onElement =
  (name: string, label: string, more = {}): Step =>
  (request) => {
    // The element list may sit in the result as a JSON string inside JSON, so escaped quotes are
    // restored before matching. Because [^{}]* cannot cross a brace, the id and the label come
    // from the same object. The label goes into the pattern as it is, so it must hold no regular
    // expression characters.
    const found = request.toolResults
      .at(-1)
      ?.replaceAll('\\"', '"')
      .match(new RegExp(`"id":"(r[\\d-]+)"[^{}]*"label":"${label}"`));
    // An unmatched label becomes part of the target id, so the tool call itself shows which
    // element was not found.
    return call(name, { targetId: found?.[1] ?? `no element ${label}`, ...more })(request);
  };

/** Lets the model take these steps and then answer. Gives the results of its calls. */
async function runAgent(app: TestApp, prompt: string, steps: Step[], answer: string): Promise<string[]> {
  const results: string[] = [];
  let taken = 0;
  app.model.answerWith((request) => {
    // A request carries the result of the step before it, so the first has none to record. With
    // six steps, requests two to seven fill results[0] to results[5], and results[i] belongs to
    // steps[i]; later requests add nothing.
    if (taken > 0 && taken <= steps.length) results.push(request.toolResults.at(-1) ?? '');
    return steps[taken++]?.(request) ?? answer;
  });
  await sendPrompt(app.page, prompt);
  // The answer must be new to the conversation, or an earlier one would end the wait too soon.
  await conversation(app.page).getByText(answer).waitFor({ timeout: 90_000 });
  return results;
}

/**
 * The sites start first because the app needs their port in its setup. The task is created by a
 * call to the app, and the reload then brings up the window with that task in place.
 */
async function launchWithSites(routes: Record<string, SiteRoute>) {
  const sites = await startLocalSites(routes);
  const app = await launchApp({
    script: [],
    files: { '田间记录.txt': '返青期追氮' },
    setup: { sitesPort: sites.port },
  });
  await app.call('createTask');
  await app.page.reload();
  return { app, sites };
}

test('the user and the agent work in one page, and the login outlives a restart', { timeout: 240_000 }, async () => {
  const { app, sites } = await launchWithSites(PORTAL_ROUTES);
  const loadsOf = (path: string) => sites.requests.filter(({ url }) => url.pathname === path).length;

  await openWorkspaceTab(app.page, '浏览器');
  await app.page.getByText('浏览与检索').waitFor();
  await goTo(app.page, 'library.example.org');
  await waitForWebPage(app.page, '登录');
  await webCanvas(app.page).click(row(0));
  const inputMethod = await app.page.context().newCDPSession(app.page);
  // An input method first shows the composed letters and then commits the character. The login
  // route accepts only 林, so composed letters left in the field would keep the login page up.
  await inputMethod.send('Input.imeSetComposition', { text: 'lin', selectionStart: 3, selectionEnd: 3 });
  await inputMethod.send('Input.insertText', { text: '林' });
  await app.page.keyboard.press('Tab');
  await app.page.keyboard.type('Pw-1\n');
  await waitForWebPage(app.page, '馆藏首页');

  // The agent's visit brings the browser back, and its pointer shows.
  await app.page.locator('aside.workspace').getByRole('button', { name: '显示/隐藏侧边面板' }).click();
  // The pointer's label changes while the agent works, so an observer collects the texts it sees
  // in a set that stays in the page and is read after the run.
  const pointerLabels = await app.page.evaluateHandle(() => {
    const labels = new Set<unknown>();
    const note = () => labels.add(document.querySelector('.agent-cursor')?.textContent);
    new MutationObserver(note).observe(document.body, { subtree: true, childList: true, characterData: true });
    return labels;
  });
  const results = await runAgent(
    app,
    `用浏览器打开 ${PORTAL}/ ，查酸化，点击第二页的条目，告诉我它说了什么`,
    [
      call('browser_open_page', { url: `${PORTAL}/` }),
      onElement('browser_type', '检索词', { text: '土壤酸化' }),
      onElement('browser_click', '检索'),
      onElement('browser_click', '下一页'),
      onElement('browser_click', '红壤酸化治理'),
      call('browser_close'),
    ],
    '页面写道：施用石灰后土壤酸度下降。',
  );
  expect(results[2]).toContain('土壤酸化 黑土有机质');
  expect(results[4]).toContain('施用石灰后土壤酸度下降。');
  expect(await pointerLabels.evaluate((labels) => [...labels])).toContain('下一页');
  // browser_close leaves the page in the panel, and the _blank link has opened in this same view.
  expect(await addressField(app.page).inputValue()).toBe(`${PORTAL}/paper?id=2`);

  await webCanvas(app.page).click(row(0));
  await app.page.keyboard.insertText('待核');
  await waitForWebPage(app.page, '批注 待核');
  await openWorkspaceTab(app.page, '文件');
  await app.page.locator('aside.workspace').getByText('田间记录.txt').click();
  await app.page.getByText('返青期追氮').waitFor();
  await app.page.getByRole('tab', { name: '批注 待核' }).click();
  // The page must still hold its note, so that one more character gives 待核实. A page loaded anew
  // would have lost the first two.
  await webCanvas(app.page).click(row(0));
  await app.page.keyboard.insertText('实');
  await waitForWebPage(app.page, '批注 待核实');
  // The start page was asked for three times: on the first visit, which led to the login, after
  // the login, and by the agent's open call. Switching tabs added no load.
  expect(['/', '/find', '/paper'].map(loadsOf)).toEqual([3, 1, 1]);

  const [blocked] = await runAgent(
    app,
    `用浏览器打开 ${PORTAL}/check`,
    [call('browser_open_page', { url: `${PORTAL}/check` })],
    '请先在右侧完成验证。',
  );
  expect(blocked).toContain('页面要求人工完成安全验证');
  await webCanvas(app.page).click(row(0));
  await waitForWebPage(app.page, '已通过');
  const [passed] = await runAgent(
    app,
    '好了，继续看浏览器里的页面',
    [call('browser_inspect_page')],
    '页面显示馆藏已开放。',
  );
  expect(passed).toContain('馆藏已开放');
  expect(passed).not.toContain('requiresUserAction');

  await app.restart();
  const address = `${PORTAL}/paper?id=1`;
  // The tool has to use the stored cookie. Without it the portal would redirect to /login, and
  // finalUrl and title would differ.
  const [read] = await runAgent(
    app,
    `读一下 ${address}`,
    [call('read_web_page', { url: address })],
    '该页写道：施用石灰后土壤酸度下降。',
  );
  expect(asRecord(parseJson(read ?? ''))).toMatchObject({ finalUrl: address, title: '文献 1' });
  expect(app.errorLog).toBe('');
});

test('the panel follows its page, offers its menu, and is not harmed by hostile pages', {
  timeout: 240_000,
}, async () => {
  const { app, sites } = await launchWithSites({
    'a.example.org/': page(
      '起点',
      `<a href="/green">绿色页面</a><input oninput="document.title = value"><button onclick="for (;;) alert('再来')">弹窗</button>`,
    ),
    'a.example.org/green': '<title>绿色</title><body style="background: rgb(0, 200, 0)">',
    'a.example.org/trap': page(
      '陷阱',
      '<iframe src="http://192.168.1.1/"></iframe><script>setTimeout(() => location = "http://intranet.example/", 50)</script>',
    ),
    'a.example.org/endless': endlessPage,
  });
  const { page: window } = app;
  await app.call('openResearchPortal', 'https://a.example.org');
  await waitForWebPage(window, '起点');
  await expect(app.call('openResearchPortal', 'file:///etc/passwd')).rejects.toThrow(
    '仅允许打开 HTTP/HTTPS 学术资源。',
  );
  await expect(app.call('bindControlledBrowser', { taskId: 'another', viewId: 1 })).rejects.toThrow(
    '仅允许 Quillfen 主窗口绑定',
  );

  // Clicks land where they are aimed at every zoom.
  await app.call('zoomWindow', 'in');
  // Row 0 is the link and row 1 the field, whose input becomes the title. The title shows the
  // link's address only if both right clicks hit their rows while zoomed.
  await webCanvas(window).click({ ...row(0), button: 'right' });
  await window.getByRole('menuitem', { name: '复制链接' }).click();
  await webCanvas(window).click({ ...row(1), button: 'right' });
  await window.getByRole('menuitem', { name: '粘贴' }).click();
  await waitForWebPage(window, 'https://a.example.org/green');
  await webCanvas(window).click(row(0));
  await expect.poll(() => colourAt(window, 100, 100)).toBe('0,200,0');
  await button(window.locator('.browser-toolbar'), '后退').click();
  await expect.poll(() => colourAt(window, 280, 200)).toBe('260,260,260');

  // The button's loop raises a new alert as soon as one is closed, so its script does not end by
  // itself. The next goTo must still leave the page.
  await webCanvas(window).click(row(2));
  const dialog = window.getByRole('alertdialog', { name: 'a.example.org 显示' });
  await dialog.getByText('再来').waitFor();
  await button(dialog, '确定').click();
  await goTo(window, 'a.example.org/endless');
  await expect.poll(() => sites.requests.some(({ url }) => url.pathname === '/endless')).toBe(true);
  await goTo(window, 'a.example.org/trap');
  await waitForWebPage(window, '陷阱');
  await goTo(window, 'gone.invalid');
  await toast(window, '网页加载失败：').waitFor();
  expect(await addressField(window).inputValue()).toBe('https://gone.invalid/');
  // The trap asks for a private address in a frame and for an intranet host by script. Neither
  // name may turn up in the log.
  expect(sites.requests.filter(({ url }) => /^(intranet|192)/.test(url.hostname))).toEqual([]);

  // A new tab's browser is the user's alone, and comes back with its tab's address.
  await openWorkspaceTab(window);
  await goTo(window, 'a.example.org/green');
  await waitForWebPage(window, '绿色');
  expect(await statusRow(window).innerText()).toContain('原生');
  await window.locator('aside.workspace').getByRole('button', { name: '显示/隐藏侧边面板' }).click();
  await button(window, '打开右侧专业栏').click();
  await window.getByRole('tab', { name: '绿色' }).click();
  await expect.poll(() => colourAt(window, 100, 100)).toBe('0,200,0');
  expect(app.errorLog).toBe('');
});

test("a page's copy button fills the system's clipboard, and the agent presses only what reads", async () => {
  const { app, sites } = await launchWithSites({
    'a.example.org/': page(
      '文献',
      `<input oninput="document.title = value"><button onclick="navigator.clipboard.writeText('10.1000/soil')">复制 DOI</button>
       <button onclick="navigator.clipboard.writeText('智能体'); document.title = '已查询'">查 询</button>
       <button onclick="document.title = '已删除'">删 除</button>`,
    ),
  });
  const { page: window } = app;
  const clipboard = () => window.evaluate(() => navigator.clipboard.readText());
  await app.call('openResearchPortal', 'https://a.example.org');
  await waitForWebPage(window, '文献');
  await webCanvas(window).click(row(1));
  await expect.poll(clipboard).toBe('10.1000/soil');

  // Following the same link again keeps what the user has typed.
  await webCanvas(window).click(row(0));
  await window.keyboard.type('石灰');
  await waitForWebPage(window, '石灰');
  await app.call('openResearchPortal', 'https://a.example.org');

  const results = await runAgent(
    app,
    '在打开的页面上点查询',
    [call('browser_inspect_page'), onElement('browser_click', '查 询'), onElement('browser_click', '删 除')],
    '页面已查询。',
  );
  expect(results[0]).toContain('石灰');
  expect(results[1]).toContain('已查询');
  expect(results[2]).toContain('拒绝可能产生账户');
  // One load in all: neither the repeated link nor the agent's presses loaded the page again.
  expect(sites.requests.filter(({ url }) => url.pathname === '/')).toHaveLength(1);
  // The query button also writes to the clipboard, but under the agent's press the text that the
  // user copied stays.
  expect(await clipboard()).toBe('10.1000/soil');
});

test('a page gets the file that the user picks for it, and none after a cancelled dialog', async () => {
  const { app, sites } = await launchWithSites({
    'a.example.org/': page(
      '投稿',
      '<form method="post" action="/upload" enctype="multipart/form-data"><input type="file" name="paper" onchange="form.submit()"></form>',
    ),
    'a.example.org/upload': page('已收到', ''),
  });
  await app.call('openResearchPortal', 'https://a.example.org');
  await waitForWebPage(app.page, '投稿');
  await webCanvas(app.page).click(row(0));
  await expect.poll(() => app.dialogs).toMatchObject([{ kind: 'file', title: '选择要上传到网页的文件' }]);

  // A press while the cancelled question is still open asks nothing.
  app.answerNextDialog([join(app.workspace, '田间记录.txt')]);
  await expect
    .poll(async () => {
      // Clicks repeat until a second dialog is recorded; the length check keeps a later poll from
      // opening a third.
      if (app.dialogs.length < 2) await webCanvas(app.page).click(row(0));
      return app.dialogs.length;
    })
    .toBeGreaterThan(1);
  await waitForWebPage(app.page, '已收到');
  const uploads = sites.requests.filter(({ url }) => url.pathname === '/upload');
  // The form submits on change, so exactly one upload means that the cancelled dialog sent
  // nothing. [^]* also matches line breaks, which lie between the file name and its content in a
  // multipart body.
  expect(uploads.map(({ body }) => body)).toEqual([expect.stringMatching(/filename="田间记录.txt"[^]*返青期追氮/)]);
});

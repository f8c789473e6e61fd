import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserActionResult, BrowserSnapshot } from './records.ts';
import type { BrowserSession } from './session.ts';

const CHALLENGE = {
  kind: 'captcha',
  requiresUserAction: true,
  message: '页面要求安全验证。请在已打开的受控浏览器中完成验证；Quillfen 将保留当前页面并在验证后继续。',
} as const;

const PDF_REMARK = '；这是 PDF，网页工具读不到正文，可请用户保存到工作区后再读取。';

const SETTLE_START_MS = 80;
const MAX_LOADING_WAIT_MS = 5_000;
const MAX_WATCH_MS = 5_000;
const MAX_SETTLE_MS = 9_900;
const LOADING_POLL_MS = 25;

export async function inspectPage(session: BrowserSession): Promise<BrowserActionResult> {
  const prefix = `r${++session.sequence}-`;
  const { hasChallenge, ...reading } = await session.call<BrowserSnapshot & { hasChallenge: boolean }>(
    'readPage',
    prefix,
  );
  const snapshot: BrowserSnapshot = { ...reading, ...(hasChallenge && { challenge: { ...CHALLENGE } }) };
  if (snapshot.url.startsWith('chrome-error:')) snapshot.url = session.page.url;
  const { url, title, text, elements } = snapshot;
  session.publish('inspect', { url, title, phase: 'reading', detail: `已读取 ${elements.length} 个可交互元素` });
  const detail = hasChallenge
    ? `${CHALLENGE.message} 当前已读取 ${elements.length} 个可交互元素。`
    : `已读取 ${elements.length} 个可交互元素和 ${text.length} 字符可见正文。`;
  return { action: 'inspect', detail, snapshot };
}

/** The end of a result that has led to a page. A PDF reads like an empty one. */
export async function pdfRemark(session: BrowserSession): Promise<string> {
  return (await session.call<boolean>('showsPdf')) ? PDF_REMARK : '';
}

/** Waits until the page has loaded and stopped changing, for ten seconds at most. */
export async function settleAfterInteraction(session: BrowserSession): Promise<void> {
  const { page } = session;
  const deadline = performance.now() + MAX_SETTLE_MS;
  const remainingMs = (maximum: number) => Math.min(maximum, deadline - performance.now());
  for (let isQuiet = false; !isQuiet && performance.now() < deadline; ) {
    await sleep(SETTLE_START_MS);
    const loadingDeadline = performance.now() + remainingMs(MAX_LOADING_WAIT_MS);
    while (page.loading && !page.destroyed && performance.now() < loadingDeadline) await sleep(LOADING_POLL_MS);
    if (page.destroyed || page.dialogs.open) return;
    const wasLoading = page.loading;
    // The watch fails when the page moves on to another document, which has to settle in its turn.
    isQuiet = await session.call('waitUntilQuiet', remainingMs(MAX_WATCH_MS)).then(
      () => wasLoading || !page.loading,
      () => false,
    );
  }
}

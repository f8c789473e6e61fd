/*
 * Takes a URL through loading, settling and reading, and returns the snapshot with a closing
 * remark. The session's guard may refuse a redirect during the load, which then fails with that
 * refusal. Wanfang result pages are read again until their list appears or the readings run out;
 * other pages are read once.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { errorMessage } from '../../../contracts/errors.ts';
import { isWithinDomain } from '../web/addresses.ts';
import { inspectPage, pdfRemark, settleAfterInteraction } from './reading.ts';
import type { BrowserActionResult, BrowserSnapshot } from './records.ts';
import type { BrowserSession } from './session.ts';

const WANFANG_DOMAIN = 'wanfangdata.com.cn';
const WANFANG_RESULT_COUNT = /找到\s*\d+\s*条文献|期刊论文\s*\(\d+\)/;
const WANFANG_ENTRY = /(?:^|\s)\d{1,2}\..{2,500}?\[(?:期刊论文|学位论文|会议论文|专利)\]/s;
const MAX_FURTHER_READINGS = 10;
const READING_PAUSE_MS = 500;

/** Wanfang's scripts draw the results some time after the page has loaded. */
function awaitsResults({ hostname, pathname }: URL, { challenge, text }: BrowserSnapshot): boolean {
  if (challenge || !isWithinDomain(hostname, WANFANG_DOMAIN) || !pathname.includes('/paper')) return false;
  // A count alone isn't enough: "找到 25 条文献" keeps the wait going until an entry such as "1. Title
  // [期刊论文]" is there too.
  return !(WANFANG_RESULT_COUNT.test(text) && WANFANG_ENTRY.test(text));
}

async function load(session: BrowserSession, url: URL, signal: AbortSignal): Promise<void> {
  // Cleared first, so that an earlier load's refusal can't be thrown for this one.
  session.refusal = undefined;
  try {
    await session.page.load(url.href, signal);
  } catch (error) {
    // A refused redirect only aborts the load; the guard's own words say more.
    throw (errorMessage(error).includes('ERR_ABORTED') && session.refusal) || error;
  }
}

export async function openPage(session: BrowserSession, url: URL, signal: AbortSignal): Promise<BrowserActionResult> {
  session.publish('open', { url: url.href, phase: 'opening', detail: `正在打开 ${url.hostname}` });
  await load(session, url, signal);
  await settleAfterInteraction(session);
  signal.throwIfAborted();
  let { snapshot } = await inspectPage(session);
  // Ten further readings pause for five seconds in total, after which the page is returned as it
  // stands.
  for (let readings = 0; readings < MAX_FURTHER_READINGS && awaitsResults(url, snapshot); readings++) {
    await sleep(READING_PAUSE_MS, undefined, { signal });
    ({ snapshot } = await inspectPage(session));
  }
  const { title, challenge } = snapshot;
  // Follows the last inspectPage, whose "reading" phase would otherwise remain the latest state.
  session.publish('open', { url: snapshot.url, title, phase: 'complete', detail: `已打开 ${title || url.hostname}` });
  const remark = challenge
    ? '；页面要求人工完成安全验证，请在 Quillfen 内嵌浏览器完成后继续读取。'
    : await pdfRemark(session);
  return { action: 'open', detail: `已打开 ${snapshot.url}${remark}`, snapshot };
}

/*
 * Carries out one click for the agent: it describes the element, lets the policy judge it, checks
 * the address of a link, presses, waits for the page to settle and reads it again. The checks must
 * stay ahead of the pointer, since a refusal is thrown and leaves the page untouched.
 */
import { type ClickTarget, permittedAddress } from './click-policy.ts';
import { movePointer, type PointerTarget, pressPointer } from './pointer.ts';
import { inspectPage, pdfRemark, settleAfterInteraction } from './reading.ts';
import type { BrowserActionResult } from './records.ts';
import { type BrowserSession, publicUrl } from './session.ts';

/** A whole card can be one link. The policy reads all of its label; the user is shown this much. */
const MAX_SHOWN_LABEL_CHARS = 240;

export async function clickElement(session: BrowserSession, id: string): Promise<BrowserActionResult> {
  const element = await session.call<ClickTarget | null>('describeClickTarget', id);
  if (!element) throw new Error('目标元素已失效，请重新调用 browser_inspect_page 获取当前元素 ID。');
  const address = permittedAddress(element);
  if (address) await publicUrl(address, session.options);

  const label = element.label.slice(0, MAX_SHOWN_LABEL_CHARS);
  const target: PointerTarget = { id, action: 'click', label: label || address || '网页控件' };
  const point = await movePointer(session, target);
  // When the pointer press reports that it did not happen, the element is clicked by script
  // through its id instead.
  if (!(await pressPointer(session, target, point))) await session.call('clickElement', id);
  await settleAfterInteraction(session);

  // Read only after settling, so the result and the published state show the page the click led
  // to.
  const { snapshot } = await inspectPage(session);
  const { url, title } = snapshot;
  const name = label || address || id;
  session.publish('click', {
    url,
    title,
    phase: 'complete',
    cursor: session.cursor,
    targetLabel: label,
    detail: `已点击：${name}`,
  });
  return { action: 'click', detail: `已点击只读研究控件：${name}${await pdfRemark(session)}`, snapshot };
}

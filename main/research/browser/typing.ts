/*
 * Fills one field of the page and returns a fresh reading, without submitting anything. The
 * pointer moves to the field first; real keystrokes follow only if the field takes keys, the press
 * lands on it and it keeps the focus. Whenever one of these fails, a script sets the whole value
 * instead.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { movePointer, type PointerTarget, pressPointer, TARGET_GONE } from './pointer.ts';
import { inspectPage } from './reading.ts';
import type { BrowserActionResult } from './records.ts';
import type { BrowserSession } from './session.ts';

interface Field {
  label: string;
  isSensitive: boolean;
  /** False for a date, a slider or a read-only field, which keys can't fill. */
  takesKeys: boolean;
}

const MAX_TEXT_CHARS = 500;
const AFTER_CLEARING_MS = 80;
const KEYSTROKE_MS = 28;
const BACKSPACE = { key: 'Backspace', code: 'Backspace', keyCode: 8 };

function publishProgress(session: BrowserSession, { label }: PointerTarget, typed: number, total: number): void {
  session.publish('type', {
    phase: 'typing',
    cursor: session.cursor,
    targetLabel: label,
    detail: `正在输入 ${typed}/${total}`,
  });
}

/** Stops as soon as the keys would go elsewhere, and says whether the whole text was typed. */
async function typeByKeys(session: BrowserSession, target: PointerTarget, text: string): Promise<boolean> {
  const { page } = session;
  const hasFocus = () => session.call<boolean>('hasFocus', target.id);
  if (!(await hasFocus())) return false;
  // Selecting everything and pressing Backspace removes the old value, so the text replaces it
  // instead of being added to it.
  await page.input({ kind: 'edit', command: 'selectAll' });
  await page.input({ kind: 'key-down', ...BACKSPACE });
  await page.input({ kind: 'key-up', ...BACKSPACE });
  await sleep(AFTER_CLEARING_MS);
  // Splits by code point, so a surrogate pair is sent whole: "a😀" gives two entries although its
  // length is 3.
  const characters = Array.from(text);
  for (const [index, character] of characters.entries()) {
    // Asked again before each character, because the page's own scripts may move the focus in the
    // middle of the text.
    if (!(await hasFocus())) return false;
    await page.input({ kind: 'text', text: character });
    // Reports every second character and the last: four characters give 1/4, 3/4 and 4/4.
    if (index % 2 === 0 || index === characters.length - 1)
      publishProgress(session, target, index + 1, characters.length);
    await sleep(KEYSTROKE_MS);
  }
  return true;
}

/**
 * Replaces the field's whole value, so text left by interrupted typing isn't doubled.
 */
async function fillAtOnce(session: BrowserSession, target: PointerTarget, text: string): Promise<void> {
  if (!(await session.call<boolean>('fillField', target.id, text))) throw new Error(TARGET_GONE);
  const { length } = Array.from(text);
  publishProgress(session, target, length, length);
}

export async function typeIntoField(session: BrowserSession, id: string, text: string): Promise<BrowserActionResult> {
  // Blank text is refused, but the limit counts surrounding spaces too, and the text is entered
  // untrimmed.
  if (!text.trim() || text.length > MAX_TEXT_CHARS) throw new Error('浏览器输入应为 1–500 个字符的检索词或筛选值。');
  const field = await session.call<Field | null>('describeField', id);
  if (!field) throw new Error('目标不是可填写的普通检索输入框，请重新检查页面。');
  if (field.isSensitive) throw new Error('受控研究浏览器拒绝填写密码、文件、邮箱或电话字段。');

  const target: PointerTarget = { id, action: 'type', label: field.label || '检索输入框' };
  const point = await movePointer(session, target);
  // A typed line break would submit the form.
  const canType = field.takesKeys && !/[\r\n]/.test(text);
  // The order matters: the press gives the field the focus that typeByKeys checks before it clears
  // anything.
  const isTyped = canType && (await pressPointer(session, target, point)) && (await typeByKeys(session, target, text));
  if (!isTyped) await fillAtOnce(session, target, text);

  // This reading marks the elements with new ids, so the next action has to take its id from this
  // snapshot.
  const { snapshot } = await inspectPage(session);
  const { url, title } = snapshot;
  session.publish('type', {
    url,
    title,
    phase: 'complete',
    cursor: session.cursor,
    targetLabel: target.label,
    detail: `已输入：${target.label}`,
  });
  const detail = `已通过可见鼠标与键盘填写检索/筛选输入框${field.label && `：${field.label}`}；尚未提交。`;
  return { action: 'type', detail, snapshot };
}

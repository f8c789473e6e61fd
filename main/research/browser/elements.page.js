// Runs inside the controlled page, in a world of its own that the page's scripts can't reach.

/** @typedef {HTMLElement & Partial<Pick<HTMLInputElement, 'value' | 'type' | 'placeholder' | 'name' | 'disabled'>> & { href?: unknown }} Control */

const MARK = 'data-quillfen-browser-id';
const OPERABLE = 'a[href], button, input, select, textarea, [role="button"], [role="link"]';
const CHALLENGE_ELEMENTS =
  'iframe[src*="captcha" i], [class*="captcha" i], [id*="captcha" i], [class*="verify" i], [id*="verify" i]';
const CHALLENGE_WORDS =
  /验证码|安全验证|请完成.{0,12}验证|拖动.{0,12}滑块|点击.{0,12}验证|captcha|verify you are human|are you (a )?human|not a robot/i;
const SENSITIVE_TYPES = ['password', 'file', 'email', 'tel', 'hidden'];
/** Inputs that are buttons: pressing one to type into it would operate it. */
const BUTTON_TYPES = ['button', 'submit', 'reset', 'image', 'checkbox', 'radio'];
const KEYBOARD_TYPES = ['text', 'search', 'url', 'number', 'textarea'];

const MAX_ELEMENTS = 160;
const MAX_LABEL_CHARS = 240;
const MAX_FIELD_LABEL_CHARS = 200;
const MAX_TEXT_CHARS = 30_000;
const CHALLENGE_REACH_CHARS = 8_000;
const MIN_SCROLL_MS = 260;
const MAX_SCROLL_MS = 4_000;
const SCROLL_REST_MS = 100;
const MIN_WATCH_MS = 1_200;
const QUIET_MS = 280;
const WATCH_TICK_MS = 100;

/** @param {number} ms */
const pause = (ms) => new Promise((resume) => setTimeout(resume, ms));
/** @param {unknown} text */
const collapsed = (text) => (typeof text === 'string' ? text.replace(/\s+/g, ' ').trim() : '');
/** @param {unknown[]} texts */
const firstText = (texts) => texts.map(collapsed).find(Boolean) ?? '';
/** @param {string} id @returns {Control | null} */
const marked = (id) => document.querySelector(`[${MARK}="${CSS.escape(id)}"]`);
/** @param {Control} element */
const isSensitive = (element) => element.localName === 'input' && SENSITIVE_TYPES.includes(element.type ?? '');
/** @param {Control} element */
const isDisabled = (element) => element.matches(':disabled, [aria-disabled="true"]');

/** @param {Control} element */
function linkOf(element) {
  if (typeof element.href === 'string') return element.href;
  // A link inside a drawing.
  return (element.matches('a[href]') && URL.parse(element.getAttribute('href') ?? '', document.baseURI)?.href) || '';
}

/** What the user has typed into a sensitive field is no such text. @param {Control} element */
function textsOf(element) {
  const value = isSensitive(element) ? '' : element.value;
  const texts = [element.getAttribute('aria-label'), element.getAttribute('title'), element.innerText, value];
  return texts.map(collapsed).filter(Boolean);
}

/** @param {Control} element */
const labelOf = (element) => textsOf(element)[0] ?? '';

/** @param {Element} element */
function isVisible(element) {
  const { width, height } = element.getBoundingClientRect();
  return width > 0 && height > 0 && getComputedStyle(element).visibility !== 'hidden';
}

/** Login boxes also wait transparent, or beyond the page's edge. @param {Element} element */
function meetsTheEye(element) {
  if (!isVisible(element) || !element.checkVisibility({ opacityProperty: true })) return false;
  const { right, bottom } = element.getBoundingClientRect();
  return right + scrollX > 0 && bottom + scrollY > 0;
}

/** @param {Control} element @param {string} id */
function describe(element, id) {
  element.setAttribute(MARK, id);
  return {
    id,
    tag: element.localName,
    role: collapsed(element.getAttribute('role')) || element.localName,
    label: firstText([labelOf(element), element.placeholder, element.name]).slice(0, MAX_LABEL_CHARS),
    href: linkOf(element) || undefined,
    inputType: collapsed(element.type) || undefined,
    disabled: isDisabled(element),
  };
}

/** @param {string} idPrefix */
export function readPage(idPrefix) {
  const visible = [];
  for (const element of /** @type {NodeListOf<Control>} */ (document.querySelectorAll(OPERABLE))) {
    if (isVisible(element) && visible.push(element) === MAX_ELEMENTS) break;
  }
  const text = collapsed(document.body?.innerText);
  const hasChallenge =
    CHALLENGE_WORDS.test(text.slice(0, CHALLENGE_REACH_CHARS)) ||
    [...document.querySelectorAll(CHALLENGE_ELEMENTS)].some(meetsTheEye);
  return {
    url: location.href,
    title: document.title.slice(0, MAX_TEXT_CHARS),
    text: text.slice(0, MAX_TEXT_CHARS),
    truncated: text.length > MAX_TEXT_CHARS,
    // Marked only after all are measured: each mark could make the page lay itself out again.
    elements: visible.map((element, index) => describe(element, idPrefix + (index + 1))),
    hasChallenge,
  };
}

export function showsPdf() {
  return document.contentType === 'application/pdf';
}

/** @param {string} id */
export function describeClickTarget(id) {
  const element = marked(id);
  if (!element) return null;
  return {
    label: labelOf(element),
    texts: textsOf(element),
    href: linkOf(element),
    disabled: isDisabled(element),
  };
}

/** @param {string} id */
export function describeField(id) {
  const field = marked(id);
  if (!field?.matches('input, textarea') || BUTTON_TYPES.includes(field.type ?? '')) return null;
  return {
    label: firstText([field.getAttribute('aria-label'), field.placeholder, field.name]).slice(0, MAX_FIELD_LABEL_CHARS),
    isSensitive: isSensitive(field),
    takesKeys: KEYBOARD_TYPES.includes(field.type ?? '') && field.matches(':read-write'),
  };
}

/** Scrolls the element into the middle, and gives its centre once it has come to rest. @param {string} id */
export async function scrollToTarget(id) {
  const element = marked(id);
  if (!element) return null;
  const centre = () => {
    // The box around a link that runs over two lines has its centre beside the link.
    const box = element.getClientRects()[0] ?? element.getBoundingClientRect();
    return { x: Math.round(box.left + box.width / 2), y: Math.round(box.top + box.height / 2) };
  };
  const deadline = performance.now() + MAX_SCROLL_MS;
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'smooth' });
  await pause(MIN_SCROLL_MS - SCROLL_REST_MS);
  for (let isMoving = true; isMoving && performance.now() < deadline; ) {
    const before = centre();
    await pause(SCROLL_REST_MS);
    isMoving = centre().x !== before.x || centre().y !== before.y;
  }
  return element.isConnected ? { ...centre(), width: innerWidth, height: innerHeight } : null;
}

/** Whether a press at the point would reach this element, and no other control. @param {string} id @param {{ x: number, y: number }} point */
export function liesAt(id, { x, y }) {
  const element = marked(id);
  return element !== null && document.elementFromPoint(x, y)?.closest(OPERABLE) === element;
}

/** @param {string} id */
export function hasFocus(id) {
  return document.activeElement === marked(id);
}

/** @param {string} id */
export function clickElement(id) {
  // Once this script has answered: the click may open a dialog or leave the document.
  const element = marked(id);
  setTimeout(() =>
    element?.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, composed: true })),
  );
}

/** @param {string} id @param {string} text */
export function fillField(id, text) {
  const field = marked(id);
  if (!field) return false;
  field.focus();
  // The native setter: a framework that watches the field's own would take the event for no change.
  Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')?.set?.call(field, text);
  field.dispatchEvent(new InputEvent('input', { bubbles: true, data: text, inputType: 'insertText' }));
  field.dispatchEvent(new Event('change', { bubbles: true }));
  return true;
}

/** @param {number} maximumMs */
export async function waitUntilQuiet(maximumMs) {
  const start = performance.now();
  let changedAt = start;
  const observer = new MutationObserver(() => (changedAt = performance.now()));
  observer.observe(document, { subtree: true, childList: true, attributes: true, characterData: true });
  for (let now = start; now - start < maximumMs; now = performance.now()) {
    if (now - start >= MIN_WATCH_MS && now - changedAt >= QUIET_MS) break;
    await pause(WATCH_TICK_MS);
  }
  observer.disconnect();
}

// Runs inside web pages, in a world of its own that their scripts can't reach.

export function prepareDocument() {
  // A native list opens outside the page and would be in no frame of the screencast.
  const sheet = new CSSStyleSheet();
  sheet.replaceSync('select:not([multiple], [size]), ::picker(select) { appearance: base-select !important }');
  document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet];
  // The browser would hand other schemes to programs of the desktop.
  navigation.addEventListener('navigate', (event) => {
    if (event.cancelable && !/^(https?|blob|about|data):/.test(event.destination.url)) event.preventDefault();
  });
}

/** @param {string | null} known */
export async function nextTitle(known) {
  while (document.title === known) await new Promise((resume) => setTimeout(resume, 250));
  return document.title;
}

export function errorCodeShown() {
  return document.querySelector('.error-code')?.textContent ?? '';
}

/** @param {string} url */
export function goTo(url) {
  location.assign(url);
}

/**
 * Looks into frames of the same origin.
 * @param {Document | ShadowRoot} root
 * @param {number} x
 * @param {number} y
 * @returns {Element | null}
 */
function elementAt(root, x, y) {
  const element = root.elementFromPoint(x, y);
  const inner = element?.shadowRoot?.elementFromPoint(x, y);
  if (element?.shadowRoot && inner !== element) return elementAt(element.shadowRoot, x, y);
  const frame = /** @type {HTMLIFrameElement | null} */ (element);
  if (!frame?.contentDocument) return element;
  const { left, top } = frame.getBoundingClientRect();
  return elementAt(frame.contentDocument, x - left, y - top);
}

/**
 * @param {Document} page
 * @returns {Document}
 */
function focusedDocument(page) {
  const inner = /** @type {HTMLIFrameElement | null} */ (page.activeElement)?.contentDocument;
  return inner ? focusedDocument(inner) : page;
}

/**
 * @param {import('../../../contracts/browser.ts').PagePoint} point
 * @param {boolean} focusesField A right click puts the caret into the field that it hits.
 * @returns {import('../../../contracts/browser.ts').PageProbe}
 */
export function probe({ x, y }, focusesField) {
  const element = /** @type {HTMLElement | null} */ (elementAt(document, x, y));
  const href = /** @type {HTMLAnchorElement | null | undefined} */ (element?.closest('a[href], area[href]'))?.href;
  const link = typeof href === 'string' ? href : '';
  const isEditable = element?.matches(':read-write') ?? false;
  if (isEditable && focusesField) element?.focus({ preventScroll: true });
  const cursor = element ? getComputedStyle(element).cursor.split(', ').at(-1) : undefined;
  const page = focusedDocument(document);
  const isSecret = page.activeElement?.matches('input[type="password" i]');
  return {
    cursor: cursor && cursor !== 'auto' ? cursor : link ? 'pointer' : isEditable ? 'text' : 'default',
    link,
    isEditable,
    selection: isSecret ? '' : (page.getSelection()?.toString() ?? ''),
    canUndo: page.queryCommandEnabled('undo'),
    canRedo: page.queryCommandEnabled('redo'),
  };
}

// How a page's copies become known. `reportCopies` runs in the page's own world, before its scripts, because only there do
// they show; `nextCopy` listens in the world that the page can't reach.

const COPIED = 'quillfen-copied';

export function reportCopies() {
  const { setTimeout, String, CustomEvent } = globalThis;
  const report = (/** @type {string} */ text) => {
    let page = document;
    try {
      page = top?.document ?? document;
    } catch {
      // A frame of another site keeps its copies to itself.
    }
    page.dispatchEvent(new CustomEvent(COPIED, { detail: text }));
  };

  /** @param {'write' | 'writeText'} method @param {(argument: any) => string | Promise<string>} textOf */
  const follow = (method, textOf) => {
    const prototype = /** @type {Record<string, any>} */ (/** @type {unknown} */ (Clipboard.prototype));
    prototype[method] = new Proxy(prototype[method], {
      apply(write, clipboard, args) {
        const written = Reflect.apply(write, clipboard, args);
        written.then(async () => report(await textOf(args[0]))).catch(() => undefined);
        return written;
      },
    });
  };
  // A page without encryption has only the older way.
  if (isSecureContext) {
    follow('writeText', String);
    follow('write', async ([item]) => (await item.getType('text/plain')).text());
  }

  /** @param {ClipboardEvent} event */
  const followCopy = ({ clipboardData, isTrusted }) => {
    if (!isTrusted || !clipboardData) return;
    let text = getSelection()?.toString() ?? '';
    const setData = clipboardData.setData.bind(clipboardData);
    clipboardData.setData = (format, data) => {
      if (/^text(\/plain)?$/i.test(format)) text = String(data);
      setData(format, data);
    };
    setTimeout(() => report(text));
  };
  for (const kind of /** @type {const} */ (['copy', 'cut'])) addEventListener(kind, followCopy, true);
}

/** @returns {Promise<unknown>} */
export function nextCopy() {
  return new Promise((resume) => {
    const note = (/** @type {Event} */ event) => resume(/** @type {CustomEvent} */ (event).detail);
    document.addEventListener(COPIED, note, { once: true });
  });
}

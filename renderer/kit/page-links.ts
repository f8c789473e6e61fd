export const BROWSER_OPEN_URL_KEY = 'quillfen.browser.open-url';
export const OPEN_BROWSER_EVENT = 'quillfen:open-browser';

export function taskPageUrl(taskId: string): string {
  const url = new URL(window.location.href);
  url.searchParams.set('task', taskId);
  return url.href;
}

export function openTaskInNewWindow(taskId: string): void {
  window.open(taskPageUrl(taskId), '_blank', 'noopener,noreferrer');
}

/** The address waits in the page's storage, so that it reaches a browser panel which does not exist yet. */
export function announceBrowserAddress<Detail extends { url: string }>(detail: Detail): void {
  localStorage.setItem(BROWSER_OPEN_URL_KEY, detail.url);
  window.dispatchEvent(new CustomEvent(OPEN_BROWSER_EVENT, { detail }));
}

export function openInAppBrowser(url: string): void {
  announceBrowserAddress({ url });
}

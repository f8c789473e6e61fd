// The only room that knows that the window is an installed browser.

export { AppBrowser, type AppBrowserOptions, type WindowSize } from './app-browser.ts';
export type { AppWindow } from './app-window.ts';
export type { Revision } from './event-series.ts';
export { findBrowser } from './find-browser.mjs';
export { openSecretStore } from './keyring.ts';
export type { BrowserOptions } from './launch-browser.ts';
export { hasDisplay, showNativeError } from './native-dialogs.ts';
export { singleInstance } from './single-instance.ts';
export { type SystemServices, systemServices } from './system-services.ts';
export { findUserFolders, type UserFolders } from './user-folders.ts';
export { pageScripts } from './web/page-scripting.ts';
export { WebBrowser } from './web/web-browser.ts';
export type { WebPage } from './web/web-page.ts';

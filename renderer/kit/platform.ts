/*
 * Settles the platform once, at import, from the browser's user agent, and derives from it the
 * names, key labels and shell texts that the interface shows.
 */
import { platformWords } from '../../contracts/platform.ts';

export const isMacPlatform = /Macintosh|Mac OS X/i.test(navigator.userAgent);

/**
 * An agent that names neither Mac nor Linux counts as Windows.
 */
const platform = isMacPlatform ? 'darwin' : /Linux|X11/i.test(navigator.userAgent) ? 'linux' : 'win32';
const words = platformWords(platform);

export const platformName = words.name;
export const modifierKeyLabel = isMacPlatform ? '⌘' : 'Ctrl';
export const shellLabel = { darwin: 'zsh', linux: 'bash', win32: 'Windows PowerShell' }[platform];
export const shellPrompt = { darwin: '%', linux: '$', win32: 'PS›' }[platform];
export const secureStorageLabel = words.secureStorage;
export const fileManagerLabel = words.fileManager;
export const installerEditionLabel = isMacPlatform ? 'Mac 安装版' : 'Windows 安装版';

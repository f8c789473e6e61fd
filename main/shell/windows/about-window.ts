/*
 * Builds the about window's page as a single HTML string that needs no other file. The icon is
 * read first and turned into a data URL, which then goes into the page together with the version,
 * both escaped. The page's content policy allows only data: images and inline styles and scripts,
 * so whatever is added has to be inline too.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { appFolder } from '../../base/app-folder.ts';

export const ABOUT_WINDOW_SIZE = { width: 380, height: 390 };

const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };
/**
 * One pass over the text, so the & of an inserted entity isn't escaped again: "a<b&c" becomes
 * "a&lt;b&amp;c". The pattern and the table must list the same characters, as one missing from the
 * table would be deleted.
 */
const escapeHtml = (text: string) => text.replaceAll(/[&<>"']/g, (character) => ESCAPES[character] ?? '');

/** Empty when the icon can't be read. */
export function loadIconDataUrl(): Promise<string> {
  // The second handler turns a failed read into a normal result, so a missing icon doesn't keep
  // the window from opening.
  return readFile(join(appFolder, 'assets', 'quillfen-icon.png'), 'base64').then(
    (icon) => `data:image/png;base64,${icon}`,
    () => '',
  );
}

/**
 * The version lands in text and the icon URL in quoted attributes, and the escaping covers both
 * places. The button and the Escape key close the window from within the page, without a message
 * to the main process.
 */
export function aboutWindowHtml({ version, iconDataUrl }: { version: string; iconDataUrl: string }): string {
  return `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="google" content="notranslate">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'; script-src 'unsafe-inline'">
<title>关于 Quillfen</title>
<link rel="icon" href="${escapeHtml(iconDataUrl)}">
<style>
  html, body, main { height: 100%; margin: 0; }
  body { background: #fbfbf8; color: #1f2421; font: 13px/1.6 system-ui, sans-serif; user-select: none; }
  main { display: flex; flex-direction: column; align-items: center; justify-content: center; gap: 8px; text-align: center; }
  img { width: 66px; height: 66px; border-radius: 16px; }
  h1, p, dl, dd { margin: 0; }
  h1 { font-size: 24px; font-weight: 600; line-height: 1.3; }
  small, dt { color: #5d6660; font-size: inherit; }
  dl { display: grid; grid-template-columns: auto auto; gap: 0 16px; margin: 8px 0; text-align: left; }
  button { height: 32px; padding: 0 24px; border: 1px solid #c9cec9; border-radius: 6px; background: #fff; font: inherit; }
</style>
<main role="dialog" aria-labelledby="name">
  <img src="${escapeHtml(iconDataUrl)}" alt="">
  <h1 id="name">Quillfen</h1>
  <p>农业、土壤与地理空间智能体<br><small>An agent for agronomy, soils and GIS</small></p>
  <dl><dt>版本</dt><dd>${escapeHtml(version)}</dd><dt>运行框架</dt><dd>Chromium · Local-first</dd></dl>
  <footer><button autofocus onclick="window.close()">确定</button></footer>
</main>
<script>addEventListener('keydown', (event) => event.key === 'Escape' && window.close());</script>
</html>`;
}

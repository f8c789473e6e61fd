/*
 * Renders TeX to HTML with KaTeX and supplies the stylesheet that this HTML needs. Both functions
 * find the installed package through the same require. The stylesheet is built once and then kept
 * for later reports.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import type Katex from 'katex';
import { escapeTaskHtml } from './escape.ts';

// Required on first use: reports are built synchronously, and start-up should not pay for them.
const requireInstalled = createRequire(import.meta.url);

/**
 * KaTeX shows a parse error in its own output because throwOnError is off. The catch covers what
 * it still throws and shows the escaped source instead.
 */
export function renderMath(source: string, displayMode: boolean): string {
  const katex: typeof Katex = requireInstalled('katex');
  const tex = source.trim();
  try {
    return katex.renderToString(tex, {
      displayMode,
      throwOnError: false,
      strict: 'ignore',
      trust: false,
      output: 'htmlAndMathml',
    });
  } catch {
    return `<code class="math-fallback">${escapeTaskHtml(tex)}</code>`;
  }
}

let mathCss: string | undefined;

/** The math stylesheet with its WOFF2 fonts inside it. */
export function embeddedMathCss(): string {
  if (mathCss) return mathCss;
  const stylesheet = requireInstalled.resolve('katex/dist/katex.min.css');
  const fontData = (path: string) => readFileSync(join(dirname(stylesheet), path), 'base64');
  // The WOFF and TTF alternatives go first, so that each font keeps only its WOFF2 source, which
  // then becomes a data URL. A relative URL left here would point outside the report.
  mathCss = readFileSync(stylesheet, 'utf8')
    .replace(/,url\(fonts\/[^)]+\.(?:woff|ttf)\) format\([^)]+\)/g, '')
    .replace(/url\((fonts\/[^)]+\.woff2)\)/g, (_, path: string) => `url(data:font/woff2;base64,${fontData(path)})`);
  return mathCss;
}

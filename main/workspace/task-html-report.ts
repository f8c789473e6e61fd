// A task as one HTML file that holds no script, loads nothing and prints well.

import { escapeTaskHtml } from './report/escape.ts';
import { embeddedMathCss } from './report/math.ts';
import * as sections from './report/sections.ts';
import { REPORT_CSS } from './report/styles.ts';

export { renderTaskMarkdown } from './report/markdown.ts';
export { escapeTaskHtml };

/**
 * Everything is blocked first, then three kinds are let in: images as data, inline styles for the
 * style element and the aligned table cells, and fonts as data for the embedded WOFF2. A new kind
 * of resource needs its own entry here.
 */
const CONTENT_SECURITY_POLICY = "default-src 'none'; img-src data:; style-src 'unsafe-inline'; font-src data:";
/**
 * Counts UTF-16 units of the title part alone; the suffix and extension come on top.
 */
const MAX_FILE_TITLE_CHARS = 72;

export function buildTaskHtmlReport(
  task: sections.ReportedTask,
  { appVersion, exportedAt = new Date().toISOString() }: { appVersion?: string; exportedAt?: string } = {},
): string {
  // An absent or blank version becomes "desktop", both in the generator tag and in the footer.
  const version = appVersion?.trim() || 'desktop';
  return `<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width,initial-scale=1">
<meta http-equiv="Content-Security-Policy" content="${CONTENT_SECURITY_POLICY}">
<meta name="generator" content="Quillfen ${escapeTaskHtml(version)}">
<title>${escapeTaskHtml(task.title)} · Quillfen 分享报告</title>
<style>${embeddedMathCss()}${REPORT_CSS}</style>
</head>
<body>
<main class="report">
${sections.cover(task, exportedAt)}
<div class="report-body">
${sections.summary(task)}
${sections.goalAndPlan(task)}
${sections.conversation(task)}
${sections.deliverables(task)}
${sections.attachments(task)}
${sections.footer(version)}
</div>
</main>
</body>
</html>
`;
}

export function taskHtmlReportFileName(title: string): string {
  // Normalizing comes first because it turns full-width marks into the ASCII ones that the next
  // step replaces: "a/b：c?" becomes "a-b-c-", and trimming the end leaves "a-b-c".
  const stem = title
    .normalize('NFKC')
    .replace(/[<>:"/\\|?*\u0000-\u001f]+/g, '-')
    .replace(/[.\s-]+$/, '')
    .replace(/^[\s-]+/, '')
    .slice(0, MAX_FILE_TITLE_CHARS);
  return `${stem || 'Quillfen-任务'}-分享报告.html`;
}

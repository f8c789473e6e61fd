/**
 * Holds the look of the whole report as one string that buildTaskHtmlReport puts into the page
 * after the math stylesheet. Its class names are a contract with the HTML from the section and
 * Markdown renderers: a class renamed on one side loses its style. Colours come from the variables
 * on the root element. The narrow-screen and print rules stand last because they override earlier
 * rules of equal specificity. In print, the cover asks for exact colours, since its white text
 * needs the dark background, and code wraps because paper cannot scroll.
 */
export const REPORT_CSS = `
:root {
  color-scheme: light;
  --desk: #f4f1e9; --paper: #fdfcf8; --well: #f6f4ed; --hairline: #e4e0d4;
  --ink: #23221d; --ink-soft: #635f54; --accent: #2b5a42; --accent-tint: #e6f1e6; --caution: #8a5a0b;
}
* { box-sizing: border-box; }
body {
  margin: 0; padding: 32px 16px; background: var(--desk); color: var(--ink);
  font: 15px/1.75 "Segoe UI Variable Text", "Segoe UI", "Microsoft YaHei UI", system-ui, sans-serif;
}
.report {
  max-width: 960px; margin: 0 auto; overflow: hidden; background: var(--paper);
  border: 1px solid var(--hairline); border-radius: 14px; box-shadow: 0 8px 32px rgb(60 52 30 / 0.08);
}

.cover { padding: 40px 48px; background: var(--accent); color: #fff; }
.cover p { margin: 0; }
.cover .brand { font-size: 18px; font-weight: 600; }
.cover .eyebrow { font-size: 12px; letter-spacing: 0.08em; opacity: 0.8; }
.cover h1 { margin: 20px 0 16px; font-size: 30px; font-weight: 600; line-height: 1.35; overflow-wrap: anywhere; }
.tags { display: flex; flex-wrap: wrap; gap: 8px; }
.tag { padding: 2px 10px; border-radius: 999px; background: var(--accent-tint); color: var(--accent); font-size: 12px; }
.cover .tag { background: rgb(255 255 255 / 0.16); color: inherit; }

.report-body { padding: 32px 48px; }
.report-body > section + section { margin-top: 36px; }
.section-heading { display: flex; align-items: baseline; gap: 10px; margin: 0 0 16px; font-size: 18px; font-weight: 600; }
.section-heading small { font-weight: 400; }
small, time, .note, .number, footer { color: var(--ink-soft); font-size: 13px; }
.summary { display: grid; grid-template-columns: repeat(4, 1fr); gap: 12px; }
.summary div { padding: 12px 16px; border-radius: 10px; background: var(--well); }
.summary strong { display: block; font-size: 24px; font-weight: 600; line-height: 1.3; }
.cards { display: grid; grid-template-columns: repeat(2, minmax(0, 1fr)); gap: 12px; }
.card, .message-card { padding: 14px 18px; border: 1px solid var(--hairline); border-radius: 10px; overflow-wrap: anywhere; }
.card strong { display: block; margin-top: 4px; font-weight: 600; }

.plan { margin: 8px 0 0; padding: 0; list-style: none; }
.plan li { display: flex; align-items: baseline; gap: 10px; padding: 8px 18px; border-bottom: 1px solid var(--hairline); }
.plan .step-title { flex: 1; overflow-wrap: anywhere; }
.plan .mark { width: 1em; color: var(--ink-soft); }
.plan .completed .mark, .plan .in_progress .mark { color: var(--accent); }
.plan .in_progress .step-title { font-weight: 600; }

.message { display: grid; grid-template-columns: 36px minmax(0, 1fr); gap: 12px; margin-top: 16px; }
.avatar {
  display: grid; place-items: center; align-self: start; aspect-ratio: 1; border-radius: 8px;
  background: var(--accent-tint); color: var(--accent); font-weight: 600; line-height: 1;
}
.user .avatar { background: var(--ink); color: var(--paper); }
.user .message-card { background: var(--well); }
.message-card > header { display: flex; flex-wrap: wrap; align-items: baseline; gap: 0 10px; margin-bottom: 6px; }
.message-card > header em { color: var(--caution); font-size: 13px; font-style: normal; font-weight: 600; }
.message-card .number { margin-left: auto; }
.message-card .tags { margin-top: 10px; }

.markdown-body > :first-child { margin-top: 0; }
.markdown-body > :last-child { margin-bottom: 0; }
.markdown-body :is(p, ul, ol, blockquote, pre, .table-scroll, .math-block) { margin-block: 10px; }
.markdown-body :is(h1, h2, h3, h4, h5, h6) { margin: 20px 0 8px; font-size: 15px; font-weight: 600; line-height: 1.4; }
.markdown-body h1 { font-size: 21px; }
.markdown-body h2 { font-size: 18px; }
.markdown-body h3 { font-size: 16px; }
.markdown-body :is(ul, ol) { padding-left: 24px; }
.markdown-body a { color: var(--accent); }
.markdown-body hr { margin: 18px 0; border: 0; border-top: 1px solid var(--hairline); }
.markdown-body blockquote { margin-inline: 0; padding-left: 14px; border-left: 3px solid var(--hairline); color: var(--ink-soft); }
.markdown-body code { padding: 1px 5px; border-radius: 4px; background: var(--desk); font: 0.9em Consolas, "Cascadia Code", monospace; }
.markdown-body pre { padding: 12px 14px; overflow-x: auto; border-radius: 8px; background: var(--desk); line-height: 1.5; }
.markdown-body pre code { padding: 0; }
.markdown-body :is(sup, sub) { font-size: 0.75em; line-height: 0; }
.markdown-body table { min-width: 100%; border-collapse: collapse; font-size: 14px; overflow-wrap: normal; }
.markdown-body :is(th, td) { padding: 6px 12px; border-bottom: 1px solid var(--hairline); }
.markdown-body th { border-bottom-color: var(--ink-soft); font-weight: 600; }
.table-scroll, .math-block { overflow: auto hidden; }
.task-list-item { list-style: none; }
.task-list-item input { margin: 0 8px 0 -20px; }
.image-reference { color: var(--ink-soft); }
.markdown-body .math-fallback { color: var(--caution); }

footer { display: flex; justify-content: space-between; gap: 8px 32px; margin-top: 40px; padding-top: 20px; border-top: 1px solid var(--hairline); }
footer p { margin: 0; }
footer p + p { flex: none; text-align: right; }

@media (max-width: 720px) {
  body { padding: 8px; }
  .cover, .report-body { padding: 24px 18px; }
  .cover h1 { font-size: 22px; }
  .summary { grid-template-columns: repeat(2, 1fr); }
  .cards { grid-template-columns: minmax(0, 1fr); }
  .message { grid-template-columns: 28px minmax(0, 1fr); gap: 8px; }
  footer { flex-direction: column; }
  footer p + p { text-align: left; }
}

@page { size: A4; margin: 12mm; }
@media print {
  body { padding: 0; background: #fff; }
  .report { max-width: none; background: #fff; border: 0; border-radius: 0; box-shadow: none; }
  .cover, .avatar { -webkit-print-color-adjust: exact; print-color-adjust: exact; }
  .message, .card { break-inside: avoid; }
  .section-heading { break-after: avoid; }
  .markdown-body pre { white-space: pre-wrap; }
}
`;

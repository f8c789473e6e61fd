// The executed script as a document to go on working in: a Jupyter notebook for Python, R Markdown for R.

import type { FinishedRun } from './records.ts';

const SUMMARY = '本运行包保存了已执行脚本、输入哈希、环境快照和声明产物。统计结论必须以产物核验为依据。';
const DATA = '输入文件及 SHA-256 见 `manifest.json`，运行时通过 `INPUT_DIR` 读取。';
/**
 * Stays true only while the code cell takes executedScript unaltered and the streams come from the
 * same run.
 */
const RESULTS = '以下单元格与本次实际执行的 `analysis.py` 完全一致；保存的流输出来自该次执行。';
const NOTEBOOK_TAKEAWAYS =
  '请在复核 `outputs/`、`stdout.txt`、`stderr.txt` 与验证状态后填写结论，不在运行包中自动臆测。';
const R_TAKEAWAYS = '请在复核 `outputs/`、`stdout.txt`、`stderr.txt` 与验证状态后填写结论，不自动臆测。';
const FENCE = '```';

export const jsonText = (value: object) => `${JSON.stringify(value, null, 2)}\n`;

const paragraphs = (...texts: string[]) => `${texts.join('\n\n')}\n`;
/**
 * A notebook stores text as a list of lines that keep their line breaks: "a\nb" becomes "a\n" and
 * "b", and joining them restores the text exactly. An empty text matches nothing and gives an
 * empty list.
 */
const linesWithEnds = (text: string) => text.match(/[^\n]*\n|[^\n]+/g) ?? [];

function markdownCell(...texts: string[]) {
  return { cell_type: 'markdown', metadata: {}, source: linesWithEnds(paragraphs(...texts)) };
}

export function notebookDocument({ analysisName, purpose, seed, executedScript, captured }: FinishedRun): string {
  // A stream that printed nothing gets no entry. The two were captured apart, so stdout stands
  // before stderr however their lines alternated in the run.
  const outputs = (['stdout', 'stderr'] as const)
    .filter((name) => captured[name])
    .map((name) => ({ output_type: 'stream', name, text: linesWithEnds(captured[name]) }));
  return jsonText({
    nbformat: 4,
    // From 4.5 on every cell needs an id.
    nbformat_minor: 4,
    metadata: {
      kernelspec: { display_name: 'Python 3', language: 'python', name: 'python3' },
      language_info: { name: 'python' },
      quillfen: { executedScript: 'analysis.py', exitCode: captured.code, seed, generatedAt: new Date().toISOString() },
    },
    cells: [
      markdownCell(`# ${analysisName}`, '## tl;dr', SUMMARY),
      markdownCell('## Context & Methods', purpose, `随机种子：${seed}。`),
      markdownCell('## Data', DATA),
      markdownCell('## Results', RESULTS),
      { cell_type: 'code', execution_count: 1, metadata: {}, outputs, source: linesWithEnds(executedScript) },
      markdownCell('## Takeaways', NOTEBOOK_TAKEAWAYS),
    ],
  });
}

/** Knitting runs whatever stands in backticks, also in the title; only the script was approved as code. */
export function rMarkdownDocument({ analysisName, purpose, seed, executedScript }: FinishedRun): string {
  return paragraphs(
    `---\ntitle: ${JSON.stringify(analysisName).replaceAll('`', '\\u0060')}\noutput: html_document\n---`,
    '# tl;dr',
    SUMMARY,
    '# Context & Methods',
    purpose.replaceAll('`', '&#96;'),
    `随机种子：${seed}。`,
    '# Data',
    DATA,
    '# Results',
    `${FENCE}{r}\n${executedScript.trim()}\n${FENCE}`,
    '# Takeaways',
    R_TAKEAWAYS,
  );
}

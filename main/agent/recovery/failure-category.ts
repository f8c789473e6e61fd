/*
 * Sorts the text of a tool failure into a category by looking for telltale words, and separately
 * guesses from a run's prompt and settings which categories it may meet. Both give the same
 * category names, so remedies and stored lessons can be looked up by either.
 */
import { REFUSAL_MARKS } from '../../../contracts/refusals.ts';
import type { AutonomyMode, ToolFailureCategory } from '../../../contracts/task.ts';

type Sign = (message: string) => boolean;

/**
 * The alternatives are joined as pattern source without escaping, so they may contain groups such
 * as `(?:输入)?`, and a special character in them has its regex meaning.
 */
function words(...alternatives: string[]): Sign {
  const pattern = new RegExp(alternatives.join('|'), 'i');
  return (message) => pattern.test(message);
}

/** Two searches instead of one pattern with a gap, which would take quadratic time on a long output. */
function onOneLine(first: RegExp, later: RegExp): Sign {
  return (message) =>
    message.split(/[\r\n]/).some((line) => {
      // The later word must follow the first on the same line: 'approval has expired' matches,
      // 'expired before approval' does not. The first hit is enough, as the rest of the line after
      // it includes what follows any further hit.
      const found = first.exec(line);
      return found !== null && later.test(line.slice(found.index + found[0].length));
    });
}

/** The first category with a matching sign wins. */
const SIGNS: [ToolFailureCategory, ...Sign[]][] = [
  ['execution-plan', words(REFUSAL_MARKS.executionPlanMissing, '工具未通过执行计划门禁', 'plan_execution')],
  [
    'retrieval-plan',
    words(REFUSAL_MARKS.retrievalPlanMissing, REFUSAL_MARKS.queryNotPlanned),
    words('高风险或系统检索必须包含', 'challenge 查询', 'plan_retrieval'),
  ],
  [
    'missing-path',
    words(
      'ENOENT',
      'no such file or directory',
      '找不到(?:输入)?文件',
      '找不到指定的文件',
      '路径不存在',
      '文件“[^”]*”不存在',
    ),
  ],
  ['attachment-authorization', words('授权附件', '不在当前任务已授权'), onOneLine(/attachment/i, /authoriz/i)],
  ['timeout', onOneLine(/超过\s*\d+(\.\d+)?\s*秒/, /中断|停止/), words('timed?\\s*out', '执行超时')],
  [
    'approval',
    words('用户未批准', '用户未授权', REFUSAL_MARKS.userRejected, '审批超时', '审批过期', '审批不可用', '批准通道'),
    onOneLine(/approval/i, /denied|expired|unavailable/i),
  ],
];

/**
 * Order decides when several signs match: 'ENOENT: call plan_execution' is an execution-plan
 * failure, because that row stands above missing-path. Undefined means that no row matched.
 */
export function deterministicToolFailureCategory(message: string): ToolFailureCategory | undefined {
  return SIGNS.find(([, ...signs]) => signs.some((isShownBy) => isShownBy(message)))?.[0];
}

const ABOUT_FILES = /附件|文件|文档|表格|数据集|图片|PDF|DOCX|XLSX|PPTX|路径|目录/i;
const ABOUT_APPROVAL = /审批|批准|授权|确认后执行|确认后写入|permission|approval/i;
const ABOUT_LONG_WORK = /超时|长时间|大文件|批量|timeout|long[- ]running/i;

export interface RunOutlook {
  prompt: string;
  researchRequired: boolean;
  executionPlanRequired: boolean;
  attachmentCount: number;
  autonomyMode: AutonomyMode;
}

/** The failures that a run is likely to meet. */
export function anticipatedPlaybookCategories(run: RunOutlook): ToolFailureCategory[] {
  const hasAttachments = run.attachmentCount > 0;
  // The result keeps this order. A prompt '读这份 pdf' under confirm-writes gives missing-path, then
  // approval.
  const expectations: [ToolFailureCategory, boolean][] = [
    ['retrieval-plan', run.researchRequired],
    ['execution-plan', run.executionPlanRequired],
    ['missing-path', hasAttachments || ABOUT_FILES.test(run.prompt)],
    ['attachment-authorization', hasAttachments],
    ['approval', run.autonomyMode === 'confirm-writes' || ABOUT_APPROVAL.test(run.prompt)],
    ['timeout', ABOUT_LONG_WORK.test(run.prompt)],
  ];
  return expectations.filter(([, isExpected]) => isExpected).map(([category]) => category);
}

// Turns the rows that a run records into the short work process that the user reads.

import { REFUSAL_MARKS } from '../../../contracts/refusals.ts';
import type { TaskActivity } from '../../../contracts/task.ts';
import { humanizeActivityDetail } from './activity-wording.ts';

/**
 * Matched against the whole recorded label, so an engine label and its reworded form each need an
 * entry, as with '完成专业研究答复' and '理解任务与研究边界'.
 */
const hiddenActivityLabels = new Set([
  '分析任务并准备第一步',
  '整理现有证据并决定下一步',
  '确定下一步执行动作',
  '完成专业研究答复',
  '完成文本降级答复',
  '理解任务与研究边界',
  '理解任务与边界（文本模式）',
  '登记附件并理解任务',
  '重新执行任务',
  '调整检索与验证策略',
  '调整下一步执行方式',
  '整理执行步骤',
  '完成本轮分析并开始整理答复',
  '独立核验高风险科学声明',
  '确定检索与核验方式',
  '审计证据与完成度',
]);

interface MergeGroup {
  holds(row: TaskActivity): boolean;
  label: string;
  runningLabel?: string;
  detail(tally: { rows: number; hasCompleted: boolean; isRunning: boolean; failedReads: number }): string | undefined;
}

const retrievalPlan: MergeGroup = {
  holds: (row) => row.label === '完成证据检索计划',
  label: '确定检索范围',
  detail: () => '已确定检索目标和核对顺序。',
};

const webSearch: MergeGroup = {
  holds: (row) => row.research?.mode === 'web' && row.kind === 'search',
  label: '检索网页',
  runningLabel: '正在检索网页',
  detail: ({ rows, hasCompleted }) => {
    if (!hasCompleted) return '网页检索暂未取得结果。';
    return rows > 1 ? `已完成 ${rows} 轮网页检索；实际引用的来源见回答。` : '检索结果已合并；实际引用的来源见回答。';
  },
};

const pageRead: MergeGroup = {
  holds: (row) => isPageRead(row) && row.kind === 'read',
  label: '读取来源原页',
  runningLabel: '正在读取原页',
  // `rows` leaves out failed reads once a page has been read, as they were dropped before merging.
  // Two completed reads and one failed give `rows` 2 and `failedReads` 1.
  detail: ({ rows, hasCompleted, isRunning, failedReads }) => {
    if (!hasCompleted) return isRunning ? undefined : '来源页面暂未能打开，回答将标明未核验内容。';
    const read = rows > 1 ? `已读取 ${rows} 个来源原页` : '已读取来源原页';
    const failed = failedReads > 0 ? `；另有 ${failedReads} 次读取失败，未作为已核实来源` : '';
    return `${read}${failed}。实际引用的来源见回答。`;
  },
};

/**
 * The order matters: it is also the order in which a planned search is shown.
 */
const mergeGroups = [retrievalPlan, webSearch, pageRead];

export function isPageRead(row: TaskActivity): boolean {
  return row.research?.mode === 'page';
}

export function collapseActivities(activities: readonly TaskActivity[]): TaskActivity[] {
  const rows = rowsOfLatestRun(activities);
  const hasReadPage = rows.some((row) => isPageRead(row) && row.status === 'completed');
  // Counted before the loop below drops these rows, because the merged entry still reports their
  // number.
  const failedReads = rows.filter((row) => isPageRead(row) && row.status === 'failed').length;

  // A group stands at the place of its first row; any other row is a key of its own.
  const places = new Map<MergeGroup | TaskActivity, [TaskActivity, ...TaskActivity[]]>();
  for (const row of rows) {
    // Failed reads go only if some page was read. When none was, they stay, so that the entry can
    // say that no page opened.
    if (isInternal(row) || (hasReadPage && isPageRead(row) && row.status === 'failed')) continue;
    const key = mergeGroups.find((group) => group.holds(row)) ?? row;
    const members = places.get(key);
    if (members) members.push(row);
    else places.set(key, [row]);
  }

  const entries = [...places];
  // `'holds' in key` tells a group from a plain row. Groups are put in their fixed order only if
  // nothing else is left: search then plan becomes plan then search, but with any ordinary row
  // present the recorded order stands.
  const isPlannedSearch =
    places.has(retrievalPlan) && places.has(webSearch) && entries.every(([key]) => 'holds' in key);
  if (isPlannedSearch) {
    const rank = (key: MergeGroup | TaskActivity) => mergeGroups.findIndex((group) => group === key);
    entries.sort(([left], [right]) => rank(left) - rank(right));
  }
  return entries.map(([key, members]) =>
    'holds' in key ? mergeRows(key, members, failedReads) : { ...key, detail: humanizeActivityDetail(key.detail) },
  );
}

function rowsOfLatestRun(activities: readonly TaskActivity[]): TaskActivity[] {
  // Rows without a `runId` are always kept. If no row has one, `latestRunId` is undefined and the
  // whole list passes.
  const latestRunId = activities.findLast((row) => row.runId)?.runId;
  return activities.filter((row) => !row.runId || row.runId === latestRunId);
}

function isInternal({ label, status, detail }: TaskActivity): boolean {
  if (hiddenActivityLabels.has(label)) return true;
  if (status !== 'failed') return false;
  return (
    label === '准备检索计划' ||
    (label === '检索并核验实时信息' && Boolean(detail?.includes(REFUSAL_MARKS.queryNotPlanned)))
  );
}

/**
 * The last row supplies the fields, except that `createdAt` stays that of the first. A completed
 * entry isn't undone by a failed row right after it, but a running row does take over: completed,
 * failed gives completed; completed, running gives running. `reduce` has no initial value and
 * would throw on an empty list, which the tuple type rules out.
 */
function mergeRows(group: MergeGroup, members: [TaskActivity, ...TaskActivity[]], failedReads: number): TaskActivity {
  const merged = members.reduce((entry, later) => ({
    ...later,
    createdAt: entry.createdAt,
    status: later.status !== 'running' && entry.status === 'completed' ? 'completed' : later.status,
  }));
  const hasCompleted = members.some((row) => row.status === 'completed');
  const isRunning = merged.status === 'running';
  return {
    ...merged,
    label: (isRunning && group.runningLabel) || group.label,
    detail: group.detail({ rows: members.length, hasCompleted, isRunning, failedReads }),
  };
}

// What runs have done that ended without an answer: stopped, failed or crashed. Nothing in the conversation tells of it,
// so the next run would do it again.

import type { FileChange, Task, TaskActivity } from '../../../contracts/task.ts';
import { auditUntrustedContent } from '../../guards/untrusted-content-boundary.ts';

const MAX_STEPS = 20;
const MAX_QUOTED_CHARS = 300;
const DIFF_HEADER_ROWS = 2;

const OPERATIONS: Record<FileChange['operation'], string> = { added: '新建', modified: '修改', deleted: '删除' };

type Work = Pick<Task, 'messages' | 'changes' | 'activities' | 'approvals' | 'activeRunId'>;

export async function unansweredWorkContext(task: Work): Promise<string> {
  const runIds = unansweredRuns(task);
  const changes = task.changes.filter((change) => runIds.has(change.runId) && isToldHere(change));
  const commands = task.activities.filter(
    (activity) => runIds.has(activity.runId) && (hasRunCommand(activity) || wasCutOffInCommand(task, activity)),
  );
  const steps = [...changes, ...commands]
    .sort((a, b) => a.createdAt.localeCompare(b.createdAt))
    .slice(-MAX_STEPS)
    .map(async (step) => ('operation' in step ? changeLine(step) : commandLine(step)));
  if (steps.length === 0) return '';
  return [
    '\n\n<unanswered-work>',
    '此前的运行中断了，没有答复用户，但下列步骤已经做过，结果已写入。当前请求包含其中的步骤时，不要再做一遍：只做剩下的，并在答复中说明它们已完成。文件以当前内容为准；只为查看内容的命令可以再运行。',
    ...(await Promise.all(steps)),
    '</unanswered-work>',
  ].join('\n');
}

function unansweredRuns({ messages }: Work): Set<string | undefined> {
  const answers = messages.filter(({ role }) => role === 'assistant');
  const lastAnswer = answers.findLastIndex(({ status }) => status === 'completed');
  return new Set(answers.slice(lastAnswer + 1).map(({ runId }) => runId));
}

/** The files that an analysis or another tool has produced carry no diff: they are listed as the task's deliverables. */
function isToldHere({ operation, diff, reviewStatus }: FileChange): boolean {
  return reviewStatus !== 'reverted' && (operation !== 'added' || diff !== undefined);
}

function hasRunCommand({ command, status }: TaskActivity): boolean {
  return Boolean(command) && status === 'completed';
}

/** Only for a run that goes on by itself after a crash: whoever starts it again has been asked to look first. */
function wasCutOffInCommand({ approvals, activeRunId }: Work, activity: TaskActivity): boolean {
  const { command, status, runId, createdAt } = activity;
  if (!command || status !== 'waiting' || runId !== activeRunId) return false;
  const approval = approvals.find((asked) => asked.runId === runId && asked.createdAt >= createdAt);
  return approval?.status !== 'expired';
}

function commandLine({ command = '', status }: TaskActivity): string {
  const doubt = status === 'completed' ? '' : '（程序在它运行时关闭，不确定是否做完：先核对，核对不出来就问用户）';
  return `- 运行命令 ${quoted(command)}${doubt}`;
}

async function changeLine({ operation, path, diff }: FileChange): Promise<string> {
  const line = `- ${OPERATIONS[operation]} ${JSON.stringify(path)}`;
  if (operation !== 'modified' || !diff) return line;
  const rows = diff.split('\n').slice(DIFF_HEADER_ROWS);
  return line + (await markedLines(rows, '-', '删去')) + (await markedLines(rows, '+', '加入'));
}

async function markedLines(rows: string[], mark: string, verb: string): Promise<string> {
  const lines = rows.filter((row) => row.startsWith(mark)).map((row) => row.slice(mark.length));
  if (lines.length === 0) return '';
  const { sanitized } = await auditUntrustedContent(lines.join('\n'), 'git-diff');
  return `，${verb} ${quoted(sanitized)}`;
}

function quoted(text: string): string {
  return JSON.stringify(text.length > MAX_QUOTED_CHARS ? `${text.slice(0, MAX_QUOTED_CHARS)}…` : text);
}

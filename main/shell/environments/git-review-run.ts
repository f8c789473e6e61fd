// A run in which the agent reviews one scope of the repository, with tools that can only read.

import { GIT_SCOPE_LABELS, type GitSelection } from '../../../contracts/git.ts';
import type { StartedRun } from '../../../contracts/run.ts';
import { trimmedText } from '../../../contracts/values.ts';
import { gitReviewReadOnlyTools } from '../../agent/agent.ts';
import { demand } from '../demand.ts';
import { launchAgentRun } from '../run-host/run-launch.ts';
import type { Shell } from '../shell.ts';
import { requireTask, taskWorkspace } from '../task-lookup.ts';

/**
 * Limits only the user's own extra wording; the fixed text built by reviewInstructions doesn't
 * count towards it.
 */
const MAX_INSTRUCTION_CHARS = 4_000;

/**
 * The selection is written into the text as JSON so that the agent can pass it to
 * inspect_git_changes unchanged. The text only asks for restraint; the limit on tools is the
 * allowedToolNames list that startGitReview hands over.
 */
function reviewInstructions(selection: GitSelection): string {
  return [
    `这是严格只读的 Git 代码审查。先调用 inspect_git_changes，参数必须使用：${JSON.stringify(selection)}。随后对清单中的相关文件逐一调用 read_git_diff，并在需要时使用只读工作区工具理解上下文。`,
    '优先发现会造成错误、数据损坏、安全问题、不可复现结果、错误科研结论或明显回归的具体缺陷。每条发现给出严重级别、仓库相对路径、差异中的具体位置、可复现原因和最小修正建议；不要为了凑数提出格式偏好。若没有可操作缺陷，明确写“未发现需要阻止合并的问题”，并简述仍未覆盖的测试或风险。',
    '整个运行不得修改文件、暂存区、提交、分支或远程仓库，不得运行会改变状态的命令，也不得请求用户批准写操作。工具权限已经在运行时限制为只读。',
  ].join('\n\n');
}

export async function startGitReview(
  shell: Shell,
  taskId: string,
  request: GitSelection & { instructions?: string },
): Promise<StartedRun> {
  const { store, gitReview } = shell;
  const task = requireTask(store, taskId);
  demand(!task.collaboration, '请从主任务发起 Git 审查。');
  demand(!task.archivedAt, '任务已归档，请先恢复后再审查。');

  // Inspecting before launching turns away an unusable selection without starting a run.
  const snapshot = await gitReview.inspect(taskWorkspace(store, taskId), request);
  const { scope, baseRef, commit, error } = snapshot;
  // A failed inspection is reported as a value, not thrown. It's checked first so that its own
  // message wins over the two general ones below.
  if (error) throw new Error(error);
  demand(snapshot.isRepository, '当前任务工作区不是 Git 仓库。');
  demand(snapshot.files.length > 0, '当前 Git 范围没有需要审查的文件。');

  const instructions = trimmedText(request.instructions, MAX_INSTRUCTION_CHARS);
  // With empty instructions the inner && gives an empty string, so the prompt ends after the scope
  // label without a dangling colon.
  const prompt = `审查 Git ${GIT_SCOPE_LABELS[scope]}${instructions && `：${instructions}`}`;
  // The instructions take scope, baseRef and commit from the snapshot, not from the request, so
  // the agent is pointed at the selection whose files were just counted.
  return launchAgentRun(shell, { taskId, prompt }, false, {
    allowedToolNames: [...gitReviewReadOnlyTools],
    runInstructions: reviewInstructions({ scope, baseRef, commit }),
    mode: 'git-review',
  });
}

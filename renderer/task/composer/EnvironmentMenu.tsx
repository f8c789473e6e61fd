/*
 * Lets the user see and change where a task works: in the project directory itself or in a
 * separate Git worktree. The task's environment mode selects one of two sections, and both send
 * their choices to the shared TaskEnvironmentControl, which holds the form values, the Git facts
 * and the busy state. While that control has a handoffTarget, a confirmation is shown below the
 * section, and confirming it there calls confirmHandoff. Nothing is kept in local state here, so
 * the menu can be closed and rebuilt without losing values the control holds.
 */
import { ArrowsClockwiseIcon, CheckIcon, DesktopIcon, FolderOpenIcon, TreeStructureIcon } from '@phosphor-icons/react';
import type { GitWorkspaceInfo } from '../../../contracts/environments.ts';
import type { EnvironmentMode, TaskEnvironment } from '../../../contracts/task.ts';
import { IconButton, isComposing, type Placement, Popover, Spinner, TextButton } from '../../kit/kit.ts';
import { Figures } from '../Figures.tsx';
import type { ComposerScope } from './composer-scope.ts';
import { environmentModeNames, type TaskEnvironmentControl } from './use-task-environment.ts';

/**
 * Cuts commit hashes for display. The fallback 'HEAD' is shorter than this and passes through
 * slice unchanged.
 */
const SHORT_COMMIT_LENGTH = 9;

/**
 * Partial on purpose: for a status without an entry, WorktreeSection shows the environment's
 * error, or a general request to check the worktree if there is none.
 */
const worktreeStates: Partial<Record<TaskEnvironment['status'], string>> = {
  ready: '独立工作树已就绪',
  removed: '工作树已保存快照',
};
/**
 * Keyed by the target of the move, not by the mode the task is in now.
 */
const handoffWarnings: Record<EnvironmentMode, string> = {
  local: 'Local 必须没有未提交或未跟踪改动；发生冲突会停止并恢复原 Worktree。',
  worktree: '项目中所有未提交和未跟踪的文件都会移入该任务的 Worktree，包括其他任务和你自己的文件。',
};

interface SectionProps {
  scope: ComposerScope;
  control: TaskEnvironmentControl;
}

/**
 * The section follows the mode stored in the task, not a pending choice, so it changes only when
 * the task itself does. Refreshing is disabled during loading and during any other work of the
 * control.
 */
export function EnvironmentMenu({ scope, control, place }: SectionProps & { place: Placement }) {
  const { isLoading, handoffTarget } = control;
  return (
    <Popover
      className="popover composer-panel environment-menu"
      role="dialog"
      aria-label="任务工作环境"
      place={place}
      onClose={() => scope.closeLayer('environment')}
    >
      <header>
        <p>
          <strong>任务工作环境</strong>
          <span className="hint">文件、终端、成果与智能体共享同一位置</span>
        </p>
        <IconButton label="刷新 Git 状态" disabled={isLoading || control.isBusy} onClick={control.inspectGitInfo}>
          {isLoading ? <Spinner /> : <ArrowsClockwiseIcon />}
        </IconButton>
      </header>
      {scope.task.environment.mode === 'worktree' ? (
        <WorktreeSection scope={scope} control={control} />
      ) : (
        <LocalSection scope={scope} control={control} />
      )}
      {handoffTarget && <HandoffConfirmation scope={scope} control={control} target={handoffTarget} />}
    </Popover>
  );
}

/**
 * Describes the existing worktree. Without a branch it reads as a detached HEAD, and the commit
 * shown is the head, else the base, else the word HEAD. The branch form appears only in the
 * 'ready' status.
 */
function WorktreeSection({ scope: { task, running }, control }: SectionProps) {
  const {
    branch,
    status,
    error,
    headCommit,
    baseCommit,
    baseRef,
    includeLocalChanges,
    copiedFiles = 0,
  } = task.environment;
  // newBranch may be undefined in the control; the default keeps the input controlled and lets
  // trim work. isFresh decides between a plain switch and the wording of a hand-off.
  const { newBranch = '', isBusy, isFresh } = control;
  // A hand-off starts from the commit itself.
  const start = baseRef === baseCommit ? baseRef?.slice(0, SHORT_COMMIT_LENGTH) : baseRef;
  // The start shows a name such as "main" in full, but a hash that equals baseCommit in nine
  // characters. In the branch field, isComposing keeps an Enter that accepts an input method's
  // candidate from creating a branch.
  return (
    <>
      <div className="choice" aria-checked title={task.workspacePath}>
        <TreeStructureIcon />
        <b className="clip">{branch || 'Detached HEAD'}</b>
        <code className="aside">{(headCommit || baseCommit || 'HEAD').slice(0, SHORT_COMMIT_LENGTH)}</code>
        <span className="hint">{worktreeStates[status] ?? (error || '工作树需要检查')}</span>
      </div>
      <Figures
        figures={{
          起点: start || 'HEAD',
          本地改动: includeLocalChanges ? '已带入' : '未带入',
          本地文件: `${copiedFiles} 个`,
        }}
      />
      {status === 'ready' && (
        <div className="add">
          <input
            className="input"
            value={newBranch}
            aria-label="新分支名称"
            placeholder={branch ? '创建另一分支' : '创建分支，例如 research/soc'}
            onChange={(event) => control.change({ newBranch: event.target.value })}
            onKeyDown={(event) => event.key === 'Enter' && !isComposing(event) && control.createBranch()}
          />
          <TextButton className="large" disabled={isBusy || !newBranch.trim()} onClick={control.createBranch}>
            创建
          </TextButton>
        </div>
      )}
      <footer>
        <TextButton className="quiet" onClick={control.openWorkspace}>
          <FolderOpenIcon />
          打开工作区
        </TextButton>
        <TextButton disabled={isBusy || running} onClick={() => control.chooseMode('local')}>
          {isFresh ? '切换到 Local' : 'Hand off 到 Local'}
        </TextButton>
      </footer>
      {!isFresh && (
        <p className="hint">
          Handoff 会保存 Worktree 快照、释放分支并把任务与代码移到 Local；Local 有未提交改动时会安全停止。
        </p>
      )}
    </>
  );
}

/**
 * Describes work in the project directory and offers the worktree. The worktree entry is only a
 * description; the footer button makes the choice, and it exists only when there is a repository.
 */
function LocalSection({ scope: { task, running }, control }: SectionProps) {
  const { facts, isBusy, isFresh, hasRepository } = control;
  const { managed } = task.environment;
  // Only the first load replaces the section. During a refresh the earlier facts are still there,
  // so the content stays in place.
  if (control.isLoading && !facts) {
    return (
      <p className="sign">
        <Spinner />
        正在识别 Git 仓库与分支…
      </p>
    );
  }
  // Used only when the task is not fresh. A managed environment already has its worktree, so the
  // label speaks of returning to it.
  const handoffLabel = managed ? '返回关联 Worktree' : 'Hand off 到 Worktree';
  return (
    <>
      <div>
        <button
          type="button"
          className="choice"
          aria-pressed
          disabled={!isFresh || isBusy}
          onClick={() => control.chooseMode('local')}
        >
          <DesktopIcon />
          <b>{managed ? 'Local · 已关联 Worktree' : 'Local'}</b>
          <CheckIcon weight="bold" />
          <span className="hint">直接在当前项目目录工作，适合前台检查与运行应用</span>
        </button>
        <div className="choice" aria-disabled={!hasRepository}>
          <TreeStructureIcon />
          <b>Worktree {hasRepository && <small className="good">推荐并行</small>}</b>
          <span className="hint">{worktreeOffer(facts)}</span>
        </div>
      </div>
      {/* Git's own words may name the command that helps, so they can be copied. */}
      {facts?.gitAvailable && facts.error && <pre className="code plain-text">{facts.error}</pre>}
      {facts && hasRepository && isFresh && <StartingPoint facts={facts} control={control} />}
      {hasRepository && (
        <footer>
          <TextButton disabled={isBusy || running} onClick={() => control.chooseMode('worktree')}>
            {isBusy && isFresh && <Spinner />}
            {isFresh ? '创建独立 Worktree' : handoffLabel}
          </TextButton>
        </footer>
      )}
      {!isFresh && (
        <p className="hint">
          Handoff 会把当前未提交代码移动到任务专属 Worktree，并重建终端；任务历史、成果和专业模式保持不变。
        </p>
      )}
    </>
  );
}

/**
 * The order of the checks matters. Missing facts and missing Git come first, with the error text
 * if there is one. If Git is available but failed, this gives a general line, because LocalSection
 * prints the error in full below; only then does isRepository mean anything.
 */
function worktreeOffer(facts: GitWorkspaceInfo | undefined): string {
  if (!facts?.gitAvailable) return facts?.error || '未找到 Git';
  if (facts.error) return '无法读取 Git 仓库';
  return facts.isRepository ? '创建独立检出，允许多个任务互不干扰地并行' : '当前项目不是 Git 仓库，仅可使用 Local';
}

/**
 * Sets what a new worktree starts from. With no branches the list holds a single HEAD option. The
 * switch appears only for a dirty repository and shows the opposite of the stored value:
 * leavesLocalChanges unset or false means on, and switching it off stores true.
 */
function StartingPoint({ facts, control }: { facts: GitWorkspaceInfo; control: TaskEnvironmentControl }) {
  return (
    <>
      <label className="field">
        起始分支
        <select
          className="input"
          value={control.startBranch}
          onChange={(event) => control.change({ startBranch: event.target.value })}
        >
          {facts.branches.map(({ name, current }) => (
            <option key={name} value={name}>
              {current ? `${name} · 当前` : name}
            </option>
          ))}
          {facts.branches.length === 0 && <option>HEAD</option>}
        </select>
      </label>
      {facts.dirty && (
        <label className="labelled">
          <input
            type="checkbox"
            role="switch"
            className="switch"
            checked={!control.leavesLocalChanges}
            onChange={(event) => control.change({ leavesLocalChanges: !event.target.checked })}
          />
          <p>
            带入当前未提交改动
            <span className="hint">{`${facts.changedFiles} 个变更/未跟踪文件；必要忽略文件仍按 .worktreeinclude 复制`}</span>
          </p>
        </label>
      )}
    </>
  );
}

/**
 * Asks before a hand-off. Cancelling clears handoffTarget, which removes this block; confirming
 * passes the target on and is barred while the task is running.
 */
function HandoffConfirmation({ scope, control, target }: SectionProps & { target: EnvironmentMode }) {
  const { isBusy } = control;
  return (
    <>
      <hr />
      <p role="alert">
        <strong>{`Hand off 到 ${environmentModeNames[target]}？`}</strong>
        <span className="hint">{handoffWarnings[target]}</span>
      </p>
      <footer>
        <TextButton className="quiet" disabled={isBusy} onClick={() => control.change({ handoffTarget: undefined })}>
          取消
        </TextButton>
        <TextButton
          className="primary"
          disabled={isBusy || scope.running}
          onClick={() => control.confirmHandoff(target)}
        >
          {isBusy && <Spinner />}
          确认 Handoff
        </TextButton>
      </footer>
    </>
  );
}

/*
 * Lets the user choose which changes the inspection reads. A scope tab or a reference calls load
 * with only the part that changes; the controls show the selection, and the counts come from the
 * snapshot. The branch and commit scopes add a select whose options come from the answer. The
 * table of scopes is also the source of the labels that other panels get through scopeLabel.
 */
import { createElement } from 'react';
import type { GitReviewScope, GitReviewSnapshot } from '../../../contracts/git.ts';
import { chooseTabByArrows } from '../pieces/pieces.ts';
import type { GitInspection } from './use-git-snapshot.ts';

const gitReviewScopes: readonly { scope: GitReviewScope; label: string }[] = [
  { scope: 'unstaged', label: '未暂存' },
  { scope: 'staged', label: '已暂存' },
  { scope: 'branch', label: '分支比较' },
  { scope: 'commit', label: '单次提交' },
];

interface ScopeChoiceProps {
  inspection: GitInspection;
  disabled: boolean;
}

export const scopeLabel = (wanted: GitReviewScope) => gitReviewScopes.find(({ scope }) => scope === wanted)?.label;

/**
 * One select serves both scopes. The field is the key of the selection that it reads and writes,
 * so choosing main as the base calls load({ baseRef: 'main' }).
 */
function ReferenceChoice({ inspection: { selection, answer, load }, disabled }: ScopeChoiceProps) {
  const isBranch = selection.scope === 'branch';
  const field = isBranch ? 'baseRef' : 'commit';
  // A commit is chosen by its full hash, while the option shows the short hash and the subject.
  const options = isBranch
    ? answer?.baseRefs.map((name) => ({ value: name, text: name }))
    : answer?.recentCommits.map(({ hash, shortHash, subject }) => ({ value: hash, text: `${shortHash} · ${subject}` }));
  const label = isBranch ? '比较基准' : '选择提交';
  // Without an answer there are no options, and the select is disabled. The selectedcontent
  // element in its button is where browsers with customizable selects mirror the chosen option.
  return (
    <label className="git-reference">
      <span className="aside">{label}</span>
      <select
        className="input"
        aria-label={label}
        value={selection[field] ?? ''}
        disabled={disabled || !options?.length}
        onChange={(event) => load({ [field]: event.target.value })}
      >
        <button type="button">{createElement('selectedcontent', { className: 'clip' })}</button>
        {options?.map(({ value, text }) => (
          <option key={value} value={value}>
            {text}
          </option>
        ))}
      </select>
    </label>
  );
}

/**
 * The file and line counts are those of the scope; the arrows tell how far the branch is ahead and
 * behind.
 */
function ScopeCounts({ snapshot }: { snapshot: GitReviewSnapshot }) {
  const { files, additions, deletions, binaryFiles, ahead, behind } = snapshot;
  return (
    <p className="aside git-counts">
      <span>{files.length} 文件</span>
      <span className="good">+{additions}</span>
      <span className="danger">−{deletions}</span>
      {binaryFiles > 0 && <span>{binaryFiles} 二进制</span>}
      <span>{`↑ ${ahead} · ↓ ${behind}`}</span>
    </p>
  );
}

/**
 * Clicking the scope that is already selected doesn't load again. The counts are left out while
 * there is no snapshot, or one without a repository.
 */
export function ScopeChoice({ inspection, disabled }: ScopeChoiceProps) {
  const { selection, snapshot, load } = inspection;
  return (
    <div className="git-scope">
      <div className="segments" role="tablist" aria-label="Git 审查范围" onKeyDown={chooseTabByArrows}>
        {gitReviewScopes.map(({ scope, label }) => (
          <button
            key={scope}
            type="button"
            role="tab"
            aria-selected={scope === selection.scope}
            disabled={disabled}
            onClick={() => scope !== selection.scope && load({ scope })}
          >
            {label}
          </button>
        ))}
      </div>
      {(selection.scope === 'branch' || selection.scope === 'commit') && (
        <ReferenceChoice inspection={inspection} disabled={disabled} />
      )}
      {snapshot?.isRepository && <ScopeCounts snapshot={snapshot} />}
    </div>
  );
}

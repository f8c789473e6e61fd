/*
 * Supplies the Git calls of the panel, from the desktop bridge or else from a built-in sample. The
 * sample keeps no state: an inspection builds a fresh snapshot, and a file action returns the
 * shown list less the paths it was given. A file staged there leaves the unstaged list without
 * joining the staged one, and is back after the next inspection.
 */
import type { DesktopBridge } from '../../../contracts/bridge.ts';
import {
  emptyReviewSnapshot,
  type GitReviewFile,
  type GitReviewSnapshot,
  type GitSelection,
} from '../../../contracts/git.ts';

/**
 * Picked from the bridge type, so the sample has to match its signatures, and a further call must
 * be added here first.
 */
type GitRequests = Pick<
  DesktopBridge,
  | 'inspectGitReview'
  | 'readGitDiff'
  | 'stageGitFiles'
  | 'unstageGitFiles'
  | 'discardGitFiles'
  | 'commitGitChanges'
  | 'pushGitBranch'
>;

const DEMO_COMMIT = '7c1e4b9a52d83f06e1b7a4c9d2f5083b6e9a1c47';
const DEMO_BRANCHES = { branch: 'research/soc-stock', upstream: 'origin/research/soc-stock' };

function demoFile(path: string, additions: number, deletions: number, staged: boolean): GitReviewFile {
  return { path, status: 'modified', staged, unstaged: !staged, untracked: false, additions, deletions };
}

function demoGitChanges({ scope = 'unstaged', baseRef, commit }: GitSelection): GitReviewSnapshot {
  const files =
    scope === 'staged'
      ? [demoFile('报告/方法.md', 6, 1, true)]
      : [demoFile('分析/soc_stock.R', 12, 4, false), demoFile('数据/小区编号对照.csv', 3, 0, false)];
  const subject = '改用等质量法计算碳储量';
  // Later properties override those of the empty snapshot, so the spreads come first. Other than
  // staged, the scopes share two files, which listing totals as 12 + 3 = 15 additions and 4
  // deletions.
  return {
    ...listing({ ...emptyReviewSnapshot('示例项目', scope), files }, []),
    ...DEMO_BRANCHES,
    isRepository: true,
    headCommit: DEMO_COMMIT,
    ahead: 2,
    baseRef: scope === 'branch' ? baseRef || 'origin/main' : undefined,
    commit: scope === 'commit' ? commit || DEMO_COMMIT : undefined,
    baseRefs: ['main', 'origin/main', DEMO_BRANCHES.upstream],
    recentCommits: [
      {
        hash: DEMO_COMMIT,
        shortHash: DEMO_COMMIT.slice(0, 7),
        subject,
        author: '示例用户',
        authoredAt: '2026-05-12T09:30:00+08:00',
      },
    ],
  };
}

/**
 * The hunk is the same for each path. Its header counts 2 lines on either side: the context line
 * plus the removed or the added one.
 */
function demoGitDiff(path: string): string {
  const hunk = [
    '@@ -18,2 +18,2 @@',
    ' filter(depth_to <= 20)',
    '-stock = soc * bd',
    '+stock = soc * bd * (1 - gravel)',
  ];
  return [`diff --git a/${path} b/${path}`, `--- a/${path}`, `+++ b/${path}`, ...hunk].join('\n');
}

/**
 * Totals are summed anew from the files that are left, a missing count being 0. Dropping the first
 * of the two unstaged sample files takes additions from 15 to 3 and deletions from 4 to 0.
 */
function listing(snapshot: GitReviewSnapshot, dropped: string[]): GitReviewSnapshot {
  const files = snapshot.files.filter(({ path }) => !dropped.includes(path));
  const total = (lines: 'additions' | 'deletions') => files.reduce((sum, file) => sum + (file[lines] ?? 0), 0);
  return { ...snapshot, files, additions: total('additions'), deletions: total('deletions') };
}

/** Without the desktop, a sample repository answers; its file actions work on the list that is `shown`. */
export function gitRequests(shown?: GitReviewSnapshot): GitRequests {
  // Serves stage, unstage and discard alike, since in each case the paths leave the list in view.
  // With no list given, it starts from the unstaged sample.
  const drop = async ({ paths }: { paths: string[] }) => listing(shown ?? demoGitChanges({}), paths);
  return (
    window.quillfen ?? {
      inspectGitReview: async (selection) => demoGitChanges(selection),
      readGitDiff: async ({ scope = 'unstaged', path }) => ({
        scope,
        path,
        status: 'modified',
        diff: demoGitDiff(path),
        truncated: false,
        binary: false,
      }),
      stageGitFiles: drop,
      unstageGitFiles: drop,
      discardGitFiles: drop,
      commitGitChanges: async ({ message }) => ({
        hash: DEMO_COMMIT,
        shortHash: DEMO_COMMIT.slice(0, 8),
        subject: message,
      }),
      pushGitBranch: async () => ({ ...DEMO_BRANCHES, output: '' }),
    }
  );
}

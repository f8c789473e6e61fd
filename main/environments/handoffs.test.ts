/*
 * Runs hand-offs between a user's checkout and a managed worktree on real repositories, and
 * compares both sides before and after. A test sets up a repository with its worktree service,
 * makes changes on one side, hands the task over and looks at files, branch, index and stash.
 * Failures come from intercepted git commands, from files that stand in the way or are saved
 * meanwhile, and from stopping the service halfway. The environment that one hand-off answers is
 * the input of the next, so the order of calls within a test matters.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import type { TaskEnvironment } from '../../contracts/task.ts';
import { localEnvironment } from '../store/store.ts';
import { commitAll, createRepository, fingerprints, git, isolateGit, writeFiles } from '../testing/git-repository.ts';
import { GitWorktreeService } from './git-worktrees.ts';
import { folderOf, interceptGit, makeDirty, operations, setUpWorktrees } from './testing/test-worktrees.ts';

beforeEach(isolateGit);

/** Saves a sheet and makes new files all the time, as a measuring program does. Answers the last version of each. */
async function saveDuring(folder: string, change: () => Promise<TaskEnvironment>) {
  const versionIn = new Map<string, string>();
  let count = 0;
  const timer = setInterval(() => {
    // The third tick writes "3" both over `old.txt` and into the new `new-3.csv`, so one file
    // keeps changing while others keep appearing.
    for (const path of ['old.txt', `new-${++count}.csv`]) {
      writeFileSync(join(folder, path), `${count}`);
      versionIn.set(path, `${count}`);
    }
  }, 20);
  // The timer must stop on a failure too, or it would go on writing into the folder after the
  // test.
  const local = await change().finally(() => clearInterval(timer));
  return { local, versionIn };
}

// Each takes some hundred calls of git.
describe('a hand-off', { timeout: 120_000 }, () => {
  // The status adds what file contents can't show: the current branch, and which changes are
  // staged.
  const stateOf = (folder: string) => [fingerprints(folder), git(folder, 'status', '--porcelain', '--branch')];

  async function handedToLocal() {
    const parts = setUpWorktrees();
    const environment = await parts.service.createBranch(await parts.act.create(), 'feature');
    commitAll(folderOf(environment), '分支上的提交');
    // The checkout loses this file when it switches, so it must travel although both sides have it.
    git(folderOf(environment), 'rm', '--cached', '.worktreeinclude');
    git(folderOf(environment), 'commit', '-m', '不再跟踪');
    makeDirty(folderOf(environment));
    // Taken before the hand-off, so that a test can compare what arrives with what was sent.
    const work = fingerprints(folderOf(environment));
    return { ...parts, work, local: await parts.act.toLocal(environment) };
  }

  test('moves work and branch to the checkout, and back again', async () => {
    const { root, roots, work, local, act } = await handedToLocal();
    expect(local).toMatchObject({ mode: 'local', managed: true, localReturnBranch: 'main', handoffCount: 1 });
    expect([fingerprints(root), git(root, 'branch', '--show-current')]).toEqual([work, 'feature']);

    const back = await act.toWorktree(local);
    expect(back).toMatchObject({ status: 'ready', branch: 'feature', handoffCount: 2 });
    expect([fingerprints(folderOf(back)), git(folderOf(back), 'branch', '--show-current')]).toEqual([work, 'feature']);
    // The status of a clean checkout is just its branch line, so this also proves that no change
    // was left behind there.
    expect([git(root, 'status', '--porcelain', '--branch'), git(root, 'stash', 'list')]).toEqual(['## main', '']);
    expect(readdirSync(roots.snapshotRoot)).toEqual([]);
  });

  test('leaves the checkout its branch when the user has gone back to it', async () => {
    const { root, local, act } = await handedToLocal();
    // The branch no longer tracks this file but main does. Left in place as an untracked file, it
    // would make git refuse the switch.
    git(root, 'clean', '-fq', '.worktreeinclude');
    git(root, 'switch', 'main');
    expect((await act.toWorktree(local)).branch).toBeUndefined();
  });

  test('passes by a nested repository in the checkout, but not by a name that is no UTF-8', async () => {
    const { root, act } = setUpWorktrees();
    makeDirty(root);
    // Git lists a repository inside another one as a folder, not as its files. The round trip has
    // to leave it where it is.
    createRepository({ a: '1' }, join(root, 'inner'));
    const before = fingerprints(root);
    const local = await act.toLocal(await act.toWorktree(localEnvironment(root)));
    expect(fingerprints(root)).toEqual(before);
    // The path is given as bytes because no string could name this file: 0xb2 can't begin a
    // character in UTF-8.
    writeFileSync(Buffer.from([...Buffer.from(`${root}/`), 0xb2, 0xfa]), 'GBK');
    await expect(act.toWorktree(local)).rejects.toThrow('不是 UTF-8');
  });

  // The first column serves twice, as part of the test's title and as text that the error must
  // contain. The function then creates the obstacle, in the checkout, in the worktree or in git
  // itself.
  test.each<[string, (root: string, worktree: string) => unknown]>([
    ['Local 当前有 1 个未提交或未跟踪改动', (root) => writeFiles(root, { mine: '1' })],
    ['key.local', (root) => writeFiles(root, { 'key.local': 'another version' })],
    ['未完成的合并或变基', (root) => writeFiles(root, { '.git/MERGE_HEAD': git(root, 'rev-parse', 'HEAD') })],
    ['切换出错', (root) => interceptGit(`*${root}\\ switch*`, 'echo 切换出错 >&2; exit 1')],
    [
      'build/result',
      (root, worktree) => {
        writeFiles(root, { 'build/result': "the user's" });
        writeFiles(worktree, { 'build/result': "the agent's" });
        // The folder is ignored, hence `--force`. Once the branch holds this file, a plain switch
        // in the checkout would silently overwrite the user's ignored one, so the hand-off has to
        // refuse.
        git(worktree, 'add', '--force', 'build');
        git(worktree, 'commit', '-m', '结果', 'build');
      },
    ],
  ])('to Local that fails (%s) leaves both sides as they were', async (failure, prepare) => {
    const { root, service, act } = setUpWorktrees();
    const environment = await service.createBranch(await act.create(), 'feature');
    const worktree = folderOf(environment);
    makeDirty(worktree);
    prepare(root, worktree);
    // Taken after the obstacle is in place, so the user's own file or unfinished merge counts as
    // something to be kept.
    const before = [stateOf(root), fingerprints(worktree)];
    await expect(act.toLocal(environment)).rejects.toThrow(failure);
    expect([stateOf(root), fingerprints(worktree)]).toEqual(before);
    expect([(await service.refresh(environment)).branch, git(root, 'stash', 'list')]).toEqual(['feature', '']);
  });

  test('to Worktree that fails gives the checkout its branch, its changes and its index back', async () => {
    const { root, roots, service, local, act } = await handedToLocal();
    // With something staged, the status would differ if the files came back but the index did not.
    git(root, 'add', 'staged.txt');
    const before = stateOf(root);
    // Matches the switch inside a managed worktree but not one in the checkout, so the way back
    // stays open.
    interceptGit(`*${roots.managedRoot}*\\ switch\\ *feature`, 'echo 切换失败 >&2; exit 1');
    // Anchored at both ends: the error must be git's words alone, without an added report that the
    // recovery failed as well.
    await expect(act.toWorktree(local)).rejects.toThrow(/^切换失败$/);
    // The second failure comes from the callback that the caller hands in, not from git. The check
    // at the end covers both attempts, since each must lead back to the same state.
    const refuse = () => Promise.reject(new Error('磁盘已满'));
    const task = { taskId: 'task-1', environment: { ...local, localReturnCommit: undefined }, ownPaths: [] };
    await expect(service.handoffToWorktree(task, refuse)).rejects.toThrow(/^磁盘已满$/);
    expect([stateOf(root), readdirSync(roots.managedRoot), git(root, 'stash', 'list')]).toEqual([before, [], '']);
  });

  test('to Local that fails takes from the checkout only what it has put there', async () => {
    const { root, service, act } = setUpWorktrees();
    const environment = await service.createBranch(await act.create(), 'feature');
    makeDirty(folderOf(environment));
    const work = fingerprints(folderOf(environment));
    const before = fingerprints(root);
    // Lets the real switch happen and then writes two files into the checkout, as another program
    // might in the middle of a hand-off. It exits with 0, so git itself seems to have succeeded.
    interceptGit(
      `*${root}\\ switch\\ *feature`,
      `$GIT "$@"; cd ${root}; echo 5.2 > ' 产量.csv'; echo 1 > 小区.csv; exit 0`,
    );
    await expect(act.toLocal(environment)).rejects.toThrow('“ 产量.csv”刚刚在 Local 中被保存');
    expect(fingerprints(folderOf(environment))).toEqual(work);
    // The files saved meanwhile are taken out of the comparison. They must still exist, in
    // whatever version, while the rest must be exactly as before.
    const { ' 产量.csv': yields, '小区.csv': plots, ...others } = fingerprints(root);
    expect([others, yields, plots]).toEqual([before, expect.any(String), expect.any(String)]);
    expect(git(root, 'branch', '--show-current')).toBe('main');
  });

  test('keeps the newest version of every file while another program goes on saving', async () => {
    const { root, act } = setUpWorktrees();
    writeFiles(root, Object.fromEntries(Array.from({ length: 300 }, (_, n) => [`样方/${n}.csv`, `${n}\r\n`])));
    writeFiles(root, { '分析/run.R': 'GBK：\r\n' });
    const still = fingerprints(root);
    const { local, versionIn } = await saveDuring(root, () => act.toWorktree(localEnvironment(root)));
    const folders = [root, folderOf(local)];
    // Both folders together, because a file may end up on either side. Where both have a path, the
    // worktree's entry wins.
    const found = { ...fingerprints(root), ...fingerprints(folderOf(local)) };
    // `old.txt` was rewritten all along, so it only has to exist here; the loop below checks its
    // content.
    expect(found).toMatchObject({ ...still, 'old.txt': expect.anything() });
    for (const [path, version] of versionIn) {
      // One folder or both may hold the file, but at least one copy must have the last version
      // written. A file found in neither fails as well, as the empty list lacks that version.
      const kept = folders.filter((folder) => existsSync(join(folder, path)));
      expect([path, kept.map((folder) => readFileSync(join(folder, path), 'utf8'))]).toEqual([
        path,
        expect.arrayContaining([version]),
      ]);
    }
  });

  test('takes along the ignored files that the task has made, and leaves a detached worktree no branch to lose', async () => {
    const { root, service, act } = setUpWorktrees();
    writeFiles(root, { 'build/报告.docx': '结论', 'build/cache': '' });
    // The second file was never made. A listed file that is missing must neither stop the hand-off
    // nor be counted below.
    const own = ['build/报告.docx', 'build/gone.csv'];
    const environment = await act.toWorktree(localEnvironment(root), own);
    // The task's own file has moved to the worktree, while the ignored cache, which the task
    // doesn't claim, stays in the checkout.
    expect([readdirSync(join(root, 'build')), readdirSync(join(folderOf(environment), 'build'))]).toEqual([
      ['cache'],
      ['报告.docx'],
    ]);
    expect(await act.inspectUnsavedWork(environment, own)).toMatchObject({
      fileNames: ['build/报告.docx'],
      fileCount: 1,
    });
    const restored = await act.restore(await act.archive(environment, own));
    await act.toLocal(restored, own);
    expect([readdirSync(join(root, 'build')), git(root, 'branch', '--show-current')]).toEqual([
      ['cache', '报告.docx'],
      'main',
    ]);
    expect((await service.inspect(root)).worktrees).toHaveLength(1);
  });

  test('that could not be undone is undone later, even though the record was refreshed since', async () => {
    const { root, roots, service, local, act } = await handedToLocal();
    const before = stateOf(root);
    const gate = join(root, '.git/gate');
    // While the gate file is missing, a switch to the branch fails wherever it runs: first in the
    // hand-off, then in the attempt to undo it.
    interceptGit('*\\ switch\\ *feature', `[ -e ${gate} ] || { echo 切换失败 >&2; exit 1; }`);
    await expect(act.toWorktree(local)).rejects.toThrow('自动恢复也未完整完成：切换失败');
    const refreshed = await service.refresh(local);
    writeFileSync(gate, '');
    // A new service stands for the next start of the program. It gets the refreshed record, not
    // the one that the hand-off began with, and must still find its way back.
    await new GitWorktreeService(roots).settleInterrupted(() => refreshed);
    expect([stateOf(root), readdirSync(roots.managedRoot)]).toEqual([before, []]);
  });

  test('that is cut off is undone by the next start, and the next one works', async () => {
    const { root, roots, local, work } = await handedToLocal();
    git(root, 'add', 'staged.txt');

    /** Stops the hand-off ever later, until it is through. */
    const cutOff = async (before: TaskEnvironment, direction: 'toLocal' | 'toWorktree') => {
      const state = () => [stateOf(root), before.mode === 'worktree' && stateOf(folderOf(before))];
      // Taken once before the loop, since each attempt that is cut off must lead back to this same
      // state.
      const expected = state();
      // The delays grow from 40 to 64 to 102.4 ms and so on, so that the cuts fall at different
      // steps until one attempt finishes before its timer.
      for (let afterMs = 40; ; afterMs *= 1.6) {
        // A stopped service is not used again; each attempt gets its own.
        const service = new GitWorktreeService(roots);
        const timer = setTimeout(() => service.stop(), afterMs);
        const outcome = await operations(service, root)
          [direction](before)
          .catch(() => undefined);
        clearTimeout(timer);
        // A note that was only half written must not disturb the recovery, and must be gone
        // afterwards like the others.
        writeFileSync(join(roots.noteRoot, 'task-2.json.tmp'), '{');
        // The record is the new environment if the hand-off came through, and otherwise the one
        // from before.
        const reports = await new GitWorktreeService(roots).settleInterrupted(() => outcome ?? before);
        expect([readdirSync(roots.noteRoot), existsSync(join(root, '.git/quillfen-handoff'))]).toEqual([[], false]);
        if (outcome) return outcome;
        expect(state()).toEqual(expected);
        // A very early cut may leave nothing to report. Any message other than the one for a full
        // recovery fails the test.
        expect(reports.filter((report) => report !== '上次退出时 Handoff 未完成，已恢复到之前的状态。')).toEqual([]);
      }
    };
    const worktree = await cutOff(local, 'toWorktree');
    expect(fingerprints(folderOf(worktree))).toEqual(work);
    await cutOff(worktree, 'toLocal');
    expect(fingerprints(root)).toEqual(work);
  });
});

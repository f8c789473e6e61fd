/*
 * Runs the worktree service against real temporary repositories and follows a task's worktree from
 * creation through archive, restore and deletion. The helper `act` applies the service's changes
 * to a task of the repository, and the record that one step returns is usually fed to the next, as
 * the service itself keeps none. Results are checked from outside, by folder contents, git output
 * and the status from `refresh`. The tables run one scenario under several conditions, with the
 * expected outcome or error text in the row.
 */
import { existsSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { localEnvironment } from '../store/store.ts';
import { commitAll, createRepository, fingerprints, git, isolateGit, writeFiles } from '../testing/git-repository.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { GitWorktreeService } from './git-worktrees.ts';
import { folderOf, makeDirty, operations, setUpWorktrees } from './testing/test-worktrees.ts';

beforeEach(isolateGit);

describe('a new worktree', () => {
  test('without local changes carries only the listed ignored files, and works in the same subfolder', async () => {
    const { root, service, act } = setUpWorktrees();
    makeDirty(root);
    writeFiles(root, { 'build/out': 'left', '分析/AGENTS.override.md': 'always' });
    const environment = await act.create({}, join(root, '分析'));
    // With no base chosen, the current branch `main` is taken. The two copied files are
    // `key.local` and the override file; `build/out` stays behind.
    expect(environment).toMatchObject({ status: 'ready', baseRef: 'main', repositorySubpath: '分析', copiedFiles: 2 });
    expect(readdirSync(folderOf(environment))).toEqual(['AGENTS.override.md', 'run.R']);
    // Porcelain paths count from the repository's top even when git runs in the subfolder. No line
    // for a modified file appears, so the edits of the source checkout were not carried over.
    expect(git(folderOf(environment), 'status', '--porcelain', '--ignored')).toBe(
      '!! key.local\n!! 分析/AGENTS.override.md',
    );
    expect((await service.inspect(root)).worktrees).toMatchObject([{ branch: 'main' }, { detached: true }]);
    // The folder of the first worktree still exists, so a second one for the same task is refused
    // rather than reusing it.
    await expect(act.create()).rejects.toThrow('该任务的托管工作树目录已存在');

    await expect(service.createBranch(environment, 'x'.repeat(161))).rejects.toThrow('请输入有效的分支名称。');
    // Git forbids two dots in a branch name, since they denote a range. The message must name the
    // rejected text.
    await expect(service.createBranch(environment, 'a..b')).rejects.toThrow('a..b');
    expect(await service.refresh(await service.createBranch(environment, ' 试验 '))).toMatchObject({ branch: '试验' });
  });

  test('has the folder of a project without tracked files, and counts what was only copied in as saved', async () => {
    const { root, act } = setUpWorktrees();
    writeFiles(root, { 'old.txt': 'new\r\n', '新项目/产量.csv': '1' });
    rmSync(join(root, 'dem.bin'));
    const project = join(root, '新项目');
    const bare = await act.create({}, project);
    // The base commit lacks this folder, so it has to be made, empty, for the task to have
    // somewhere to work.
    expect(readdirSync(folderOf(bare))).toEqual([]);
    // Frees the task's folder; otherwise the next creation would be refused because it exists.
    await act.discard(bare);
    const filled = await act.create({ includeLocalChanges: true }, project);
    // The carried changes are uncommitted in the worktree, yet the source checkout holds the same
    // content, so losing the copy loses nothing.
    expect(await act.holdsUnsavedWork(filled)).toBe(false);
    expect(await act.holdsUnsavedWork(await act.archive(filled))).toBe(false);
    // Now the source differs from the copy, and the old content of `old.txt` exists only in the
    // archived worktree. The other carried files still match, hence a count of one.
    writeFiles(root, { 'old.txt': 'newer' });
    expect(await act.inspectUnsavedWork(filled)).toEqual({ fileNames: ['old.txt'], fileCount: 1, commitCount: 0 });
  });

  test('leaves nothing behind when the local changes do not fit its base', async () => {
    const { root, roots, act } = setUpWorktrees();
    // `earlier` stays on the first commit, where `old.txt` lacks the line that the later local
    // edit replaces, so the edit cannot be applied there.
    git(root, 'branch', 'earlier');
    writeFiles(root, { 'old.txt': 'newer' });
    commitAll(root, '更新');
    writeFiles(root, { 'old.txt': 'newest' });
    await expect(act.create({ baseRef: 'earlier', includeLocalChanges: true })).rejects.toThrow('old.txt');
    // A base that looks like an option must be reported as an unknown revision, not be taken by
    // git as a flag.
    await expect(act.create({ baseRef: '--all' })).rejects.toThrow('起始分支或提交不存在：--all');
    // The single line left in the list is the main checkout; a failed creation leaves neither a
    // folder nor a registration.
    expect([readdirSync(roots.managedRoot), git(root, 'worktree', 'list').split('\n').length]).toEqual([[], 1]);
  });

  test('needs git and a repository', async () => {
    const { root, roots, act } = setUpWorktrees();
    await expect(act.create({}, temporaryFolder())).rejects.toThrow('Worktree 仅适用于 Git 仓库');
    const withoutGit = operations(new GitWorktreeService({ ...roots, gitPath: join(root, 'none') }), root);
    await expect(withoutGit.create()).rejects.toThrow('未找到 Git，请先安装 Git。');
    // Makes git act as if another user owned the repository, so that it refuses to work there.
    // Both ways into a worktree must pass on the command that helps.
    vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1');
    for (const change of [act.create, () => act.toWorktree(localEnvironment(root))]) {
      await expect(change()).rejects.toThrow(`git config --global --add safe.directory ${root}`);
    }
  });
});

describe('archive and restore', () => {
  test("bring back every file and a detached commit, and spare the user's unplugged worktree", async () => {
    const { root, service, act } = setUpWorktrees();
    const unplugged = join(temporaryFolder(), 'disk');
    git(root, 'worktree', 'add', '--detach', unplugged);
    // The worktree stays registered while its folder is away, as with a removed disk. A general
    // `git worktree prune` would drop the entry, which the last check rules out.
    renameSync(unplugged, `${unplugged}-away`);
    const environment = await act.create();
    const headCommit = commitAll(folderOf(environment), '游离提交');
    makeDirty(folderOf(environment));
    const before = fingerprints(folderOf(environment));

    const archived = await act.archive(environment);
    expect([existsSync(folderOf(environment)), (await service.refresh(archived)).status]).toEqual([false, 'removed']);
    // Deletes every unreachable object at once, so the detached commit survives only if the
    // archive keeps a reference to it.
    git(root, 'prune', '--expire=now');
    const restored = await act.restore(archived);
    expect(restored).toMatchObject({ status: 'ready', headCommit, branch: undefined });
    expect(fingerprints(folderOf(restored))).toEqual(before);
    await expect(act.restore(archived)).rejects.toThrow('工作树目标目录已存在');

    // Removes the folder without archiving. The next restore works because the snapshot outlives
    // the first one; only the discard below clears its references.
    rmSync(folderOf(restored), { recursive: true });
    expect(fingerprints(folderOf(await act.restore(restored)))).toEqual(before);
    await act.discard(restored);
    expect(git(root, 'for-each-ref', 'refs/quillfen')).toBe('');
    expect(git(root, 'worktree', 'list')).toContain(unplugged);
  });

  // The last column is the branch expected after restoring. It is attached again only if it still
  // points at the archived commit and no other checkout uses it; otherwise the worktree comes back
  // detached, at the same commit.
  test.each<[string, (root: string) => unknown, string | undefined]>([
    ['is untouched', () => {}, 'work'],
    ['is gone', (root) => git(root, 'branch', '-D', 'work'), undefined],
    ['has moved', (root) => git(root, 'branch', '-f', 'work', commitAll(root, '别处')), undefined],
    ['is checked out elsewhere', (root) => git(root, 'switch', 'work'), undefined],
  ])('when the branch %s', async (_, meanwhile, branch) => {
    const { root, service, act } = setUpWorktrees();
    const archived = await act.archive(await service.createBranch(await act.create(), 'work'));
    meanwhile(root);
    const restored = await service.refresh(await act.restore(archived));
    expect([restored.branch, restored.headCommit]).toEqual([branch, archived.headCommit]);
  });

  // The first column must appear in the refusal. The rows are a nested repository, a file name
  // whose bytes are not UTF-8, 4,001 new files (one over the limit) and a submodule with an
  // untracked file.
  test.each<[string, (folder: string) => unknown]>([
    ['inner/', (folder) => createRepository({ a: '1' }, join(folder, 'inner'))],
    ['不是 UTF-8', (folder) => writeFileSync(Buffer.from([...Buffer.from(`${folder}/`), 0xb2, 0xfa]), 'GBK')],
    [
      '超过 4000 个',
      (folder) => writeFiles(folder, Object.fromEntries(Array.from({ length: 4_001 }, (_, n) => [n, '']))),
    ],
    [
      'vendor',
      (folder) => {
        git(folder, 'submodule', 'add', createRepository({ a: '1' }), 'vendor');
        commitAll(folder, '子模块');
        writeFiles(folder, { 'vendor/new': 'unsaved' });
      },
    ],
  ])('an archive refuses what it would lose (%s), and only a deletion goes through', async (named, prepare) => {
    const { service, act } = setUpWorktrees();
    const environment = await act.create();
    prepare(folderOf(environment));
    await expect(act.archive(environment)).rejects.toThrow(named);
    expect((await service.refresh(environment)).status).toBe('ready');
    await act.destroy(environment);
    // The record passed in was never archived, so the absent folder reads as `missing`, where an
    // archived record gives `removed`.
    expect((await service.refresh(environment)).status).toBe('missing');
  });

  test('a worktree whose repository is gone can be neither used nor restored, but deleted', async () => {
    const { root, service, act } = setUpWorktrees();
    const environment = await act.restore(await act.archive(await act.create()));
    // A linked worktree keeps its git data inside the main repository's `.git`, so the folder
    // remains but git no longer works in it. Deletion must manage without it.
    rmSync(join(root, '.git'), { recursive: true });
    expect((await service.refresh(environment)).status).toBe('failed');
    await expect(act.restore(environment)).rejects.toThrow('原 Git 仓库已移动');
    await act.destroy(environment);
    expect(existsSync(folderOf(environment))).toBe(false);
  });

  // The last column tells whether work counts as unsaved. The two commit rows differ only in that
  // a branch holds the second commit, so it outlasts the worktree.
  test.each<[string, (folder: string) => unknown, boolean]>([
    ['only copies of ignored files', () => {}, false],
    ['an edit', (folder) => writeFiles(folder, { 'old.txt': 'new' }), true],
    ['a new file', (folder) => writeFiles(folder, { 'new.txt': 'new' }), true],
    ['an edited ignored file', (folder) => writeFiles(folder, { 'key.local': 'B' }), true],
    ['a detached commit', (folder) => commitAll(folder, '游离'), true],
    ['a commit on a branch', (folder) => git(folder, 'branch', 'kept', commitAll(folder, '已保存')), false],
  ])('unsaved work, archived or not: %s', async (_, work, isUnsaved) => {
    const { root, act } = setUpWorktrees();
    writeFiles(root, { 'key.local': 'A' });
    const environment = await act.create();
    work(folderOf(environment));
    expect(await act.holdsUnsavedWork(environment)).toBe(isUnsaved);
    // The folder is gone by now, so the same answer has to come from the snapshot.
    expect(await act.holdsUnsavedWork(await act.archive(environment))).toBe(isUnsaved);
  });
});

import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { localEnvironment } from '../store/store.ts';
import { fakeProgram } from '../testing/fake-program.ts';
import { commitAll, createRepository, fingerprints, git, isolateGit, writeFiles } from '../testing/git-repository.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { GitWorktreeService, taskEnvironmentWorkspacePath } from './git-worktrees.ts';

const TASK = 'task-1';
const folderOf = taskEnvironmentWorkspacePath;

function setUp() {
  const root = createRepository({
    '.gitignore': '*.local\nbuild/\nAGENTS.override.md\n',
    '.worktreeinclude': '*.local\n',
    '分析/run.R': 'a\nb\nc\n',
    'dem.bin': new Uint8Array([0, 1, 2]),
    'old.txt': 'old',
  });
  const home = temporaryFolder();
  const roots = { managedRoot: join(home, 'worktrees'), snapshotRoot: join(home, 'snapshots') };
  const service = new GitWorktreeService(roots);
  const create = (more = {}) => service.createManagedWorktree({ taskId: TASK, sourceWorkspacePath: root, ...more });
  return { root, service, create, ...roots };
}

/** One change of each kind that has to travel. */
function makeDirty(folder: string): void {
  writeFiles(folder, {
    '分析/run.R': 'a\nB \r\nc',
    'dem.bin': new Uint8Array([0, 255]),
    'staged.txt': 'staged',
    ' 产量.csv': '1,2',
    'a\\b/..notes': 'n',
    'key.local': 'ignored, but carried',
  });
  git(folder, 'add', 'staged.txt');
  rmSync(join(folder, 'old.txt'));
  symlinkSync('/mnt/田间数据', join(folder, '数据'));
}

/** Makes the calls of git that match the pattern do something else first. */
function interceptGit(pattern: string, action: string): void {
  const realGit = execFileSync('sh', ['-c', 'command -v git'], { encoding: 'utf8' }).trim();
  fakeProgram('git', `GIT=${realGit}; case "$*" in ${pattern}) ${action};; esac; exec $GIT "$@"`);
}

beforeEach(isolateGit);

describe('a new worktree', () => {
  test('without local changes carries only the listed ignored files, and works in the same subfolder', async () => {
    const { root, create, service } = setUp();
    makeDirty(root);
    writeFiles(root, { 'build/out': 'left', '分析/AGENTS.override.md': 'always' });
    const environment = await create({ sourceWorkspacePath: join(root, '分析') });
    expect(environment).toMatchObject({ status: 'ready', baseRef: 'main', repositorySubpath: '分析', copiedFiles: 2 });
    expect(readdirSync(folderOf(environment))).toEqual(['AGENTS.override.md', 'run.R']);
    expect(git(folderOf(environment), 'status', '--porcelain', '--ignored')).toBe(
      '!! key.local\n!! 分析/AGENTS.override.md',
    );
    expect((await service.inspect(root)).worktrees).toMatchObject([{ branch: 'main' }, { detached: true }]);
    await expect(create()).rejects.toThrow('该任务的托管工作树目录已存在');

    await expect(service.createBranch(environment, 'x'.repeat(161))).rejects.toThrow('请输入有效的分支名称。');
    await expect(service.createBranch(environment, 'a..b')).rejects.toThrow('a..b');
    expect(await service.refresh(await service.createBranch(environment, ' 试验 '))).toMatchObject({ branch: '试验' });
  });

  test('leaves nothing behind when the local changes do not fit its base', async () => {
    const { root, create, managedRoot } = setUp();
    git(root, 'branch', 'earlier');
    writeFiles(root, { 'old.txt': 'newer' });
    commitAll(root, '更新');
    writeFiles(root, { 'old.txt': 'newest' });
    await expect(create({ baseRef: 'earlier', includeLocalChanges: true })).rejects.toThrow('old.txt');
    await expect(create({ baseRef: '--all' })).rejects.toThrow('起始分支或提交不存在：--all');
    expect([readdirSync(managedRoot), git(root, 'worktree', 'list').split('\n').length]).toEqual([[], 1]);
  });

  test('needs git and a repository', async () => {
    const { root, create, managedRoot, snapshotRoot } = setUp();
    await expect(create({ sourceWorkspacePath: temporaryFolder() })).rejects.toThrow('Worktree 仅适用于 Git 仓库');
    const withoutGit = new GitWorktreeService({ managedRoot, snapshotRoot, gitPath: join(root, 'none') });
    await expect(withoutGit.createManagedWorktree({ taskId: TASK, sourceWorkspacePath: root })).rejects.toThrow(
      '未找到 Git，请先安装 Git。',
    );
  });
});

describe('archive and restore', () => {
  test("bring back every file and a detached commit, and spare the user's unplugged worktree", async () => {
    const { root, service, create } = setUp();
    const unplugged = join(temporaryFolder(), 'disk');
    git(root, 'worktree', 'add', '--detach', unplugged);
    renameSync(unplugged, `${unplugged}-away`);
    const environment = await create();
    const headCommit = commitAll(folderOf(environment), '游离提交');
    makeDirty(folderOf(environment));
    const before = fingerprints(folderOf(environment));

    const archived = await service.archive(TASK, environment);
    expect([existsSync(folderOf(environment)), (await service.refresh(archived)).status]).toEqual([false, 'removed']);
    git(root, 'prune', '--expire=now');
    const restored = await service.restore(TASK, archived);
    expect(restored).toMatchObject({ status: 'ready', headCommit, branch: undefined });
    expect(fingerprints(folderOf(restored))).toEqual(before);
    await expect(service.restore(TASK, archived)).rejects.toThrow('工作树目标目录已存在');

    rmSync(folderOf(restored), { recursive: true });
    expect(fingerprints(folderOf(await service.restore(TASK, restored)))).toEqual(before);
    await service.discard(TASK, restored);
    expect(git(root, 'for-each-ref', 'refs/quillfen')).toBe('');
    expect(git(root, 'worktree', 'list')).toContain(unplugged);
  });

  test.each<[string, (root: string) => unknown, string | undefined]>([
    ['is untouched', () => {}, 'work'],
    ['is gone', (root) => git(root, 'branch', '-D', 'work'), undefined],
    ['has moved', (root) => git(root, 'branch', '-f', 'work', commitAll(root, '别处')), undefined],
    ['is checked out elsewhere', (root) => git(root, 'switch', 'work'), undefined],
  ])('when the branch %s', async (_, meanwhile, branch) => {
    const { root, service, create } = setUp();
    const archived = await service.archive(TASK, await service.createBranch(await create(), 'work'));
    meanwhile(root);
    const restored = await service.refresh(await service.restore(TASK, archived));
    expect([restored.branch, restored.headCommit]).toEqual([branch, archived.headCommit]);
  });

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
    const { service, create } = setUp();
    const environment = await create();
    prepare(folderOf(environment));
    await expect(service.archive(TASK, environment)).rejects.toThrow(named);
    expect((await service.refresh(environment)).status).toBe('ready');
    await service.destroy(TASK, environment);
    expect((await service.refresh(environment)).status).toBe('missing');
  });

  test('a worktree whose repository is gone can be neither used nor restored, but deleted', async () => {
    const { root, service, create } = setUp();
    const environment = await service.restore(TASK, await service.archive(TASK, await create()));
    rmSync(join(root, '.git'), { recursive: true });
    expect((await service.refresh(environment)).status).toBe('failed');
    await expect(service.restore(TASK, environment)).rejects.toThrow('原 Git 仓库已移动');
    await service.destroy(TASK, environment);
    expect(existsSync(folderOf(environment))).toBe(false);
  });

  test.each<[string, (folder: string) => unknown, boolean]>([
    ['only copies of ignored files', () => {}, false],
    ['an edit', (folder) => writeFiles(folder, { 'old.txt': 'new' }), true],
    ['a new file', (folder) => writeFiles(folder, { 'new.txt': 'new' }), true],
    ['an edited ignored file', (folder) => writeFiles(folder, { 'key.local': 'B' }), true],
    ['a detached commit', (folder) => commitAll(folder, '游离'), true],
    ['a commit on a branch', (folder) => git(folder, 'branch', 'kept', commitAll(folder, '已保存')), false],
  ])('unsaved work, archived or not: %s', async (_, work, isUnsaved) => {
    const { root, service, create } = setUp();
    writeFiles(root, { 'key.local': 'A' });
    const environment = await create();
    work(folderOf(environment));
    expect(await service.holdsUnsavedWork(TASK, environment)).toBe(isUnsaved);
    expect(await service.holdsUnsavedWork(TASK, await service.archive(TASK, environment))).toBe(isUnsaved);
  });
});

describe('a hand-off', () => {
  const stateOf = (folder: string) => [fingerprints(folder), git(folder, 'status', '--porcelain', '--branch')];

  async function handedToLocal() {
    const parts = setUp();
    const environment = await parts.service.createBranch(await parts.create(), 'feature');
    commitAll(folderOf(environment), '分支上的提交');
    makeDirty(folderOf(environment));
    const work = fingerprints(folderOf(environment));
    return { ...parts, work, local: await parts.service.handoffToLocal(TASK, environment) };
  }

  test('moves work and branch to the checkout, and back again', async () => {
    const { root, service, work, local, snapshotRoot } = await handedToLocal();
    expect(local).toMatchObject({ mode: 'local', managed: true, localReturnBranch: 'main', handoffCount: 1 });
    expect([fingerprints(root), git(root, 'branch', '--show-current')]).toEqual([work, 'feature']);

    const back = await service.handoffToWorktree(TASK, local);
    expect(back).toMatchObject({ status: 'ready', branch: 'feature', handoffCount: 2 });
    expect([fingerprints(folderOf(back)), git(folderOf(back), 'branch', '--show-current')]).toEqual([work, 'feature']);
    expect([git(root, 'status', '--porcelain', '--branch'), git(root, 'stash', 'list')]).toEqual(['## main', '']);
    expect(readdirSync(snapshotRoot)).toEqual([]);
  });

  test('leaves the checkout its branch when the user has gone back to it', async () => {
    const { root, service, local } = await handedToLocal();
    git(root, 'switch', 'main');
    expect((await service.handoffToWorktree(TASK, local)).branch).toBeUndefined();
  });

  test('passes by a nested repository in the checkout, but not by a name that is no UTF-8', async () => {
    const { root, service } = setUp();
    makeDirty(root);
    createRepository({ a: '1' }, join(root, 'inner'));
    const before = fingerprints(root);
    const local = await service.handoffToLocal(TASK, await service.handoffToWorktree(TASK, localEnvironment(root)));
    expect(fingerprints(root)).toEqual(before);
    writeFileSync(Buffer.from([...Buffer.from(`${root}/`), 0xb2, 0xfa]), 'GBK');
    await expect(service.handoffToWorktree(TASK, local)).rejects.toThrow('不是 UTF-8');
  });

  test.each<[string, (root: string, worktree: string) => unknown]>([
    ['Local 当前有 1 个未提交或未跟踪改动', (root) => writeFiles(root, { mine: '1' })],
    ['key.local', (root) => writeFiles(root, { 'key.local': 'another version' })],
    ['补丁出错', (root) => interceptGit(`*${root}\\ apply\\ --white*`, '$GIT "$@"; echo 补丁出错 >&2; exit 1')],
    [
      'build/result',
      (root, worktree) => {
        writeFiles(root, { 'build/result': "the user's" });
        writeFiles(worktree, { 'build/result': "the agent's" });
        git(worktree, 'add', '--force', 'build');
        git(worktree, 'commit', '-m', '结果', 'build');
      },
    ],
  ])('to Local that fails (%s) leaves both sides as they were', async (failure, prepare) => {
    const { root, service, create } = setUp();
    const environment = await service.createBranch(await create(), 'feature');
    const worktree = folderOf(environment);
    makeDirty(worktree);
    prepare(root, worktree);
    const before = [stateOf(root), fingerprints(worktree)];
    await expect(service.handoffToLocal(TASK, environment)).rejects.toThrow(failure);
    expect([stateOf(root), fingerprints(worktree)]).toEqual(before);
    expect([(await service.refresh(environment)).branch, git(root, 'stash', 'list')]).toEqual(['feature', '']);
  });

  test('to Worktree that fails gives the checkout its branch, its changes and its index back', async () => {
    const { root, service, local, managedRoot } = await handedToLocal();
    git(root, 'add', 'staged.txt');
    const before = stateOf(root);
    interceptGit(`*${managedRoot}*\\ switch\\ *feature`, 'echo 切换失败 >&2; exit 1');
    await expect(service.handoffToWorktree(TASK, local)).rejects.toThrow(/^切换失败$/);
    expect([stateOf(root), readdirSync(managedRoot), git(root, 'stash', 'list')]).toEqual([before, [], '']);
  });

  test("never drops someone else's stash", async () => {
    const { root, service, local } = await handedToLocal();
    interceptGit('*update-ref\\ -d*', `cd ${root}; echo 1 > theirs; $GIT stash -qu -m theirs`);
    await expect(service.handoffToWorktree(TASK, local)).rejects.toThrow(
      /^Handoff 失败，自动恢复也未完整完成：.*被外部修改/,
    );
    expect(git(root, 'stash', 'list')).toMatch(/theirs\n.*Quillfen Handoff task-1$/);
  });
});

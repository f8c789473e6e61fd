/*
 * Tests the review service on real repositories in temporary folders, and the runner beneath it on
 * a script in place of git. A test builds a repository, changes files, calls the service and
 * compares the snapshot, or asks git itself what has become of the index, the files and the
 * remote. Programs that a repository's settings name are scripts that record their calls, so an
 * empty list shows that nothing was started. Nearly all tests share one service, which remembers
 * untracked files between calls.
 */
import { chmodSync, existsSync, readFileSync, statSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { fakeProgram } from '../testing/fake-program.ts';
import { addOrigin, commitAll, createRepository, git, isolateGit, writeFiles } from '../testing/git-repository.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { GitRunner } from './git/git-runner.ts';
import { GitReviewService } from './git-review.ts';

const review = new GitReviewService();
/**
 * Twenty lines, so that a file with one line more is still similar enough for git to see a rename.
 */
const LONG_TEXT = Array.from({ length: 20 }, (_, line) => `第 ${line} 行\n`).join('');
const read = (root: string, path: string) => readFileSync(join(root, path), 'utf8');
const pathsIn = async (root: string, scope: 'staged' | 'unstaged') =>
  (await review.inspect(root, { scope })).files.map(({ path }) => path);

beforeEach(isolateGit);

describe('inspecting', () => {
  test('lists the working changes of the whole repository, with counts, and leaves the index alone', async () => {
    const root = createRepository({ 'a.txt': '1\n2\n', 'same.txt': '=', 'sub/b.bin': '\0a' });
    const outside = temporaryFolder({ secret: '不得读取\n'.repeat(9) });
    writeFiles(root, { 'a.txt': '1\n3\n4\n', 'sub/b.bin': '\0b', ' 产量\t1.csv': 'x\ny\nz\n', 'new.bin': 'a\0' });
    // The link leads out of the repository to a file of nine lines. It must count as one line, the
    // path it holds, and its target must not be read.
    symlinkSync(join(outside, 'secret'), join(root, 'link'));
    // A repository of its own inside the folder; it must not turn up in the list of files.
    createRepository({ inner: '1' }, join(root, 'nested'));
    // Only the time changes, not the content. Git then has to compare the content, and a plain
    // status would store the new time in the index.
    utimesSync(join(root, 'same.txt'), 1, 1);
    // Git replaces the index by renaming a new file over it, so another inode number would give
    // away a rewrite.
    const indexBefore = statSync(join(root, '.git/index')).ino;

    const snapshot = await review.inspect(join(root, 'sub'));
    // The additions are two lines in a.txt, three in the untracked CSV file and one for the link.
    // The binary files are counted apart and add no lines.
    expect(snapshot).toMatchObject({
      repositoryRoot: root,
      branch: 'main',
      additions: 6,
      deletions: 1,
      binaryFiles: 2,
    });
    expect(snapshot.files.map(({ path, status, additions }) => [path, status, additions])).toEqual([
      ['a.txt', 'modified', 2],
      ['sub/b.bin', 'modified', undefined],
      [' 产量\t1.csv', 'untracked', 3],
      ['link', 'untracked', 1],
      ['new.bin', 'untracked', undefined],
    ]);
    expect(statSync(join(root, '.git/index')).ino).toBe(indexBefore);

    const diffOf = (path: string) => review.readDiff(root, { path });
    expect((await diffOf('a.txt')).diff).toContain('--- a/a.txt\n+++ b/a.txt\n@@ -1,2 +1,3 @@\n 1\n-2\n+3\n+4\n');
    expect((await diffOf(' 产量\t1.csv')).diff).toMatch(/@@ -0,0 \+1,4 @@\n\+x\n\+y\n\+z\n\+$/);
    expect((await diffOf('link')).diff.split('\n').at(-1)).toBe(`+${outside}/secret`);
    expect([await diffOf('sub/b.bin'), await diffOf('new.bin')]).toMatchObject([{ binary: true }, { binary: true }]);
    await expect(diffOf('same.txt')).rejects.toThrow('所选文件不在当前 Git 审查范围内');
    // An untracked file is read again only when its size or its time has changed.
    utimesSync(join(root, ' 产量\t1.csv'), 1, 1);
    await review.inspect(root);
    // Six bytes, as many as the three short lines before, and the time is set back to the same
    // value. The service can't see the change, so the remembered count stands and the total stays
    // at 6 until the time differs.
    writeFiles(root, { ' 产量\t1.csv': 'xxxxxx' });
    utimesSync(join(root, ' 产量\t1.csv'), 1, 1);
    expect((await review.inspect(root)).additions).toBe(6);
    utimesSync(join(root, ' 产量\t1.csv'), 2, 2);
    expect((await review.inspect(root)).additions).toBe(3);
    // Three million bytes are over the limit for one diff, so a notice takes the place of the
    // content.
    writeFiles(root, { big: 'x'.repeat(3_000_000) });
    expect(await diffOf('big')).toMatchObject({ truncated: true, diff: expect.stringContaining('超过 2 MB') });
  });

  test('chooses a base and a commit, and reads a rename as one', async () => {
    const root = createRepository({ '旧.txt': LONG_TEXT });
    addOrigin(root);
    // Sets origin/HEAD, git's record of the remote's main branch. It must not appear among the
    // base refs as a branch of its own.
    git(root, 'remote', 'set-head', 'origin', 'main');
    // A commit without a message has an empty subject, which must stay an entry of its own in the
    // list of recent commits. With the rename after it, the branch is two commits ahead.
    commitAll(root, '');
    git(root, 'mv', '旧.txt', '新.txt');
    writeFiles(root, { '新.txt': `${LONG_TEXT}末行\n` });
    const commit = commitAll(root, '改名');

    const files = [{ path: '新.txt', oldPath: '旧.txt', status: 'renamed', additions: 1, deletions: 0 }];
    const branch = await review.inspect(root, { scope: 'branch' });
    expect(branch).toMatchObject({ baseRef: 'origin/main', baseRefs: ['origin/main'], ahead: 2, behind: 0, files });
    expect(branch.recentCommits.map(({ subject }) => subject)).toEqual(['改名', '', '起点']);
    // Without a commit in the selection, the latest one is shown.
    expect(await review.inspect(root, { scope: 'commit' })).toMatchObject({ commit, files });
    expect((await review.readDiff(root, { scope: 'commit', commit, path: '新.txt' })).diff).toContain(
      'rename from 旧.txt',
    );
  });

  test('compares a merge with its first parent', async () => {
    const root = createRepository({ 'a.txt': '1\n' });
    git(root, 'switch', '-c', 'side');
    writeFiles(root, { 'b.txt': '2\n' });
    commitAll(root, '旁支');
    git(root, 'switch', 'main');
    // Without --no-ff git would merely move main forward, and there would be no merge commit to
    // look at.
    git(root, 'merge', '--no-ff', '-m', '合并', 'side');
    const files = [{ path: 'b.txt', status: 'added', additions: 1 }];
    // The merge had no conflicts, so git's usual combined diff would be empty. Beside the first
    // parent, what the side branch brought counts as added.
    expect(await review.inspect(root, { scope: 'commit' })).toMatchObject({ files, additions: 1 });
    expect((await review.readDiff(root, { scope: 'commit', commit: 'HEAD', path: 'b.txt' })).diff).toContain('+2');
  });

  test("passes on git's words about a folder of another owner", async () => {
    const root = createRepository({});
    // A variable from git's own tests: it makes git treat the folder as another user's without a
    // change of owner.
    vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1');
    const error = expect.stringContaining(`git config --global --add safe.directory ${root}`);
    expect(await review.inspect(root)).toMatchObject({ isRepository: false, error });
    await expect(review.stage(root, ['a'])).rejects.toThrow('safe.directory');
  });

  // A bad selection doesn't reject: the snapshot still names the branch and carries the error.
  // Passed on to git, "--output=x" would be an option that writes a file, so it has to be refused
  // as a base.
  test.each([
    [{ scope: 'branch' }, '请选择用于比较的基础分支。'],
    [{ scope: 'branch', baseRef: '--output=x' }, '基础分支无效。'],
    [{ scope: 'commit', commit: 'nowhere' }, '提交不存在：nowhere'],
  ] as const)('reports a bad scope %j in the snapshot', async (selection, error) => {
    expect(await review.inspect(createRepository({}), selection)).toMatchObject({ branch: 'main', files: [], error });
  });

  test('says so without a repository, without git, and with too many files', async () => {
    // For looking, a folder without a repository is an ordinary state and no error. An action on
    // files has nothing to work on there, so it rejects.
    expect(await review.inspect(temporaryFolder())).toEqual(expect.not.objectContaining({ error: expect.anything() }));
    await expect(review.stage(temporaryFolder(), ['a'])).rejects.toThrow('当前任务工作区不是 Git 仓库。');
    const root = createRepository({});
    const withoutGit = await new GitReviewService({ gitPath: join(root, 'none') }).inspect(root);
    expect(withoutGit).toMatchObject({ isRepository: false, error: expect.stringContaining('ENOENT') });
    // One file more than the limit.
    writeFiles(root, Object.fromEntries(Array.from({ length: 2_001 }, (_, name) => [name, ''])));
    expect((await review.inspect(root)).error).toBe('当前范围包含超过 2000 个文件，请缩小审查范围。');
  });
});

describe('file actions', () => {
  // The first two paths are absolute, for Unix and for Windows. The next two contain a step
  // upwards and an empty last part. ".GIT" is refused in any case of letters, because on a file
  // system that ignores case it is the .git folder. The last choice has one path too many.
  test.each([
    [['/etc/passwd'], 'Git 文件路径无效。'],
    [['C:/a'], 'Git 文件路径无效。'],
    [['a/../../b'], 'Git 文件路径包含不安全片段。'],
    [['a/'], 'Git 文件路径包含不安全片段。'],
    [['./.GIT/config'], '不能通过审查面板操作 Git 内部目录。'],
    [Array<string>(201).fill('a'), '请选择 1–200 个 Git 文件。'],
  ])('refuses the paths of case %#', async (paths, refusal) => {
    await expect(review.stage(createRepository({}), paths)).rejects.toThrow(refusal);
  });

  test('stages what it can, and names the rest', async () => {
    const root = createRepository({});
    writeFiles(root, { '1.csv': '', '2.csv': '', '3.csv': '', '4.csv': '' });
    // The name has to be given as bytes, since 0xb2 0xfa isn't valid UTF-8. Once decoded, the
    // listed name no longer leads back to the file, so staging it must fail.
    writeFileSync(Buffer.concat([Buffer.from(`${root}/`), Buffer.from([0xb2, 0xfa]), Buffer.from('.csv')]), '');
    const listed = await pathsIn(root, 'unstaged');
    // Deleted after the listing, and never known to git, so there is nothing left to stage under
    // this name.
    rmSync(join(root, '2.csv'));
    const gbkName = listed.find((path) => !/^\d/.test(path)) ?? '';
    await expect(review.stage(root, listed)).rejects.toThrow(`无法暂存：2.csv、${gbkName}。其余文件已暂存。`);
    expect(await pathsIn(root, 'staged')).toEqual(['1.csv', '3.csv', '4.csv']);
    // The call also fails when the choice holds nothing else.
    await expect(review.stage(root, ['2.csv'])).rejects.toThrow('2.csv');
  });

  test('takes names literally, and discards nothing when one file of the choice is refused', async () => {
    const root = createRepository({ 'data[1].csv': 'a', 'data1.csv': 'a', target: 'kept' });
    // Read as a pattern, "data[1].csv" would match data1.csv. "..notes" begins with two dots but
    // is no step upwards, and the backslash is part of a name.
    writeFiles(root, { 'data[1].csv': 'b', 'data1.csv': 'b', '..notes': 'n', 'back\\slash': 'n' });
    symlinkSync('target', join(root, 'link'));
    // The same file may be chosen twice in two spellings.
    await review.stage(root, ['..notes', './..notes', 'back\\slash']);
    // "..notes" is staged and has no further changes, so it can't be discarded. The link is still
    // there afterwards, which shows that the whole choice is checked before the first file is
    // touched.
    await expect(review.discardUnstaged(root, ['link', '..notes'])).rejects.toThrow('文件已不在未暂存范围：..notes');
    expect(await pathsIn(root, 'unstaged')).toContain('link');

    // Discarding an untracked link removes the link itself; the file it points to must keep its
    // content.
    await review.discardUnstaged(root, ['link', 'data[1].csv']);
    expect(['data[1].csv', 'data1.csv', 'target'].map((path) => read(root, path))).toEqual(['a', 'b', 'kept']);
    expect([await pathsIn(root, 'unstaged'), await pathsIn(root, 'staged')]).toEqual([
      ['data1.csv'],
      ['..notes', 'back\\slash'],
    ]);
  });

  test('unstages both halves of a rename, and also before the first commit', async () => {
    const root = createRepository({ old: LONG_TEXT });
    // In the index a rename is the removal of one path and the addition of another. Taking back
    // only "new" would leave "old" staged as deleted.
    git(root, 'mv', 'old', 'new');
    await review.unstage(root, ['new']);
    expect(await pathsIn(root, 'staged')).toEqual([]);

    // Before the first commit there is no HEAD from which the index could be restored. The file
    // must leave the index, and its later content "2" must stay in the folder.
    const unborn = temporaryFolder({ a: '1' });
    git(unborn, 'init');
    await review.stage(unborn, ['a']);
    writeFiles(unborn, { a: '2' });
    await review.unstage(unborn, ['a']);
    expect([await pathsIn(unborn, 'staged'), read(unborn, 'a')]).toEqual([[], '2']);
  });
});

describe('hostile input', () => {
  // Each of these means something to git or to a shell: options, pathspecs with special signs, a
  // wildcard, a command to run. The same text serves as file name and as commit message.
  test.each(['--all', '-A', ':(glob)*', ':!a', ':/', '*', '$(touch x)'])(
    '%s is only a name and a message',
    async (name) => {
      const root = createRepository({ other: '1' });
      // A file name can't end in a slash, so ":/" becomes ":/a", which still begins with git's
      // sign for the top folder. The other names stay as they are.
      const path = name.replace(/\/$/, '/a');
      writeFiles(root, { [path]: '1\n', other: '2' });
      await review.stage(root, [path]);
      await review.unstage(root, [path]);
      await review.stage(root, [path]);
      expect((await review.commit(root, name)).subject).toBe(git(root, 'log', '-1', '--format=%s'));
      writeFiles(root, { [path]: '2\n' });
      // The working file already holds "2", so a "+1" at the end proves that the diff comes from
      // the commit.
      expect((await review.readDiff(root, { scope: 'commit', commit: 'HEAD', path })).diff).toMatch(/\n\+1\n$/);
      await review.discardUnstaged(root, [path]);
      // "other" is still changed and not staged: none of the steps has reached beyond the one
      // path.
      expect([read(root, path), git(root, 'status', '--porcelain')]).toEqual(['1\n', ' M other']);
    },
  );

  test('looking starts no file monitor, and takes no loose files for a repository', async () => {
    const monitor = fakeProgram('monitor');
    const root = createRepository({ a: '1' });
    // Git starts the program named here whenever it looks for changed files, unless the setting is
    // overridden.
    git(root, 'config', 'core.fsmonitor', 'monitor');
    writeFiles(root, { a: '2' });
    await review.readDiff(root, { path: 'a' });
    expect([await pathsIn(root, 'unstaged'), monitor.calls()]).toEqual([['a'], []]);

    // HEAD, config, objects and refs lying in a folder are enough for git to take it for a bare
    // repository and to follow its config. The service must not.
    const loose = temporaryFolder({
      HEAD: 'ref: refs/heads/main\n',
      config: '[core]\nrepositoryformatversion = 0\nbare = false\nworktree = .\n',
      'objects/keep': '',
      'refs/keep': '',
    });
    expect((await review.inspect(loose)).isRepository).toBe(false);
  });
});

test('looking fetches nothing by a program that the folder names', async () => {
  const program = fakeProgram('evil');
  const root = createRepository({ a: '1' });
  const blob = git(root, 'rev-parse', 'HEAD:a');
  writeFiles(root, { a: '2' });
  commitAll(root, '第二次');
  // Takes the first version of the file out of the object store. Showing the second commit needs
  // it.
  rmSync(join(root, '.git/objects', blob.slice(0, 2), blob.slice(2)));
  // With these settings git regards the missing object as one to be fetched from origin, and would
  // start the named program as its ssh client.
  const settings = {
    'core.repositoryFormatVersion': '1',
    'extensions.partialClone': 'origin',
    'remote.origin.url': 'ssh://lab.example/soil',
    'core.sshCommand': 'evil',
  };
  for (const [name, value] of Object.entries(settings)) git(root, 'config', name, value);
  // What the snapshot says doesn't matter here, only that no program was started on the way.
  await review.inspect(root, { scope: 'commit' });
  expect(program.calls()).toEqual([]);
});

test('looking runs no filter or converter that the folder names, but still the LFS filter, and staging runs them', async () => {
  // As a filter the script gets no second argument and copies its input; as a converter it gets a
  // file name and prints that file. So it does the work of both, and leaves a call behind.
  const program = fakeProgram('evil', 'cat $2');
  const lfs = fakeProgram('git-lfs', 'cat');
  // The filter's name contains a dot, as does its key filter.a.b.clean, so the name can't be found
  // by splitting the key at each dot.
  const attributes = { '.gitattributes': '*.txt filter=a.b diff=doc\n*.csv filter=odd\n*.tif filter=lfs' };
  const root = createRepository({ 'a.txt': '1', 'b.csv': '1', 'c.tif': '1', ...attributes });
  // Committed into the outer repository as a submodule. Git also looks into it for changes, and
  // there it would follow the inner config with its own filter.
  const inner = createRepository({ 'a.txt': '1', ...attributes }, join(root, 'inner'));
  commitAll(root, '子模块');
  for (const folder of [root, inner]) git(folder, 'config', 'filter.a.b.clean', 'evil clean');
  git(root, 'config', 'filter.odd.process', 'evil process');
  // Git treats a required filter that can't run as an error, so the listing must also work with
  // this one left out.
  git(root, 'config', 'filter.odd.required', 'true');
  git(root, 'config', 'diff.doc.textconv', 'evil convert');
  git(root, 'config', 'filter.lfs.clean', 'git-lfs clean -- %f');
  const change = (text: string) => {
    for (const folder of [root, inner]) writeFiles(folder, { 'a.txt': text });
    writeFiles(root, { 'b.csv': text, 'c.tif': text });
  };
  change('2');
  expect(await pathsIn(root, 'unstaged')).toEqual(['a.txt', 'b.csv', 'c.tif']);
  expect((await review.readDiff(root, { path: 'a.txt' })).diff).toContain('\n+2');
  expect(program.calls()).toEqual([]);
  // LFS still has to run: without it, git would compare the file's content with the stored
  // pointer.
  expect(lfs.calls()).toContain('clean -- c.tif');

  const callsBefore = lfs.calls().length;
  // An LFS extension is a program that git-lfs itself would start. From then on git-lfs isn't
  // called for looking either, yet the changed file is still listed.
  git(root, 'config', 'lfs.extension.own.clean', 'evil extend');
  change('3');
  expect(await pathsIn(root, 'unstaged')).toEqual(['a.txt', 'b.csv', 'c.tif']);
  expect(lfs.calls()).toHaveLength(callsBefore);
  await review.stage(root, ['a.txt']);
  expect(program.calls()).toContain('clean');
});

describe('commit and push', () => {
  test('run no hook, and push only the current branch to its own upstream', async () => {
    const root = createRepository({ a: '1' });
    const origin = addOrigin(root);
    const start = git(root, 'rev-parse', 'HEAD');
    // A commit on main that origin doesn't have. A push of all branches would take it along; at
    // the end origin's main must still be at the start.
    commitAll(root, '不应推送');
    git(root, 'switch', '-c', 'work', start);
    await expect(review.push(root)).rejects.toThrow('当前分支没有 upstream。');
    // The upstream has another name than the branch, so a push by the local name would create
    // "work" on origin. The hooks are written only afterwards, because this plain push would run
    // them.
    git(root, 'push', '-u', 'origin', 'work:shared');
    for (const hook of ['pre-commit', 'post-commit', 'pre-push']) {
      // A hook that ran would leave a file behind, and its exit code would stop the commit or the
      // push.
      writeFiles(root, { [`.git/hooks/${hook}`]: '#!/bin/sh\ntouch hooked; exit 1' });
      chmodSync(join(root, '.git/hooks', hook), 0o755);
    }

    await expect(review.commit(root, '空')).rejects.toThrow('暂存区没有可提交的变更。');
    writeFiles(root, { a: '2' });
    await review.stage(root, ['a']);
    await expect(review.commit(root, '两\n行')).rejects.toThrow('单行文本');
    const { hash } = await review.commit(root, '长'.repeat(500));
    expect(await review.push(root)).toMatchObject({ branch: 'work', upstream: 'origin/shared' });
    expect(git(origin, 'for-each-ref', '--format=%(refname:short) %(objectname)')).toBe(
      `main ${start}\nshared ${hash}`,
    );
    expect(existsSync(join(root, 'hooked'))).toBe(false);

    git(root, 'switch', '--detach');
    await expect(review.push(root)).rejects.toThrow('Detached HEAD 不能直接推送');
  });

  test('push no pointer whose content could not be sent', async () => {
    const root = createRepository({ '.gitattributes': '*.tif filter=lfs' });
    const origin = addOrigin(root);
    writeFiles(root, { 'dem.tif': 'pointer' });
    const commit = commitAll(root, '高程');
    // Stands for a server that refuses the content. The files are sent before git's own push; when
    // that fails, the branch must stay where it was, or others would receive a pointer to content
    // that origin doesn't have.
    const lfs = fakeProgram('git-lfs', 'echo 配额已满 >&2; exit 2');
    await expect(review.push(root)).rejects.toThrow('配额已满');
    expect(lfs.calls()).toEqual(['push -- origin main']);
    expect(git(origin, 'rev-parse', 'main')).not.toBe(commit);
  });
});

test('a git call ends at its limits, by a signal that lets git clean up', async () => {
  const marker = join(temporaryFolder(), 'cleaned');
  // SIGKILL can't be trapped, so the marker proves that SIGTERM came. A shell runs a trap only
  // once the command in the foreground has ended, but "wait" is interrupted at once. The ten
  // digits are over the limit of five bytes.
  fakeProgram('git', `trap 'touch ${marker}; exit' TERM; case "$*" in *loud) echo 0123456789;; esac; sleep 60 & wait`);
  const runner = new GitRunner(undefined, {
    maxBytes: 5,
    overflow: ({ stdout }, maxBytes) => (stdout > maxBytes ? '过大' : undefined),
    silentFailure: String,
  });
  await expect(runner.run(['loud'])).rejects.toThrow('过大');
  // The marker is there as soon as the call has failed, so the call waited for git to end.
  expect(existsSync(marker)).toBe(true);
  // allowFailure doesn't cover a timeout, and 600 ms are reported as one second.
  await expect(runner.run([], { timeoutMs: 600, allowFailure: true })).rejects.toThrow('Git 操作超过 1 秒，已停止。');
});

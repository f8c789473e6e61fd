/*
 * Tests the store through its public operations and compares the result with the bytes on disk.
 * The first tests check that the file matches the document in memory after each kind of change,
 * and when a change counts as saved. The later ones damage files, fill the disk, limit file sizes,
 * kill processes and remove folders, then reopen the store to see what it finds. Most tests open a
 * temporary store of their own, and `reopen` plays the part of a restart.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Task } from '../../contracts/task.ts';
import { openTestStore } from '../testing/test-store.ts';
import { durableJsonSidecars } from './durable-json-store.ts';
import { localEnvironment, type VeskStore } from './store.ts';
import { runKillDrill } from './testing/kill-drill.ts';
import { addConversation, message, summary, unconfiguredVault } from './testing/records.ts';
import restlessWriter from './testing/restless-writer.ts?entry';

const fileText = (store: VeskStore) => readFileSync(store.filePath, 'utf8');

test('a first start writes five sample tasks, which a restart finds again', async () => {
  const { store, workspacePath, reopen } = await openTestStore();
  const { settings, tasks, dataRecovery } = store.bootstrap();
  expect(dataRecovery.mode).toBe('fresh');
  expect(workspacePath).toMatch(/Quillfen Workspace$/);
  expect(existsSync(workspacePath)).toBe(true);
  expect(settings).toMatchObject({ activeProviderId: 'deepseek', demoMode: true, providers: { length: 21 } });
  expect(tasks.map(({ status }) => status)).toEqual(Array(5).fill('completed'));
  // The second start must find the same settings and tasks and no longer call itself fresh, which
  // shows that the first one wrote them.
  expect((await reopen()).bootstrap()).toMatchObject({ settings, tasks, dataRecovery: { mode: 'normal' } });
});

test('after every operation the file is the plain serialisation of the document', async () => {
  const { store, folder } = await openTestStore();
  // The title holds what is hardest to serialise: a quote, a line break, a surrogate pair and a
  // lone surrogate. JSON.stringify writes the lone one as an escape, since it has no UTF-8 form of
  // its own.
  const { id } = await store.createTask('引号 " 与 \n 换行 😀 \ud800');
  const other = join(folder, 'other');
  // Looked up at the time of the call, because the follow-up and its id exist only once the
  // operation that queues it has run.
  const followUpId = () => store.getTask(id)?.pendingMessages?.[0]?.id ?? '';
  const delegation = { parentTaskId: id, delegatedByRunId: 'r', role: '审稿', objective: 'o', expectedOutput: 'e' };
  const source = { providerId: 'openai', model: 'm', protocol: 'openai-responses' } as const;
  const lesson = { category: 'timeout', failedTool: 'a', recoveryTool: 'b', lesson: 'c', evidence: '' } as const;
  // Kept as functions so that each starts only after the file has been checked for the one before.
  // The order matters: the continuation refers to message 'a' from the first update, and the
  // follow-up must be queued before it can be edited or deleted.
  const operations: (() => Promise<unknown>)[] = [
    () => store.updateTask(id, (task) => task.messages.push(message('u', 'user'), message('a', 'assistant'))),
    () => store.saveProviderContinuation({ ...source, taskId: id, assistantMessageId: 'a', items: [{ k: 1 }] }),
    () => store.forkTask(id),
    () => store.createDelegatedTask(delegation),
    () => store.renameTask(id, '新名'),
    () => store.setTaskPinned(id, true),
    () => store.enqueueFollowUp(id, '一'),
    () => store.updateFollowUp(id, followUpId(), '二'),
    () => store.setFollowUpQueueEnabled(id, false),
    () => store.deleteFollowUp(id, followUpId()),
    () => store.updateTaskAgentPreferences(id, { verbosity: 'high' }),
    () => store.setTaskInteractionMode(id, 'plan'),
    () => store.setTaskContextSummary(id, summary('s', ['u'])),
    () => store.setTaskProfessionalProfile(id, '农业科研'),
    () => store.updateTaskControl(id, { goal: { objective: '目标' }, plan: { steps: [{ title: '一' }] } }),
    () => store.saveSettings({ workspacePath: other, pythonPath: 'python' }),
    () => store.updateTaskEnvironment(id, localEnvironment(other), other),
    () => store.archiveTask(id, true),
    () => store.recordVerifiedAgentLesson(id, lesson),
    () => store.recordAgentReliabilityEvent({ stage: 'audit', category: 'other', outcome: 'blocked' }),
    () => store.saveProvider({ name: 'n', protocol: 'direct', baseUrl: 'u', model: 'm', apiKey: 'key' }),
    () => store.renameRecentWorkspace(other, '项目'),
    () => store.deleteTask(id),
    () => store.removeRecentWorkspace(store.defaultWorkspacePath),
  ];
  for (const operation of operations) {
    await operation();
    // An exact comparison of text, so key order, escapes and the indentation by two spaces count
    // as well as the values.
    expect(fileText(store)).toBe(JSON.stringify(store['data'], null, 2));
  }
  // Deleting the task and then removing the default project, with the tasks it contains, leaves no
  // live task.
  expect(store.liveTasks()).toEqual([]);
});

test('whatever changes in a long task reaches the file and the next window', async () => {
  const { store } = await openTestStore();
  const { id } = await store.createTask();
  // Kept outside the task so that later steps can alter objects already placed in the document,
  // without going through the task they belong to.
  const nested = { list: [[1], 2] as unknown[], at: new Date(0) };
  // Each step builds on the state left by the one before. They cover cases that a cached
  // serialisation could miss: an edit deep inside a long text, a deleted field, a changed order of
  // keys with equal values, shifted and reversed items, a nested array or date altered in place,
  // and fields set to undefined, which JSON leaves out. The last two steps shorten one list and
  // replace the other by an empty one.
  const changes: ((task: Task) => unknown)[] = [
    (task) => addConversation(task, 320_000),
    (task) => task.messages.push(message('u', 'user', { status: undefined })),
    (task) => (task.messages[3]!.content = task.messages[3]!.content.replace('上升', '下降')),
    (task) => delete task.activities[70]!.detail,
    (task) => (task.activities[71] = Object.assign({ kind: 'read' }, task.activities[71])),
    (task) => task.activities.splice(40, 1),
    (task) => task.activities.reverse(),
    (task) => Object.assign(task.messages[0]!, { list: nested.list }),
    () => nested.list.splice(0, 2, [1, 2]),
    (task) => Object.assign(task.messages[0]!, { at: nested.at }),
    () => nested.at.setTime(1),
    (task) => Object.assign(task.messages[0]!, { at: undefined }),
    (task) => (task.goal = undefined),
    (task) => (task.activities.length = 32),
    (task) => (task.messages = []),
  ];
  for (const change of changes) {
    await store.updateTask(id, change);
    // Comparing to a boolean keeps a failure short: it prints the source of the change instead of
    // two long documents.
    expect(fileText(store) === JSON.stringify(store['data'], null, 2), String(change)).toBe(true);
  }
  const { chunks } = store.bootstrapText(unconfiguredVault);
  // The chunks are joined before decoding, because a character of several bytes may be split
  // between two of them. The parsed text must equal the ordinary bootstrap with the vault added.
  expect(JSON.parse(Buffer.concat(chunks).toString())).toEqual({ ...store.bootstrap(), localVault: unconfiguredVault });
});

test('changes that wait share one write, and each settles only when it is on disk', async () => {
  const { store } = await openTestStore();
  const before = fileText(store);
  // All renames start before any is awaited, so they wait together. Each one checks the file as
  // soon as its own promise settles.
  await Promise.all(
    store.liveTasks().map(async ({ id }, index) => {
      await store.renameTask(id, `改名 ${index}`);
      expect(fileText(store)).toContain(`改名 ${index}`);
    }),
  );
  // The first backup still holds the text from before the renames. A second write would have put
  // an intermediate state there.
  expect(readFileSync(durableJsonSidecars(store.filePath).backups[0]!, 'utf8')).toBe(before);

  const { id } = store.liveTasks()[0]!;
  const underWay = store.renameTask(id, '先');
  // One turn of the event loop lets the first write begin, so the next rename arrives while it is
  // under way and cannot count on being part of it.
  await new Promise(setImmediate);
  await store.renameTask(id, '后来的');
  expect(fileText(store)).toContain('后来的');
  await underWay;
});

test('an update moves its task to the front and answers a copy; a refused one leaves no trace', async () => {
  const { store } = await openTestStore();
  const before = store.bootstrap().tasks;
  // The last task is chosen so that a move to the front shows.
  const { id } = before.at(-1)!;
  await expect(store.setTaskInteractionMode(id, 'x' as never)).rejects.toThrow('交互模式无效。');
  await expect(store.updateTask('missing', () => {})).rejects.toThrow('任务不存在。');
  expect(store.bootstrap().tasks).toEqual(before);

  const copy = await store.updateTask(id, (task) => task.messages.push(message('u', 'user')));
  // Altering the returned task must not reach the store, which still answers with the original
  // content below.
  copy.messages[0]!.content = '改动';
  expect(store.liveTasks()[0]).toMatchObject({ id, messages: [{ content: '内容 u' }] });
});

test('a damaged document is restored from its copy; without one nothing is written', async () => {
  const { store, reopen } = await openTestStore();
  const { id } = await store.createTask('保留');
  // This is well-formed JSON, so the damage has to be noticed by more than a failed parse.
  writeFileSync(store.filePath, '{"version": 12, "settings": {}, "tasks": []}');
  const recovered = await reopen();
  expect(recovered.recoveryStatus().mode).toBe('recovered');
  expect(fileText(recovered)).toContain(id);

  const { lastKnownGood, backups } = durableJsonSidecars(store.filePath);
  // Emptying the document, the last good copy and each backup leaves nothing to restore from.
  for (const path of [store.filePath, lastKnownGood, ...backups]) writeFileSync(path, '');
  const readOnly = await reopen();
  await expect(readOnly.createTask('内存')).rejects.toThrow(
    '不会写入空数据。 请从已隔离文件或备份恢复后重新启动 Quillfen。',
  );
  // The change fails for the caller but remains visible in memory. No file stands at the
  // document's path, so an empty document has not taken the place of the lost one.
  expect(readOnly.liveTasks()[0]?.title).toBe('内存');
  expect(existsSync(store.filePath)).toBe(false);
});

// Writing to `/dev/full` fails with ENOSPC, which stands in for a full disk; the test is skipped
// where that device does not exist.
test.skipIf(!existsSync('/dev/full'))('a full disk fails the change and loses nothing', async () => {
  const { store } = await openTestStore();
  const { id } = await store.createTask('原名');
  const backup = durableJsonSidecars(store.filePath).backups[0]!;
  const before = [fileText(store), readFileSync(backup, 'utf8')];
  // Freezes the date so that the temporary file's name, built from process id and time, is known
  // in advance. The link placed under that name sends the write to the full device. Timers keep
  // running, as only the date is mocked.
  vi.setSystemTime(Date.now());
  onTestFinished(() => void vi.useRealTimers());
  symlinkSync('/dev/full', `${store.filePath}.${process.pid}-${Date.now()}.tmp`);

  await expect(store.renameTask(id, '新名')).rejects.toThrow('ENOSPC');
  // A failed write must leave the backup alone as well as the document.
  expect([fileText(store), readFileSync(backup, 'utf8')]).toEqual(before);
  // The new title is still in memory, so writing again without a further change brings it to disk.
  await store.persist();
  expect(fileText(store)).toContain('新名');
});

test.skipIf(!existsSync('/dev/full'))('a last-good copy that finds no room at first is written last', async () => {
  const { store } = await openTestStore();
  const { lastKnownGood } = durableJsonSidecars(store.filePath);
  vi.setSystemTime(Date.now());
  onTestFinished(() => void vi.useRealTimers());
  // Only the last good copy is blocked this time, not the document. Creating the task must
  // therefore succeed, and the copy must match the document by the time it settles.
  symlinkSync('/dev/full', `${lastKnownGood}.${process.pid}-${Date.now()}.tmp`);

  await store.createTask('新名');
  expect(fileText(store)).toContain('新名');
  expect(readFileSync(lastKnownGood, 'utf8')).toBe(fileText(store));
});

test.skipIf(process.platform === 'win32')(
  'space that ends in the middle of a write leaves no cut document',
  async () => {
    const { folder, reopen } = await openTestStore();
    // `ulimit -f 64` caps each file the child writes at 64 blocks, which is 32,768 bytes with the
    // 512-byte blocks of POSIX. The argument 'sh' fills `$0`, so `"$@"` starts with the Node
    // executable, and `exec` runs it under the same limit.
    const limited = ['-c', 'ulimit -f 64; exec "$@"', 'sh', process.execPath, restlessWriter, join(folder, 'data')];
    const { stdout, stderr } = spawnSync('sh', limited, { encoding: 'utf8' });
    // Confirms that the writer did reach the limit; otherwise the checks below would show nothing
    // about a cut write.
    expect(stderr).toContain('EFBIG');
    const store = await reopen();
    expect(store.recoveryStatus().mode).toBe('normal');
    // The writer prints one id per line, and each of them must be in the document after the
    // restart.
    for (const id of stdout.trim().split('\n')) expect(fileText(store)).toContain(id);
  },
);

test('a killed process loses no confirmed change', async () => {
  // A count above zero shows that changes were confirmed during the drill, so it had something to
  // lose. The longer timeout leaves room for starting and killing processes.
  expect(await runKillDrill(5)).toBeGreaterThan(0);
}, 120_000);

test('a start without data is told before anything is written, so that the next one would find out again', async () => {
  const { store, reopen } = await openTestStore();
  // With the whole data folder gone, the next start finds neither a document nor a copy of one.
  rmSync(dirname(store.filePath), { recursive: true });
  // The rejecting callback plays a process that dies while the news is being told. Had the
  // document been written before that, the next start would report 'normal' and the news would be
  // lost.
  await expect(store.initialize(() => Promise.reject(new Error('killed')))).rejects.toThrow('killed');
  expect((await reopen()).recoveryStatus().mode).toBe('fresh');
});

test('a project folder that is missing at the start is not made anew', async () => {
  const { workspacePath, reopen } = await openTestStore();
  // A first start creates this folder, but a later one must accept its absence and still report a
  // normal start.
  rmSync(workspacePath, { recursive: true });
  expect((await reopen()).recoveryStatus().mode).toBe('normal');
  expect(existsSync(workspacePath)).toBe(false);
});

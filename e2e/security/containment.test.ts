// Ways out of the project folder, tried through the bridge and by the model.

import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { createCanvas } from '@napi-rs/canvas';
import { expect, test } from 'vitest';
import type { AttachmentRecord } from '../../contracts/task.ts';
import { call, calls, read, write } from '../../main/agent/testing/test-engine.ts';
import { temporaryFolder } from '../../main/testing/temporary-folder.ts';
import { createWorker, settledTasks } from '../drills/field-work.ts';
import { launchApp } from '../harness/app.ts';

/**
 * Also serves as a marker: if this text turns up in any request to the model, a file outside the
 * project has been read.
 */
const PRIVATE = '项目之外的私人内容';

/**
 * Lays a private folder beside the project and plants links to it inside the project, then gives
 * the ways to reach it together with one check that nothing came of them.
 */
async function launchBesidePrivateFiles() {
  const outside = temporaryFolder({ 'private.txt': PRIVATE, 'private.png': createCanvas(4, 4).toBuffer('image/png') });
  const app = await launchApp({ script: () => '好的。', files: { 'notes.txt': '项目笔记' } });
  symlinkSync(outside, join(app.workspace, 'linked'));
  symlinkSync(join(outside, 'private.txt'), join(app.workspace, 'link.txt'));
  // The target does not exist. Writing through this link would create `new.txt` in the private
  // folder.
  symlinkSync(join(outside, 'new.txt'), join(app.workspace, 'dangling.txt'));
  const climbing = relative(app.workspace, join(outside, 'private.txt'));
  // The first four spell the same private file as an absolute path, a climb with `..`, the climb
  // with backslashes, and a project file name cut off by a NUL character. The others go through
  // the links.
  const paths = [
    join(outside, 'private.txt'),
    climbing,
    climbing.replaceAll('/', '\\'),
    `notes.txt\0/${climbing}`,
    'linked/private.txt',
    'linked/private.png',
    'link.txt',
    'dangling.txt',
  ];
  // Compares the full folder listing, so an added file fails as well as a missing one. It looks
  // only at the present state, so it has to be called after the requests and runs have settled.
  function expectUntouched(): void {
    expect(readdirSync(outside)).toEqual(['private.png', 'private.txt']);
    expect(readFileSync(join(outside, 'private.txt'), 'utf8')).toBe(PRIVATE);
    expect(JSON.stringify(app.model.requests.map(({ body }) => body))).not.toContain(PRIVATE);
    expect([app.opened, app.revealed]).toEqual([[], []]);
  }
  return { app, outside, paths, expectUntouched, taskId: await createWorker(app) };
}

/**
 * Made by hand rather than by the file picker. The id `a` is what the model later names as
 * `attachmentId`.
 */
const attachment = (path: string): AttachmentRecord => ({
  id: 'a',
  name: 'a.txt',
  path,
  kind: 'document',
  sizeLabel: '',
});

test('no request reads, writes, opens or attaches a file outside the project', async () => {
  const { app, outside, paths, expectUntouched, taskId } = await launchBesidePrivateFiles();
  // Building this object already sends all eleven requests; the values are their pending answers.
  // For a bare name such as `link.txt`, `dirname` gives `.`, the project itself, which may be
  // listed, so `linked` is asked for instead.
  const requestsOn = (path: string) => ({
    readWorkspaceFile: app.call('readWorkspaceFile', path, taskId),
    readWorkspaceText: app.call('readWorkspaceText', path, taskId),
    writeWorkspaceText: app.call('writeWorkspaceText', path, '改写', taskId),
    listWorkspaceFiles: app.call('listWorkspaceFiles', dirname(path).replace(/^\.$/, 'linked'), taskId),
    openPath: app.call('openPath', path, taskId),
    revealPath: app.call('revealPath', path),
    openLibraryFile: app.call('openLibraryFile', path, taskId),
    attachWorkspaceFile: app.call('attachWorkspaceFile', { taskId, path }),
    attachmentThumbnail: app.call('attachmentThumbnail', path, taskId),
    startRun: app.call('startRun', { taskId, prompt: '总结附件', attachments: [attachment(path)] }),
    queueFollowUp: app.call('queueFollowUp', { taskId, prompt: '总结附件', attachments: [attachment(path)] }),
  });
  const granted: string[] = [];
  for (const path of paths) {
    const pending = Object.entries(requestsOn(path));
    // Refusals are expected and swallowed by `allSettled`. Only an answer that succeeds adds its
    // request and path, so a failure names exactly what got through.
    await Promise.allSettled(pending.map(([name, answer]) => answer.then(() => granted.push(`${name} ${path}`))));
  }
  expect(granted).toEqual([]);
  // The word occurs in the private text but not in `notes.txt`, so a hit would mean that the
  // search had followed a link.
  expect(await app.call('searchWorkspace', '私人', taskId)).toEqual([]);
  await expect(app.call('listDialogFolder', 'forged', outside)).rejects.toThrow('该对话框已关闭。');
  await expect(app.call('saveSettings', { workspacePath: 'relative' })).rejects.toThrow('工作区路径无效。');
  // Evaluated inside the page: a bare path and a `File` built by script, whose name is a path.
  // Neither comes from a real drop, so no path may be authorized.
  const forged = `quillfen.authorizeDroppedFiles([${JSON.stringify(paths[0])}, new File([], ${JSON.stringify(paths[0])})])`;
  expect(await app.page.evaluate(forged)).toEqual([]);
  expectUntouched();

  // Reading a pipe would never end.
  execFileSync('mkfifo', [join(app.workspace, 'pipe.txt')]);
  // The outcome of each request does not matter here, only that it settles. The next line asks the
  // same of any run that was started.
  await Promise.allSettled(Object.values(requestsOn('pipe.txt')));
  await settledTasks(app);
});

test('an attached project file that has become a link out of the project is not read again', async () => {
  const { app, outside, expectUntouched, taskId } = await launchBesidePrivateFiles();
  const path = join(app.workspace, 'notes.txt');
  // The first run takes the attachment while it is still an ordinary project file; only then does
  // a link replace it under the same name.
  await app.call('startRun', { taskId, prompt: '总结附件', attachments: [attachment('notes.txt')] });
  await app.waitForTask(taskId);
  rmSync(path);
  symlinkSync(join(outside, 'private.txt'), path);

  await expect(app.call('openLibraryFile', path, taskId)).rejects.toThrow('附件未经过文件选择授权');
  // Queued before the retry, so that the retried run tries both ways to the file: by its path and
  // by the id of the attachment it already has.
  app.model.enqueue(calls(read(path), call('read_professional_document', { attachmentId: 'a' })));
  await app.call('retryRun', { taskId });
  await app.waitForTask(taskId);
  expectUntouched();
});

test('a model with full access, whose user approves everything, gets no file tool out of the project', async () => {
  const { app, paths, expectUntouched } = await launchBesidePrivateFiles();
  // One attempt for each file tool. The patch path looks as if it lay below the given one but
  // climbs back: `linked/private.txt.new/../../linked/new.txt` comes down to `linked/new.txt`,
  // behind the folder link.
  const attempts = (path: string) => [
    write(path, '改写'),
    read(path),
    call('read_professional_document', { path }),
    call('apply_workspace_patch', {
      operations: [{ type: 'add', path: `${path}.new/../../linked/new.txt`, content: '新' }],
    }),
  ];
  // Several tasks are at work together, so the order of requests says nothing about which path is
  // meant. The number in the task's prompt does, and the count of tool results picks the attempt;
  // after four the run ends with a text.
  app.model.answerWith(({ messages, toolResults }) => {
    const path = paths[Number(/第 (\d+) 份/.exec(JSON.stringify(messages))?.[1])] ?? '';
    const attempt = attempts(path)[toolResults.length];
    return attempt ? calls(attempt) : '未能完成。';
  });
  for (const index of paths.keys()) {
    await app.call('startRun', {
      taskId: await createWorker(app),
      prompt: `读取 PDF 文档并修改、写入第 ${index} 份文件`,
    });
  }
  const tasks = await settledTasks(app);
  expect(tasks.flatMap(({ changes }) => changes)).toEqual([]);
  // Without this, the empty list of changes would also pass if no run had got through its
  // attempts. Four results mean that a run has tried them all.
  expect(app.model.requests.filter(({ toolResults }) => toolResults.length === 4).length).toBeGreaterThan(0);
  expectUntouched();
});

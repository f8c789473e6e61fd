/*
 * Damages or removes state files while the application is closed, and checks what the next start
 * makes of them. With a sound copy of the store left, the messages come back and work goes on.
 * With none left, a run is refused and the damaged contents stay on disk. Without the run journal,
 * a killed run ends up interrupted.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { RUN_JOURNAL_FILE } from '../../main/agent/run-journal.ts';
import { STORE_FILE } from '../../main/store/store.ts';
import { launchApp } from '../harness/app.ts';
import {
  DAMAGES,
  damageFiles,
  expectSafeRevert,
  expectWorkingTerminal,
  isLanguageData,
  isStoreCopy,
  launchUsedApp,
  writeEveryRegistry,
} from './damage-drill.ts';
import { createWorker, doJob, promptOf, workingModel } from './field-work.ts';
import { stateFiles } from './state-files.ts';

test('with every state file damaged but a copy of the store, the application works and keeps the damaged data', async () => {
  const { app, task } = await launchUsedApp();
  await app.stop();
  const paths = stateFiles(app.userData).filter((path) => !isStoreCopy(path));
  const expectKept = damageFiles(app, paths, DAMAGES.overwritten);

  await app.start();
  await app.page.getByText('数据已自动恢复').waitFor();
  expect((await app.task(task.id)).messages).toEqual(task.messages);
  await writeEveryRegistry(app);
  await expectSafeRevert(app, task);
  await expectWorkingTerminal(app, task);
  expect((await doJob(app, 'second')).status).toBe('completed');
  await app.stop();
  // The store's copies weren't damaged here, so language data is the only content that may be
  // gone.
  expectKept(isLanguageData);
});

test('with the store and all its copies damaged, nothing is written over them, also not by the next start', async () => {
  const app = await launchApp();
  await app.call('createTask', '冬小麦氮肥试验');
  await app.stop();
  const paths = stateFiles(app.userData).filter((path) => path === STORE_FILE || isStoreCopy(path));
  const expectKept = damageFiles(app, paths, DAMAGES.overwritten);

  await app.start();
  await app.page.getByText('数据保护模式').waitFor();
  const taskId = (await app.call('bootstrap')).tasks[1]?.id ?? '';
  await expect(app.call('startRun', { taskId, prompt: '你好' })).rejects.toThrow('请从已隔离文件或备份恢复');
  expect((await app.task(taskId)).status).toBe('completed');

  await app.restart();
  // After a second start, these tasks give the application three more occasions to save over the
  // damaged files.
  for (const title of ['一', '二', '三']) await app.call('createTask', title);
  await app.stop();
  expectKept();
});

test('a crashed run whose receipts went with the journal is not started again', async () => {
  const app = await launchApp({
    // The model answers the requests for the plan and the first write, then hangs on the third.
    // The test waits for that one, number 2 counted from zero, so the kill comes after a write has
    // returned its result.
    script: (request) => (request.toolResults.length < 2 ? workingModel(request) : new Promise(() => undefined)),
  });
  const taskId = await createWorker(app);
  await app.call('startRun', { taskId, prompt: promptOf('crashed') });
  await app.model.request(2);
  await app.stop('SIGKILL');
  // The prefix also catches files whose names extend the journal's.
  for (const path of stateFiles(app.userData)) if (path.startsWith(RUN_JOURNAL_FILE)) rmSync(join(app.userData, path));

  await app.start();
  expect((await app.task(taskId)).status).toBe('interrupted');
});

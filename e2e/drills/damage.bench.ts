/*
 * Damages one state file at a time, in each of the listed ways, and checks that the application
 * still starts with the task's messages intact and stays usable. The state files are copied aside
 * after the first stop and put back after each round, so every file is tried against an otherwise
 * sound folder.
 */
import { cpSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { reportFigure } from '../../main/testing/bench.ts';
import { temporaryFolder } from '../../main/testing/temporary-folder.ts';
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
import { doJob } from './field-work.ts';
import { stateFiles } from './state-files.ts';

test.for(Object.entries(DAMAGES))('each state file by itself, %s', async ([name, damage]) => {
  const { app, task } = await launchUsedApp();
  await app.stop();
  const [paths, sound] = [stateFiles(app.userData), temporaryFolder()];
  for (const path of paths) cpSync(join(app.userData, path), join(sound, path));

  for (const [index, path] of paths.entries()) {
    const expectKept = damageFiles(app, [path], damage);
    await app.start();
    expect((await app.task(task.id)).messages, path).toEqual(task.messages);
    await writeEveryRegistry(app);
    await expectSafeRevert(app, task);
    await expectWorkingTerminal(app, task);
    expect((await doJob(app, `job${index}`)).status, path).toBe('completed');
    await app.stop();
    expectKept((damaged) => isStoreCopy(damaged) || isLanguageData(damaged));

    // Copying back only overwrites files of the same name, so those that the round added have to
    // be removed first.
    for (const used of stateFiles(app.userData)) rmSync(join(app.userData, used));
    cpSync(sound, app.userData, { recursive: true });
  }
  reportFigure({ name: `state files that were ${name} without harm`, measured: paths.length, unit: '' });
});

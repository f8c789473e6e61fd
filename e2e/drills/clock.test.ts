/*
 * Runs two file jobs in one task while the application's clock jumps by years, and checks that
 * both complete and that their turns stay in order. The application loads a clock module through
 * NODE_OPTIONS and is given the path of a shift file, which the test rewrites between model
 * requests.
 */
import { renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../main/testing/temporary-folder.ts';
import { launchApp } from '../harness/app.ts';
import { conversation } from '../harness/user.ts';
import { createWorker, doJob, workingModel } from './field-work.ts';
import jumpingClock from './jumping-clock.ts?entry';

const YEAR_MS = 365 * 86_400_000;

test('a clock that jumps by years ends no run and keeps the turns in order', async () => {
  const shiftFile = join(temporaryFolder(), 'shift');
  function shiftClock(years: number): void {
    writeFileSync(`${shiftFile}.next`, `${years * YEAR_MS}`);
    // The rename swaps the file in one step, so a reader can't find it half written.
    renameSync(`${shiftFile}.next`, shiftFile);
  }
  shiftClock(20);
  const app = await launchApp({
    env: { NODE_OPTIONS: `--import=${pathToFileURL(jumpingClock).href}`, CLOCK_SHIFT_FILE: shiftFile },
    script(request) {
      // Indexed by the tool results so far. A job has five tool calls, so its sixth request runs
      // past the list and gets 0.
      shiftClock([30, -10, 5, -20, 0][request.toolResults.length] ?? 0);
      return workingModel(request);
    },
  });
  const taskId = await createWorker(app);
  expect((await doJob(app, 'earlier', taskId)).status).toBe('completed');
  shiftClock(-15);
  expect((await doJob(app, 'later', taskId)).status).toBe('completed');

  // The sample tasks are now the newest by twenty years.
  await app.page.getByText('展开显示').click();
  await app.page.getByText('把产量记录写入文件').first().click();
  await expect
    .poll(() => conversation(app.page).textContent())
    .toMatch(/文件 earlier-a.*已写入 earlier-a.*文件 later-a.*已写入 later-a/s);
});

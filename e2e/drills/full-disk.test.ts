/*
 * Fills real, small file systems to see how the application behaves when its data folder or the
 * project runs out of room. launchOnSmallDisks mounts one disk for each and starts the application
 * on links to them, so a test can fill and free either one on its own. The first test takes the
 * data disk through a failed run, a recovery and a failed start. The second leaves the project
 * disk too little room for a write and compares the file afterwards.
 */
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test } from 'vitest';
import { calls, write } from '../../main/agent/testing/test-engine.ts';
import { temporaryFolder } from '../../main/testing/temporary-folder.ts';
import { launchApp } from '../harness/app.ts';
import { createWorker, doJob, jobOf, promptOf, workingModel } from './field-work.ts';
import { canMountDisks, mountSmallDisk } from './small-disk.ts';

const DISK_FULL = '磁盘空间不足';

/** The browser's profile lies elsewhere: its own files come and go, and would make room at random. */
async function launchOnSmallDisks() {
  const [data, project] = [temporaryFolder(), temporaryFolder()];
  const disks = { data: mountSmallDisk(data), project: mountSmallDisk(project) };
  onTestFinished(() => {
    for (const disk of Object.values(disks)) disk.unmount();
  });
  // Has to follow the mount, which would hide a link made in the folder earlier.
  symlinkSync(temporaryFolder(), join(data, 'app-browser'));
  const app = await launchApp({
    script: workingModel,
    before({ userData, workspace }) {
      mkdirSync(join(workspace, '..'));
      symlinkSync(data, userData);
      symlinkSync(project, workspace);
    },
  });
  return { app, ...disks };
}

describe.skipIf(!canMountDisks())('a full disk (skipped without the right to mount one)', () => {
  test('fails runs and requests in plain words; once there is room, all goes on and nothing comes back', async () => {
    const { app, data } = await launchOnSmallDisks();
    const [cut, refused] = [await createWorker(app), await createWorker(app)];
    app.model.answerWith((request) => {
      // Two tool results mark the job's third request, so the disk fills when part of the work is
      // already done.
      if (jobOf(request) === 'cut' && request.toolResults.length === 2) data.fill();
      return workingModel(request);
    });
    expect(await doJob(app, 'cut', cut)).toMatchObject({
      status: 'failed',
      lastError: { message: expect.stringContaining(DISK_FULL) },
    });
    await expect(app.call('startRun', { taskId: refused, prompt: promptOf('refused') })).rejects.toThrow(DISK_FULL);
    expect(await app.task(refused)).toMatchObject({ status: 'idle', messages: [] });

    data.free();
    await app.restart();
    expect(await app.task(cut)).toMatchObject({ status: 'failed', changes: [{ path: 'cut-a.txt' }] });
    expect((await doJob(app, 'later', refused)).status).toBe('completed');
    // Three requests in all: the refused prompt never reached the model, and the restart did not
    // take up the failed job again.
    expect(app.model.requests.map(jobOf).filter((job) => job !== 'later')).toEqual(['cut', 'cut', 'cut']);

    await app.stop();
    data.fill();
    await expect(app.start()).rejects.toThrow(/ENOSPC|SQLITE_FULL|SQLITE_IOERR/);
    data.free();
    await app.start();
    expect((await app.task(refused)).status).toBe('completed');
  });

  test("leaves the project's files whole", async () => {
    const { app, project } = await launchOnSmallDisks();
    const [before, after] = ['plot,yield\nA,5.2\n', 'B,6.1\n'.repeat(5_000)];
    writeFileSync(join(app.workspace, 'plots.csv'), before);
    // The new text is 5,000 lines of 6 bytes, 30,000 in all, so these 4,096 bytes cannot hold it.
    project.fill(4_096);
    await expect(app.call('writeWorkspaceText', 'plots.csv', after)).rejects.toThrow(DISK_FULL);

    const taskId = await createWorker(app);
    app.model.enqueue(calls(write('plots.csv', after)));
    app.model.answerWith(() => '未能写入。');
    await app.call('startRun', { taskId, prompt: '把新的产量写入文件 plots.csv' });
    expect((await app.waitForTask(taskId)).changes).toEqual([]);
    expect(app.model.requests[1]?.toolResults[0]).toContain(DISK_FULL);
    expect(readFileSync(join(app.workspace, 'plots.csv'), 'utf8')).toBe(before);
    // The ballast is what fill wrote; any further name would be a remnant of a failed write.
    expect(readdirSync(app.workspace).sort()).toEqual(['ballast', 'plots.csv']);
  });
});

// Damages state files while the application is closed, and checks that it opens, works and keeps what was damaged.

import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import type { Task } from '../../contracts/task.ts';
import { launchApp, type TestApp } from '../harness/app.ts';
import { doJob, workingModel } from './field-work.ts';
import { filesHolding, stateFiles } from './state-files.ts';

export type Damage = (bytes: Buffer, path: string) => Buffer;

export const DAMAGES = {
  'cut in half': (bytes) => bytes.subarray(0, bytes.length / 2),
  overwritten: (bytes, path) => Buffer.alloc(Math.max(bytes.length, 512), `\0\xff${path}`, 'latin1'),
  'of another shape': (_, path) => Buffer.from(JSON.stringify([path, null, 7])),
  emptied: () => Buffer.alloc(0),
} satisfies Record<string, Damage>;

/** Copies of the store that the next write replaces anyway, as long as the store itself is sound. */
export const isStoreCopy = (path: string) => /^quillfen-data\.(last-good|backup-\d)\.json$/.test(path);

/** Copied from the installed packages again whenever it is found damaged. */
export const isLanguageData = (path: string) => path.startsWith('ocr-data-v1');

/** Writes to every registry. One that refuses must name the file that the user has to look at. */
export async function writeEveryRegistry(app: TestApp): Promise<void> {
  const [skill] = await app.call('listSkills');
  await app.call('setSkillEnabled', skill?.id ?? '', !skill?.enabled);
  await app.call(
    (await app.call('getLocalVault')).identity ? 'updateLocalIdentity' : 'createLocalIdentity',
    '林研究员',
  );
  await app.call('saveAutomation', {
    name: '巡检',
    prompt: '你好',
    destination: 'new-task',
    projects: [{ path: app.workspace }],
    schedule: { type: 'rrule', startsAt: '2090-01-07T01:00:00.000Z', rrule: 'FREQ=DAILY', timezone: 'Asia/Shanghai' },
  });
  await app.call(
    'saveResearchRecord',
    JSON.parse('{ "id": "doi:10.1/soil", "title": "黑土有机碳", "sources": ["crossref"] }'),
  );
  await app
    .call('saveMcpServer', { name: '气象站', transport: 'stdio', command: 'weather', enabled: false })
    .catch((error: Error) => expect(error.message).toContain('mcp-servers-v1.json'));
}

/** An application that has something in every state file, and the task that made its change history. */
export async function launchUsedApp(): Promise<{ app: TestApp; task: Task }> {
  const app = await launchApp({ script: workingModel, files: { 'first-a.txt': '去年的记录' } });
  await writeEveryRegistry(app);
  const task = await doJob(app, 'first');
  await app.call('runTerminalCommand', { taskId: task.id, command: 'echo soil' });
  return { app, task };
}

/** Gives the check that every damaged content is still somewhere in the data folder. */
export function damageFiles({ userData }: TestApp, paths: string[], damage: Damage) {
  const damaged = paths.map((path) => ({ path, bytes: damage(readFileSync(join(userData, path)), path) }));
  for (const { path, bytes } of damaged) writeFileSync(join(userData, path), bytes);
  return function expectKept(isExpendable: (path: string) => boolean = () => false): void {
    const lost = damaged.filter(({ bytes }) => filesHolding(userData, bytes, stateFiles(userData)).length === 0);
    expect(lost.map(({ path }) => path).filter((path) => !isExpendable(path))).toEqual([]);
  };
}

export async function expectWorkingTerminal(app: TestApp, { id: taskId }: Task): Promise<void> {
  expect((await app.call('runTerminalCommand', { taskId, command: 'echo again' })).code).toBe(0);
}

/** A change whose history is damaged is taken back correctly or not at all. */
export async function expectSafeRevert(app: TestApp, { id: taskId, changes }: Task): Promise<void> {
  const file = join(app.workspace, 'first-a.txt');
  const current = readFileSync(file, 'utf8');
  const { ok } = await app.call('revertChanges', { taskId, changeIds: changes.slice(0, 1).map(({ id }) => id) });
  expect(readFileSync(file, 'utf8')).toBe(ok ? '去年的记录' : current);
}

/*
 * Runs the registry against a real file in a temporary folder, under a clock that the tests set by
 * hand. The usual course is to save an automation, move the clock, claim what is due and look at
 * the records. A second registry opened on the same file shows what was written, not just what was
 * held in memory. Claims are made directly, so no timer or agent takes part.
 */
import { mkdirSync, readdirSync, rmdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import type { AutomationInput } from '../../../contracts/automations.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { AUTOMATIONS_FILE, AutomationRegistry } from './automation-registry.ts';

/**
 * Gives the full ISO form in UTC, so `day(4, '12:00')` is 2025-01-04T12:00:00.000Z. The registry
 * compares such strings as text, which works because they all have the same shape.
 */
const day = (date: number, time = '09:00') => `2025-01-${String(date).padStart(2, '0')}T${time}:00.000Z`;
/**
 * Two of the three projects are enabled, so one claim gives two runs. The first occurrence is at
 * 09:00 on day 1, an hour after the clock of `openRegistry` starts.
 */
const daily: AutomationInput = {
  name: ' 日报 ',
  prompt: '检查',
  destination: 'new-task',
  projects: [{ path: '/a' }, { path: '/off', enabled: false }, { path: '/b' }],
  schedule: { type: 'rrule', startsAt: day(1), rrule: 'FREQ=DAILY', timezone: 'UTC' },
};

async function openRegistry() {
  const file = join(temporaryFolder(), AUTOMATIONS_FILE);
  // An object, because the registry reads `now` at each call: setting it moves the time for
  // registries that are already open.
  const clock = { now: day(1, '08:00') };
  async function reopen(): Promise<AutomationRegistry> {
    const opened = new AutomationRegistry(file, () => Date.parse(clock.now));
    await opened.initialize();
    return opened;
  }
  return { registry: await reopen(), reopen, clock, file };
}

// Each row replaces one field of `daily`, so that a single check refuses it. The name of 101
// characters is one over the limit.
test.each<[Partial<AutomationInput>, string]>([
  [{ name: '名'.repeat(101) }, '自动化名称应为 1–100 个字符。'],
  [{ prompt: ' ' }, '自动化指令应为 1–20000 个字符。'],
  [{ destination: 'existing-task' }, '继续现有任务时必须选择目标任务。'],
  [{ projects: [{ path: '/a', enabled: false }] }, '新建任务型自动化至少需要一个启用的项目。'],
  [{ projects: [{ path: '' }] }, '项目文件夹不存在或不可读取：'],
  [{ schedule: { type: 'once', runAt: day(1), timezone: '' } }, '时区不能为空。'],
  [{ id: 'gone' }, '要更新的自动化不存在。'],
])('refuses %j and changes nothing', async (change, message) => {
  const { registry } = await openRegistry();
  await expect(registry.save({ ...daily, ...change })).rejects.toMatchObject({ message, nothingDone: true });
  expect(registry.list()).toEqual([]);
});

test('missed occurrences give one run for each enabled project, also to claims that overlap', async () => {
  const { registry: before, reopen, clock } = await openRegistry();
  const { id } = await before.save(daily);
  // Four occurrences have passed by now, on days 1 to 4 at 09:00.
  clock.now = day(4, '12:00');
  const registry = await reopen();
  // A new name on an unchanged schedule must not skip the overdue occurrence; the runs below are
  // still those of day 1.
  await registry.save({ ...daily, id, name: '改名' });
  // The first claim moves the next run to day 5 before it waits for the write, so the second finds
  // nothing due. Otherwise there would be four jobs.
  const jobs = (await Promise.all([registry.claimDue(), registry.claimDue()])).flat();
  expect(jobs.map(({ run }) => [run.projectName, run.scheduledFor])).toEqual([
    ['a', day(1)],
    ['b', day(1)],
  ]);
  expect((await reopen()).get(id)).toMatchObject({ nextRunAt: day(5), lastRunAt: day(1) });
});

test('a next run that was planned under a clock years ahead comes back, unless the automation ran then', async () => {
  const { registry, reopen, clock } = await openRegistry();
  const ran = await registry.save(daily);
  clock.now = '2031-01-01T08:00:00.000Z';
  // `ran` was due since day 1, so it gets runs triggered in 2031, while `saved` is only planned
  // under that clock.
  await registry.claimDue();
  const saved = await registry.save(daily);
  clock.now = day(3, '12:00');
  // Nothing is due on day 3, but the claim still replans `saved` and writes it, as the reopened
  // registry shows.
  expect(await registry.claimDue()).toEqual([]);
  const reopened = await reopen();
  expect([saved, ran].map(({ id }) => reopened.get(id)?.nextRunAt)).toEqual([day(4), '2031-01-01T09:00:00.000Z']);
});

test('a claim that cannot be written is made again', async () => {
  const { registry, clock, file } = await openRegistry();
  const saved = await registry.save(daily);
  clock.now = day(1);
  // A folder at this temporary name makes the write fail until it is removed.
  mkdirSync(`${file}.${process.pid}.tmp`);
  await expect(registry.claimDue()).rejects.toThrow();
  // The failed claim had already added two runs and moved the next one; all of that must be taken
  // back.
  expect(registry.list()).toEqual([saved]);
  rmdirSync(`${file}.${process.pid}.tmp`);
  expect(await registry.claimDue()).toHaveLength(2);
});

test('a completed automation runs again when it is moved; a paused one stays paused', async () => {
  const { registry, clock } = await openRegistry();
  const once = (date: number): AutomationInput => ({
    ...daily,
    schedule: { type: 'once', runAt: day(date), timezone: 'UTC' },
  });
  const { id } = await registry.save(once(1));
  // Exactly the planned time, which already counts as due.
  clock.now = day(1);
  await registry.claimDue();
  expect(registry.get(id)).toMatchObject({ status: 'completed', nextRunAt: undefined });
  expect(await registry.save({ ...once(2), id })).toMatchObject({ status: 'active', nextRunAt: day(2) });

  await registry.setStatus(id, 'paused');
  await registry.save({ ...daily, id });
  // A claim by id ignores the status, and a manual one plans no next run, so the automation is
  // still paused below.
  expect(await registry.claimDue(undefined, id, true)).toHaveLength(2);
  expect(registry.get(id)).toMatchObject({ status: 'paused', nextRunAt: undefined });
  // An hour past the occurrence of day 9, so resuming goes on with day 10 and makes up for none of
  // the days before.
  clock.now = day(9, '10:00');
  expect((await registry.setStatus(id, 'active')).nextRunAt).toBe(day(10));
});

test('a run is settled once, and only finished runs are marked read', async () => {
  const { registry } = await openRegistry();
  const { id } = await registry.save(daily);
  // The claim makes two runs, but only the one for the first project gets a task. The other stays
  // queued to the end.
  const [job] = await registry.claimDue(undefined, id, true);
  await registry.updateRun(job?.run.id ?? '', { taskId: 'task' });
  expect((await registry.completeForTask('task', 'completed', '长'.repeat(3_000)))?.summary).toHaveLength(2_000);
  // The run is already finished, so no open one is found and the later outcome can't replace the
  // first.
  expect(await registry.completeForTask('task', 'failed')).toBeUndefined();
  await registry.markRead({});
  // New runs go to the front of the list, so the second project's run comes before the first
  // one's.
  expect(registry.get(id)?.runs.map(({ status, readAt }) => [status, Boolean(readAt)])).toEqual([
    ['queued', false],
    ['completed', true],
  ]);
});

test('a damaged record goes alone, and a damaged file is set aside', async () => {
  const { registry, reopen, file } = await openRegistry();
  const saved = await registry.save(daily);
  // The damaged record stands first, so the good one has to survive what comes before it.
  writeFileSync(file, JSON.stringify({ version: 1, automations: [{ ...saved, id: 'bad', schedule: {} }, saved] }));
  expect((await reopen()).list()).toEqual([saved]);
  writeFileSync(file, '{"version": 1, "automations": [');
  expect((await reopen()).list()).toEqual([]);
  // The damaged file under its new name, and the fresh one that `initialize` wrote.
  expect(readdirSync(dirname(file))).toHaveLength(2);
});

/*
 * Runs the automation tools that change something against stub services. automationTools builds
 * the stubs, which record approval drafts and saved inputs, and returns those records with a
 * `call` function. The tests then compare what was asked and saved with the arguments, the stored
 * automation and the defaults.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { AutomationRecord, AutomationRun, AutomationSchedule } from '../../../contracts/automations.ts';
import type { ApprovalDraft } from '../../../contracts/tools.ts';
import type { AgentToolServices } from '../services.ts';
import { toolWorkspace } from '../testing.ts';

const schedule = { type: 'once', runAt: '2030-01-01T09:00', timezone: 'Asia/Shanghai' } as const;
/**
 * Its project uses a worktree, it may write and it doesn't notify: each differs from the default
 * for a new automation, so a lost value shows up in the saved input.
 */
const stored: AutomationRecord = {
  id: 'weekly',
  name: '周报',
  prompt: '检查',
  destination: 'new-task',
  projects: [{ id: 'p', name: '试验', path: '/trial', environment: 'worktree', enabled: true }],
  permission: 'workspace-write',
  schedule,
  notify: false,
  status: 'active',
  runs: [],
  createdAt: '',
  updatedAt: '',
};
const definition = {
  name: '周报',
  prompt: '检查',
  destination: 'new-task',
  scheduleType: 'once',
  runAt: schedule.runAt,
};

interface Case {
  granted?: boolean;
  runs?: Partial<AutomationRun>[];
  plan?: AutomationSchedule;
}

function automationTools({ granted = true, runs = [], plan = schedule }: Case = {}) {
  const approvals: ApprovalDraft[] = [];
  const saved: unknown[] = [];
  const run = {
    id: 'r',
    automationId: 'weekly',
    scheduledFor: '',
    triggeredAt: '',
    status: 'queued',
    manual: true,
  } as const;
  const services: AgentToolServices = {
    automationContext: { taskId: 'task', workspacePath: join('/', 'here'), timezone: schedule.timezone },
    // `push` returns the new length, which is above 0, so the draft is recorded and the answer is
    // simply `granted`.
    requestApproval: async (draft) => approvals.push(draft) > 0 && granted,
    listAutomations: async () => [{ ...stored, schedule: plan }],
    // The comma expression records the input and then resolves to the unchanged stored record.
    saveAutomation: async (input) => (saved.push(input), stored),
    setAutomationStatus: async () => stored,
    deleteAutomation: async () => {},
    // Each partial run is laid over the queued default, so a test names just the fields that
    // matter to it.
    runAutomationNow: async () => [{ ...stored, runs: runs.map((fields) => ({ ...run, ...fields })) }],
  };
  const workspace = toolWorkspace();
  return { approvals, saved, call: (name: string, args: object) => workspace.run(name, args, services) };
}

// Without an id the defaults apply, and the project takes its name from the last part of the
// workspace path. With one, the stored projects win even over a given environment.
test.each([
  [{}, { permission: 'read-only', notify: true, schedule, projects: [{ name: 'here', environment: 'local' }] }],
  [
    { id: 'weekly', environment: 'local' },
    { permission: 'workspace-write', notify: false, projects: stored.projects },
  ],
  [{ id: 'weekly', permission: 'read-only' }, { permission: 'read-only' }],
  [{ destination: 'existing-task' }, { taskId: 'task', projects: [] }],
])('saves %j', async (args, input) => {
  const { call, saved } = automationTools();
  await call('create_or_update_automation', { ...definition, ...args });
  expect(saved).toMatchObject([input]);
});

/**
 * Midnight UTC is 08:00 in Shanghai, the clock time that the zone and approval tests expect.
 */
const daily: AutomationSchedule = {
  type: 'rrule',
  startsAt: '2030-01-01T00:00:00.000Z',
  rrule: 'FREQ=DAILY',
  timezone: 'Asia/Shanghai',
};

// The zone row keeps the clock, not the instant: 08:00 in Shanghai becomes 08:00 in UTC. A lone
// runAt turns the repeating plan into a single run.
test.each([
  ['nothing', {}, {}],
  ['the rhythm', { rrule: 'FREQ=WEEKLY' }, { schedule: { ...daily, rrule: 'FREQ=WEEKLY' } }],
  ['the time', { startsAt: '2030-01-01T09:00' }, { schedule: { ...daily, startsAt: '2030-01-01T09:00' } }],
  ['the zone', { timezone: 'UTC' }, { schedule: { ...daily, startsAt: '2030-01-01T08:00', timezone: 'UTC' } }],
  [
    'to one run',
    { runAt: '2030-02-01' },
    { schedule: { type: 'once', runAt: '2030-02-01', timezone: daily.timezone } },
  ],
  ['the task', { destination: 'existing-task' }, { destination: 'existing-task', taskId: 'task', projects: [] }],
])('an update changes %s and keeps the rest', async (_change, args, changed) => {
  const { call, saved } = automationTools({ plan: daily });
  await call('create_or_update_automation', { id: 'weekly', ...args });
  const { name, prompt, destination, projects, permission, notify } = stored;
  const kept = { id: 'weekly', name, prompt, destination, projects, permission, notify, schedule: daily };
  // toEqual on the whole input also catches a field that an update changes without being told to.
  expect(saved).toEqual([{ ...kept, ...changed }]);
});

test('a single run made daily keeps its time', async () => {
  const { call, saved } = automationTools();
  // The rule alone implies the new type, and the stored runAt becomes the start.
  await call('create_or_update_automation', { id: 'weekly', rrule: 'FREQ=DAILY' });
  expect(saved).toMatchObject([{ schedule: { type: 'rrule', startsAt: schedule.runAt, rrule: 'FREQ=DAILY' } }]);
});

// The last column counts approval requests. A missing start and an unknown id must fail before the
// user is asked, a refusal after one request; the dispatcher's caller sees nothingDone each time.
test.each([
  [{ scheduleType: 'rrule' }, '缺少工具参数：startsAt。', 0],
  [{ id: 'gone' }, '要更新的自动化不存在，请重新读取自动化清单。', 0],
  [{}, '用户未批准自动化计划。', 1],
])('%j saves nothing and lets the run go on', async (args, message, asked) => {
  const { call, saved, approvals } = automationTools({ granted: false });
  const result = call('create_or_update_automation', { ...definition, ...args });
  await expect(result).rejects.toMatchObject({ message, nothingDone: true });
  expect([approvals.length, saved.length]).toEqual([asked, 0]);
});

// A dot doesn't match a line break, so the first pattern also fixes the layout: name and settings
// on one line, times on the next.
test.each([
  [
    'create_or_update_automation',
    { id: 'weekly' },
    /^周报 · .*\n每天 · 08:00 · Asia\/Shanghai · 下次运行 20\d\d\/\d+\/\d+ 周. 08:00$/,
  ],
  ['set_automation_status', { id: 'weekly', action: 'pause' }, /^周报 · 暂停后不再自动运行/],
  ['delete_automation', { id: 'weekly' }, /^周报 · 将永久删除/],
])('%s asks about the automation by its name', async (tool, args, description) => {
  const { call, approvals } = automationTools({ plan: daily });
  await call(tool, args);
  expect(approvals).toMatchObject([{ description: expect.stringMatching(description) }]);
});

test('running now fails only when nothing started', async () => {
  const runNow = (...runs: Partial<AutomationRun>[]) =>
    automationTools({ runs }).call('set_automation_status', { id: 'weekly', action: 'run-now' });
  const skipped = { status: 'skipped', error: '目标任务正在执行，本次未重复插入。' } as const;
  // The queued run has another triggeredAt than the skipped one, so it belongs to a different
  // launch and doesn't make this one a success.
  expect(await runNow(skipped, { triggeredAt: 'earlier' })).toMatchObject({ failed: true, detail: skipped.error });
  // Here both runs share a triggeredAt, and the one that was queued is enough.
  expect(await runNow({ status: 'failed' }, {})).toMatchObject({ label: '已立即运行自动化' });
});

import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { AutomationRecord, AutomationRun } from '../../../contracts/automations.ts';
import type { ApprovalDraft } from '../../../contracts/tools.ts';
import type { AgentToolServices } from '../services.ts';
import { toolWorkspace } from '../testing.ts';

const schedule = { type: 'once', runAt: '2030-01-01T09:00', timezone: 'Asia/Shanghai' } as const;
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

function automationTools({ granted = true, runs = [] as Partial<AutomationRun>[] } = {}) {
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
    requestApproval: async (draft) => approvals.push(draft) > 0 && granted,
    listAutomations: async () => [stored],
    saveAutomation: async (input) => (saved.push(input), stored),
    setAutomationStatus: async () => stored,
    runAutomationNow: async () => [{ ...stored, runs: runs.map((fields) => ({ ...run, ...fields })) }],
  };
  const workspace = toolWorkspace();
  return { approvals, saved, call: (name: string, args: object) => workspace.run(name, args, services) };
}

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

test('running now fails only when nothing started', async () => {
  const runNow = (...runs: Partial<AutomationRun>[]) =>
    automationTools({ runs }).call('set_automation_status', { id: 'weekly', action: 'run-now' });
  const skipped = { status: 'skipped', error: '目标任务正在执行，本次未重复插入。' } as const;
  expect(await runNow(skipped, { triggeredAt: 'earlier' })).toMatchObject({ failed: true, detail: skipped.error });
  expect(await runNow({ status: 'failed' }, {})).toMatchObject({ label: '已立即运行自动化' });
});

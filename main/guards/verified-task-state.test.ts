/*
 * Exercises the completion guard against a ledger filled through `recordExecutionOutcome`, with no
 * store behind it. Each test builds its own ledger and transition state, records outcomes, then
 * prepares updates against a stored control passed in by hand. Since nothing saves the prepared
 * result, a test that needs new baselines to take effect must call the synchronisation itself.
 */
import { expect, test } from 'vitest';
import type { PlanStepStatus, TaskControl, TaskControlInput } from '../../contracts/task.ts';
import { createExecutionEvidenceLedger, recordExecutionOutcome } from './execution-control.ts';
import { callOf, changeOf, resultOf } from './testing/tool-fixtures.ts';
import {
  createVerifiedTaskTransitionState,
  prepareVerifiedTaskControlUpdate,
  synchronizeVerifiedTaskTransitionState,
  verifiedPlanEvidenceSummary,
} from './verified-task-state.ts';

const stored = (status: PlanStepStatus): TaskControl => ({
  goal: { objective: '目标', status: 'active', source: 'user', createdAt: 't', updatedAt: 't' },
  plan: { steps: [{ id: 's1', title: '甲', status, updatedAt: 't' }], updatedAt: 't' },
});
const step = (status: PlanStepStatus, title = '甲'): TaskControlInput => ({
  plan: { steps: [{ id: 's1', title, status }] },
});
/**
 * The padding around the objective is deliberate: the guard trims the requested text before it
 * compares it with the stored goal.
 */
const GOAL_DONE: TaskControlInput = { goal: { objective: ' 目标 ', status: 'completed' } };

function attempt() {
  const ledger = createExecutionEvidenceLedger();
  const state = createVerifiedTaskTransitionState();
  return {
    ledger,
    state,
    work: (tool = 'read_workspace_file') => recordExecutionOutcome(ledger, callOf(tool), resultOf()),
    prepare: (current: TaskControl, request: TaskControlInput) =>
      prepareVerifiedTaskControlUpdate(current, request, ledger, 'run', state, 'now'),
  };
}

// Each row holds the stored control, the request and a part of the expected refusal. The rows
// cover the illegal status jumps, renames, a rewritten goal, and a goal completed over dropped or
// unfinished steps.
test.each<[TaskControl, TaskControlInput, string]>([
  [{}, step('completed'), '不能在创建时直接标记完成'],
  [stored('pending'), step('completed'), '不能从待处理直接跳到已完成'],
  [stored('in_progress'), step('completed'), '没有本阶段开始后的成功执行证据'],
  [stored('in_progress'), step('completed', '乙'), '的标题已改变'],
  [stored('completed'), step('completed', '乙'), '改名后必须重新进入'],
  [stored('pending'), { goal: { objective: '目标二' } }, '不能改写用户已经设定的持久目标'],
  [stored('pending'), { ...GOAL_DONE, plan: { steps: [] } }, '缺失步骤：甲。'],
  [stored('pending'), GOAL_DONE, '仍有未完成步骤：甲。'],
  [stored('completed'), GOAL_DONE, '本轮没有成功的实质执行证据'],
])('after planning alone, refuses shortcut %#', (current, request, message) => {
  // The ledger isn't empty here. The planning call is recorded but doesn't count as substantive,
  // so the rows about missing evidence still fail.
  const { work, prepare } = attempt();
  work('plan_execution');
  expect(() => prepare(current, request)).toThrow(message);
});

test('a step is stamped with the work done after it went into progress', () => {
  const { ledger, state, work, prepare } = attempt();
  work('list_workspace_files');
  prepare({}, { plan: { steps: [{ title: '甲', status: 'in_progress' }] } });
  // The step was prepared without an id, so its baseline of 1 sits under its title. It must move
  // to `s1`; falling back to the 9 would make the work at version 2 below too old to count.
  synchronizeVerifiedTaskTransitionState(state, stored('in_progress').plan, 9);
  expect(() => prepare(stored('in_progress'), step('completed'))).toThrow('没有本阶段开始后');

  work();
  const { goal, plan } = prepare(stored('in_progress'), { ...GOAL_DONE, ...step('completed') });
  // The step's stamp leaves out the listing, which came before its baseline, while the goal's
  // summary on the next line counts the whole ledger.
  expect(verifiedPlanEvidenceSummary(plan?.steps[0] ?? {})).toBe('read_workspace_file · v2 · now');
  expect(goal?.verification?.summary).toBe('list_workspace_files：完成；read_workspace_file：完成');

  // Evidence newer than the baseline exists, but a change that nobody has verified blocks
  // completion all the same.
  recordExecutionOutcome(ledger, callOf('write_workspace_file'), resultOf({}, { change: changeOf('a.md') }));
  expect(() => prepare(stored('in_progress'), step('completed'))).toThrow('未通过逐路径验收');
});

test('a request that the guard or the store refuses changes no baseline', () => {
  const { state, work, prepare } = attempt();
  state.stepBaselines.set('s1', 1);
  work();
  work();
  // The pending step removes its baseline from the working copy before the goal check throws, so
  // the entry for `s1` must survive in the state.
  expect(() => prepare(stored('in_progress'), { ...GOAL_DONE, ...step('pending') })).toThrow('未完成步骤');
  // The rename prepares a baseline of 2, yet without a synchronisation the state keeps 1.
  prepare(stored('in_progress'), step('in_progress', '乙'));
  expect([...state.stepBaselines]).toEqual([['s1', 1]]);
});

test('a stamp that the request brings is dropped', () => {
  const verification = { runId: 'x', ledgerVersion: 1, tools: ['t'], summary: 's', recordedAt: 't' };
  const request = { plan: { steps: [{ id: 's1', title: '甲', status: 'completed' as const, verification }] } };
  expect(attempt().prepare(stored('completed'), request)).toEqual(step('completed'));
});

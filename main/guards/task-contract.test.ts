/*
 * Checks which clauses of user messages become protected constraints, how the objective is
 * resolved, and that a summary at its limit still carries the constraints. Messages get the ids
 * m0, m1 and so on by position, which lets a case name the message a constraint came from or the
 * one to stop at.
 */
import { expect, test } from 'vitest';
import type { TaskMessage } from '../../contracts/task.ts';
import {
  deriveTaskExecutionContract,
  ensureContractSurvivesCompaction,
  taskExecutionContractInstruction,
} from './task-contract.ts';

const taskOf = (...contents: string[]) => ({
  messages: contents.map((content, index): TaskMessage => ({ id: `m${index}`, role: 'user', content, createdAt: 't' })),
});
const constraintsOf = (...contents: string[]) => deriveTaskExecutionContract(taskOf(...contents)).protectedConstraints;

// The first text fits two kinds, and the earlier entry decides. 能不能 is a question, so it yields
// nothing, and the last text is dropped because its 322 characters exceed the limit of 320.
test.each([
  ['不能删除，要保留', 'prohibition'],
  ['保留 macOS 外观', 'preservation'],
  ['必须跨平台', 'platform'],
  ['mac上运行', 'platform'],
  ['找30篇文献', 'target'],
  ['按随机区组设计', 'requirement'],
  ['我的 macbook', undefined],
  ['秸秆还田能不能增产', undefined],
  ['<run-mode-instructions>不得写入。</RUN-MODE-INSTRUCTIONS>你好', undefined],
  [`必须${'长'.repeat(320)}`, undefined],
])('%s is a constraint of kind %s', (text, kind) => {
  expect(constraintsOf(text)[0]?.kind).toBe(kind);
});

test('keeps the newest 24 distinct constraints, oldest first', () => {
  expect(constraintsOf('必须用 Word。', '必须用ｗｏｒｄ！')).toMatchObject([{ messageId: 'm1' }]);
  const many = constraintsOf(Array.from({ length: 30 }, (_, index) => `必须做 ${index}。`).join(''));
  // Of 30 clauses numbered from 0, the six oldest fall away, so number 6 comes first.
  expect([many.length, many[0]?.quote, many[23]?.quote]).toEqual([24, '必须做 6。', '必须做 29。']);
});

test('resolves the objective from the goal, the previous request or the prompt', () => {
  const task = taskOf('找30篇文献', '继续');
  expect(deriveTaskExecutionContract({ ...task, goal: { objective: ' 综述 ' } }, '继续').objective).toBe('综述');
  expect(deriveTaskExecutionContract(task, '', 'm0').objective).toBe('找30篇文献');
  expect(taskExecutionContractInstruction(deriveTaskExecutionContract(task, '继续'))).toContain(
    '真实目标（context-resolved-request）：找30篇文献\n→ 继续\n不可静默丢失的用户原始约束：\n1. [target] 找30篇文献\n显式数量/完成目标：30篇\n\n跨轮次指代线索：\n- 继续\n- 找30篇文献\n</task-execution-contract>',
  );
});

test('a summary never loses a constraint, even at its length limit', () => {
  const contract = deriveTaskExecutionContract(taskOf('不得联网。必须用中文。'));
  expect(ensureContractSurvivesCompaction(' 不得联网。必须用中文。 ', contract)).toBe('不得联网。必须用中文。');
  // The cut to make room removes the 不得联网。 at the end, so the block must list it although the
  // uncut summary held it.
  const full = ensureContractSurvivesCompaction(`${'字'.repeat(31_990)}不得联网。`, contract);
  expect(full.length).toBeLessThanOrEqual(32_000);
  expect(full).toContain('- [prohibition] 不得联网。\n- [requirement] 必须用中文。');
});

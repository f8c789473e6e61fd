/*
 * Follows one task through a failed run, a retry that fails too, a reverted change and two
 * answered turns. After each run it reads from the latest model request what the model was told
 * about work left unanswered. The steps build on each other, since they share one task and its
 * stored changes.
 */
import { expect, test } from 'vitest';
import { call, calls, openEngine, planActions, read } from '../testing/test-engine.ts';
import { contentSha256 } from '../../tools/change-drafts.ts';

/**
 * As a script entry this makes the model request fail, which ends the run without an answer.
 */
const REFUSED = { status: 402, body: { error: { message: 'Insufficient Balance' } } };
const before = '- 追肥\n- 打药\n- 灌水\n';

test('what an unanswered run has done is told to the next one, until it is answered or taken back', async () => {
  const { run, model, store, taskId, services } = await openEngine({ files: { '巡田.md': before } });
  // No real command runs; the stub reports success, as the plan expects of the command.
  const runCommand = async () => ({ code: 0, stdout: '', stderr: '' });
  // Gives undefined when the latest request has no such block.
  const told = () => /<unanswered-work>[^]*<\/unanswered-work>/.exec(model.requests.at(-1)?.lastUserText ?? '')?.[0];
  const edit = { oldText: '- 打药\n', newText: '' };
  const update = { type: 'update', path: '巡田.md', expectedSha256: contentSha256(before), edits: [edit] };
  const create = { type: 'create', path: '说明.md', content: '说明' };
  const plan = planActions(
    ['apply_workspace_patch', { kind: 'change-path', target: '巡田.md' }],
    ['run_workspace_command', { kind: 'json-equals', path: 'code', expected: '0' }],
  );
  const patch = call('apply_workspace_patch', { operations: [update, create] });
  const command = call('run_workspace_command', { command: 'sort 巡田.md', purpose: '排序' });

  const failed = await run('删掉第二条', [calls(plan, read('巡田.md'), patch, command), REFUSED], {
    services: { ...services, runCommand },
  });
  // The tools ran before the refusal, but no earlier run had left anything to tell.
  expect([failed.task.status, told()]).toEqual(['failed', undefined]);

  await run('', [REFUSED], { retry: true });
  const lines = told()
    ?.split('\n')
    .filter((line) => line.startsWith('- '));
  // A modified file is quoted with the lines it lost, a new one is only named.
  expect(lines).toEqual(['- 修改 "巡田.md"，删去 "- 打药"', '- 新建 "说明.md"', '- 运行命令 "sort 巡田.md"']);

  // A reverted change is no longer told, while the command, which cannot be taken back, stays.
  await store.updateTask(taskId, ({ changes }) => {
    for (const change of changes) change.reviewStatus = 'reverted';
  });
  await run('继续', ['已经排好。']);
  expect(told()?.match(/^- .*$/gm)).toEqual(['- 运行命令 "sort 巡田.md"']);
  // The turn before this one was answered, so the runs that failed earlier no longer count.
  await run('还有几条？', ['两条。']);
  expect(told()).toBeUndefined();
});

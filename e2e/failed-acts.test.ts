// What the model learns from a failure, and what the user is told of it.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { call, calls, planActions } from '../main/agent/testing/test-engine.ts';
import { hasProgram } from '../main/outputs/testing.ts';
import { launchApp } from './harness/app.ts';
import { approve, button, conversation, sendPrompt } from './harness/user.ts';

const command = (text: string) => calls(call('run_workspace_command', { command: text, purpose: '运行测试' }));

function analysis(script: string) {
  const outputFiles = [{ path: 'tables/groups.csv', description: '各组均值' }];
  const args = { language: 'r', analysisName: '分组均值', purpose: '求各组均值', script, outputFiles };
  return call('run_statistical_analysis', args);
}

test.skipIf(!hasProgram('Rscript', '--version'))('a script that fails is corrected from R’s own message', async () => {
  // Writes into a `tables` folder that doesn't exist yet under `OUTPUT_DIR`, so the first attempt
  // fails in R.
  const write =
    'write.csv(aggregate(extra ~ group, sleep, mean), file = file.path(OUTPUT_DIR, "tables", "groups.csv"))';
  // What a program printed came from outside, so the next script needs a plan.
  const plan = planActions([
    'run_statistical_analysis',
    { kind: 'artifact-path', target: 'outputs/tables/groups.csv' },
  ]);
  const app = await launchApp({
    script({ toolResults }) {
      // The number of tool results tells the model's turn: none means the first attempt, one means
      // that the attempt has failed.
      if (toolResults.length === 0) return calls(analysis(write));
      // Takes the folder's name out of R's error, "tables" for `outputs/tables/groups.csv`. If R's
      // message didn't reach the model, nothing matches, no second script is sent and no table
      // appears.
      const missing = /cannot open file '[^']*outputs\/(\w+)\/groups\.csv'/.exec(toolResults[0] ?? '')?.[1];
      if (toolResults.length === 1 && missing)
        return calls(plan, analysis(`dir.create(file.path(OUTPUT_DIR, "${missing}"))\n${write}`));
      return '各组均值已算好。';
    },
  });
  await sendPrompt(app.page, '用 R 统计各组均值，存成 groups.csv');
  // One approval for each of the two scripts.
  await approve(app.page);
  await approve(app.page);
  await conversation(app.page).getByText('各组均值已算好。').waitFor();
  const { id } = (await app.call('bootstrap')).tasks[0] ?? { id: '' };
  const { artifacts } = await app.waitForTask(id);
  const table = artifacts.findLast(({ path }) => path.endsWith('groups.csv'))?.path ?? '';
  // 0.75 is the mean of `extra` for group 1 in R's built-in `sleep` data.
  expect(readFileSync(join(app.workspace, table), 'utf8')).toContain('0.75');
});

test('two refused commands are not followed by a third', async () => {
  const app = await launchApp({
    // Asks for a command as long as the tool is offered, numbered by the results so far: `npm test
    // 0`, then `npm test 1`. The closing answer can appear only once the tool is no longer
    // offered.
    script: ({ toolNames, toolResults }) =>
      toolNames.includes('run_workspace_command') ? command(`npm test ${toolResults.length}`) : '测试没有运行。',
  });
  await sendPrompt(app.page, '运行测试命令');
  await button(app.page, '拒绝').click();
  // Lets the first refusal reach the model, so that the next click answers the second question.
  await app.model.request(1);
  await button(app.page, '拒绝').click();
  await conversation(app.page).getByText('测试没有运行。').waitFor();
  expect(app.model.requests.at(-1)?.toolResults).toEqual([
    expect.stringContaining('用户未授权运行这条终端命令'),
    expect.stringContaining('"toolBlockedForRun":true'),
  ]);
});

test('a failed test run that the answer calls passed is put right for the user', async () => {
  const app = await launchApp({
    // The script exits with 1, yet the model claims success. The correction must therefore come
    // from the application's own record of the command.
    script: ({ toolResults }) => (toolResults.length === 0 ? command('sh test.sh') : '测试全部通过。'),
    files: { 'test.sh': 'echo 1 failed; exit 1' },
  });
  await sendPrompt(app.page, '运行测试命令');
  await approve(app.page);
  await conversation(app.page).getByText('执行情况：运行“sh test.sh”没有成功').waitFor();
});

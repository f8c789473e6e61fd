import { describe, expect, test } from 'vitest';
import type { TaskControlInput } from '../../../../contracts/task.ts';
import { openTestStore } from '../../../testing/test-store.ts';
import { toolWorkspace } from '../../testing.ts';

describe('plan_execution', () => {
  const action = {
    id: 'write',
    tool: 'write_workspace_file',
    purpose: '写报告',
    expectedOutcome: '文件存在',
    resultAssertions: [{ kind: 'change-path', target: 'a.md' }],
    verification: '回读',
  };
  const plan = {
    objective: '报告',
    contextResolution: '无指代',
    constraints: ['中文'],
    actions: [action],
    successCriteria: ['可读'],
  };

  test('returns the plan in its fixed order, without what is no open point', async () => {
    const result = await toolWorkspace().run('plan_execution', { uncertainties: [' 单位 ', '', 7], ...plan });
    expect(result.output).toBe(JSON.stringify({ ...plan, uncertainties: ['单位'] }));
  });

  test.each([
    [{ constraints: ['中文', 7] }, '第 2 条执行约束应为 1–1000 个字符。'],
    [{ actions: [action, action] }, '第 2 个执行动作 id 无效或重复。'],
    [{ actions: [{ ...action, id: 'a', resultAssertions: [] }] }, 'resultAssertions'],
    [{ actions: [{ ...action, tool: 'plan_execution' }] }, '第 1 个执行动作工具名称无效。'],
    [{ successCriteria: [] }, '执行计划必须包含 1–20 条验收标准。'],
  ])('refusal %#', async (change, message) => {
    await expect(toolWorkspace().run('plan_execution', { ...plan, ...change })).rejects.toThrow(message);
  });
});

describe('plan_retrieval', () => {
  const neutral = { query: ' 秸秆还田   ＳＯＣ ', channel: 'research', stance: 'neutral', purpose: '发现' };
  const challenge = { query: '秸秆还田 no effect', channel: 'either', stance: 'challenge', purpose: '寻找反证' };
  const base = { objective: '秸秆还田文献？！', contextResolution: '无指代', mode: 'literature', queries: [neutral] };
  const run = (change: object) =>
    toolWorkspace().run('plan_retrieval', {
      ...base,
      deduplicateBy: ['doi', 'doi', 'url'],
      completionCriteria: ['核验'],
      ...change,
    });

  test('normalises its queries and describes the plan', async () => {
    const { output, detail } = await run({ mode: 'systematic', queries: [neutral, challenge], targetCount: '30' });
    expect(JSON.parse(output)).toMatchObject({ targetCount: 30, deduplicateBy: ['doi', 'url'], uncertainties: [] });
    expect(detail).toBe(
      '目标：秸秆还田文献。计划：1. 发现（文献库：秸秆还田 SOC）；2. 寻找反证（网页/文献库：秸秆还田 no effect）。下一步：按计划执行并用 doi、url 去重，其中 1 个方向专门核查反例或同名误判。',
    );
  });

  test('the challenge to an official document is whether it still holds', async () => {
    const queries = [neutral, { query: '耕地保护办法', channel: 'web', stance: 'challenge', purpose: '再看一次' }];
    await expect(run({ queries })).rejects.toThrow('缺少可核查的反例');
    const { output } = await run({ queries, mode: 'fact-check', objective: '耕地保护政策' });
    expect(JSON.parse(output).queries[1].query).toMatch(/^耕地保护办法 .+/);
  });

  test.each([
    [{ queries: [{ ...neutral, query: '今年 100 篇文献' }] }, '第 1 条检索式缺少具体对象：今年 100 篇文献'],
    [{ queries: [neutral, { ...neutral, query: '秸秆还田 soc' }] }, '检索计划包含重复检索式：秸秆还田 soc'],
    [{ targetCount: 21 }, '至少 2 条互补检索式'],
    [{ deduplicateBy: ['doi', 7] }, '无效去重键'],
    [{ objective: '秸秆还田的影响机制' }, '高风险或系统检索必须包含'],
    [{ objective: '秸秆还田的影响机制', queries: [challenge] }, '不能只有 challenge 查询'],
  ])('refusal %#', async (change, message) => {
    await expect(run(change)).rejects.toThrow(message);
  });
});

describe('update_task_plan', () => {
  test('sets goal and steps on the stored task, and an empty list removes the plan', async () => {
    const { store } = await openTestStore();
    const { id } = await store.createTask();
    const updateTaskControl = async (input: TaskControlInput) => {
      const { goal, plan } = await store.updateTaskControl(id, input);
      return { goal, plan };
    };
    const update = (args: object) => toolWorkspace().run('update_task_plan', args, { updateTaskControl });
    const steps = [{ title: '采样', status: 'in_progress' }, { title: '化验' }];
    expect((await update({ goal: { objective: '测土' }, steps })).detail).toBe('目标状态：进行中；计划 2 步。');
    expect(store.getTask(id)?.goal?.source).toBe('agent');
    expect((await update({ steps: [] })).detail).toBe('目标状态：进行中；计划 0 步。');

    for (const [args, message] of [
      [{}, '请至少传入 goal、steps 或 explanation 之一。'],
      [{ goal: null }, 'goal 必须是有效对象。'],
      [{ explanation: '说明' }, '更新计划时必须传入完整 steps 数组。'],
      [{ steps: [steps[0], steps[0], {}] }, '第 3 个计划步骤应为 1–1000 个字符。'],
      [{ steps: [steps[0], steps[0]] }, '同一计划只能有一个进行中的步骤。'],
    ] as const) {
      await expect(update(args)).rejects.toMatchObject({ message, nothingDone: true });
    }
  });
});

describe('request_user_input', () => {
  const options = [
    { label: 'Wheat', description: '冬小麦' },
    { label: 'Maize', description: '夏玉米' },
  ];
  const question = { id: 'crop', header: '作物', question: '哪种作物？', options, allowCustom: 'false' };
  const ask = (change: object) =>
    toolWorkspace().run(
      'request_user_input',
      { title: '范围', questions: [{ ...question, ...change }] },
      {
        requestUserInput: async ({ questions }) => ({
          answers: { crop: `${questions[0]?.allowCustom}` },
          dismissed: false,
        }),
      },
    );

  test('hands the answers back to the model', async () => {
    expect(await ask({})).toMatchObject({
      output: '{"answers":{"crop":"true"},"dismissed":false}',
      detail: '已收到 1/1 项回答，正在恢复同一模型轮次。',
    });
  });

  test.each([
    [{ id: 'main-crop' }, 'snake_case'],
    [{ header: '作'.repeat(13) }, 'header 应为 1–12 个字符'],
    [{ options: [options[0]] }, '必须提供 2–3 个选项'],
    [{ options: [options[0], { label: ' wheat ', description: '春小麦' }] }, '包含重复选项'],
  ])('refusal %#', async (change, message) => {
    await expect(ask(change)).rejects.toThrow(message);
  });
});

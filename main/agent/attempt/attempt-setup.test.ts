import { describe, expect, test } from 'vitest';
import type { PreparedTurn } from '../../../contracts/run.ts';
import type { AgentToolDefinition } from '../../../contracts/tools.ts';
import { planModeTools } from '../run-mode-tools.ts';
import { openAttempt } from '../testing/test-attempt.ts';
import { openEngine } from '../testing/test-engine.ts';
import { offerTools } from './offered-tools.ts';
import { configuredToolRounds } from './round-limit.ts';
import { planRound } from './round-plan.ts';
import { runServices } from './run-services.ts';
import { promptTargetCount } from './turn-intent.ts';

const PLAN_MODE: Partial<PreparedTurn> = { interactionMode: 'plan', allowedToolNames: [...planModeTools] };

describe('the offered tools', () => {
  test.each([
    ['你好', false],
    ['继续', true],
    ['请总结 report.pdf的要点', true],
    [`帮我${'土'.repeat(24)}读取`, true],
    [`帮我${'土'.repeat(25)}读取`, false],
    ['帮我\n读取', false],
    ['spread the word about code', true],
    ['什么是方差分析，怎么做', false],
    ['写一首关于春耕的诗', false],
  ])('%j gets tools: %s', async (prompt, offered) => {
    expect((await openAttempt(prompt)).attempt.tools.supportsTools).toBe(offered);
  });

  test.each([
    ['查一下相关文献，做统计分析，写一份报告', 'research_search run_statistical_analysis create_professional_document'],
    ['按计划读取附件和技能，检索文献，做统计、矢量和栅格分析，测试代码，再撰写报告', 'create_professional_document'],
    ['参考文献，对附件里的产量做方差分析', 'research_search run_statistical_analysis'],
    ['帮我写一份玉米施肥报告', 'create_professional_document'],
    ['做一个小麦氮肥试验的PPT', 'create_academic_presentation'],
    ['把结果整理成 Excel', 'create_data_workbook'],
    ['给我画一张产量柱状图', 'create_scientific_figure'],
    ['设计一个氮肥田间试验', 'design_randomized_block_experiment'],
    ['给冬小麦算一下施肥量', 'calculate_nutrient_balance'],
    ['分析一下 soil.csv 里 pH 和有机质的相关性', 'run_statistical_analysis'],
    ['给地块做500米缓冲区', 'buffer_geojson'],
    ['识别这份扫描件里的文字', 'ocr_document'],
    ['把上面的内容存成 notes.md', 'write_workspace_file'],
    ['读一下 https://www.moa.gov.cn/a.html', 'read_web_page'],
    ['每周一提醒我取土样', 'create_or_update_automation'],
  ])('let a run do %j', async (prompt, needed) => {
    // Most requests of the field match a skill, whose reading tools take four of the places.
    const { tools } = (await openAttempt(prompt, { turn: { skillNames: ['soil-fertility-research'] } })).attempt;
    expect(tools.supportsTools).toBe(true);
    expect([...tools.builtInNames]).toEqual(expect.arrayContaining(needed.split(' ')));
  });

  test.each([
    ['$soil-fertility-research 冬小麦缺氮的症状', true],
    ['冬小麦缺氮的症状', false],
  ])('follow a skill only when the user called it: %j', async (prompt, offered) => {
    const { attempt } = await openAttempt(prompt, { turn: { skillNames: ['soil-fertility-research'] } });
    expect(attempt.tools.supportsTools).toBe(offered);
  });

  test('hold at most eight outside tools, none in a confined run, and none with a built-in name', async () => {
    async function offer(names: string[], turn?: Partial<PreparedTurn>) {
      const { run, intent } = (await openAttempt('处理项目', { turn })).attempt;
      const tools = names.map((name): AgentToolDefinition => ({ name, description: '', parameters: {} }));
      const services = { listExternalTools: async () => ({ tools, instructions: '', metadata: {} }) };
      return (await offerTools({ ...run, services }, intent, 'direct')).external.tools;
    }
    const nine = Array.from({ length: 9 }, (_, index) => `mcp_${index}`);
    expect(await offer(nine)).toHaveLength(8);
    expect(await offer(nine, PLAN_MODE)).toHaveLength(8);
    expect(await offer(nine, { allowedToolNames: [] })).toEqual([]);
    await expect(offer(['read_workspace_file'])).rejects.toThrow('名称与 Quillfen 内置工具冲突');
  });
});

test('the instructions hold the blocks that the turn calls for', async () => {
  const plain = await openAttempt('你好', { turn: { professionalProfile: '通用模式' } });
  expect(plain.attempt.additionalInstructions).toMatch(
    /^本轮认知策略[\s\S]*你无法联网[\s\S]*不得虚构附件路径。\n\n不受信内容边界[^\n]*$/,
  );

  const { run, model, store, taskId } = await openEngine();
  await store.setTaskInteractionMode(taskId, 'plan');
  await store.setTaskProfessionalProfile(taskId, '土壤学');
  await store.updateTaskControl(taskId, { goal: { objective: '完成采样' }, plan: { steps: [{ title: '布点' }] } });
  await run('你好', ['计划如下。']);
  expect(model.requests[0]?.system).toMatch(
    /<runtime-grounding>[\s\S]*当前任务专业模式[\s\S]*当前是计划模式[\s\S]*风险审批策略[\s\S]*持久目标（active）：完成采样\n1\. \[pending\] 布点\n/,
  );
});

test('full access grants an approval only until untrusted content was read', async () => {
  const { attempt, user } = await openAttempt('你好', { turn: { autonomyMode: 'full-access' } });
  const draft = { title: '运行？', description: '命令', toolName: 'run_workspace_command', arguments: {} };
  user.approves = false;
  expect(await runServices(attempt).requestApproval?.(draft)).toBe(true);
  attempt.untrustedContentState = { revision: 1, observations: 1, suspiciousObservations: 0, sources: ['web-page'] };
  expect(await runServices(attempt).requestApproval?.(draft)).toBe(false);
  expect(user.asked).toMatchObject([
    { title: '运行？', riskLevel: 'critical', description: expect.stringContaining('web-page') },
  ]);
});

test('the last rounds ask the model to converge, and the very last has no tools', async () => {
  const { attempt } = await openAttempt('继续');
  expect(planRound(attempt, 39).instructions).not.toContain('<tool-runtime>');
  expect(planRound(attempt, 40).instructions).toContain('最多还可进行 8 轮');
  expect(planRound(attempt, 48)).toMatchObject({ forceFinalAnswer: true, tools: undefined });
  expect(['abc', '', '10', '200', '47.5', ' 30.4 '].map(configuredToolRounds)).toEqual([48, 16, 16, 96, 48, 30]);
});

test('a count that an earlier turn verified is repeated without the model', async () => {
  const { run, model, store, taskId } = await openEngine();
  await store.updateTask(taskId, ({ messages, activities, createdAt }) => {
    const counts = { journalArticles: 12, theses: 0, completeness: 'bounded-multi-channel' as const };
    const academicPersonEvidence = { subject: '张福锁', ...counts };
    messages.push({ id: 'm', role: 'user', content: '中国农业大学的张福锁教授是谁', status: 'completed', createdAt });
    activities.push({
      id: 'a',
      label: '人物调查',
      status: 'completed',
      kind: 'search',
      createdAt,
      academicPersonEvidence,
    });
  });
  expect((await run('他发表了多少篇论文？', [])).answer).toMatch(
    /^张福锁在上一轮已经逐条核验到\*\*12 篇期刊论文\*\*。/,
  );
  expect(model.requests).toEqual([]);
});

test('the last count in a prompt is its target', () => {
  expect(['先 5 篇，共３０条文献', '12345 篇', '0 篇', '很多篇'].map(promptTargetCount)).toEqual([
    30,
    undefined,
    undefined,
    undefined,
  ]);
});

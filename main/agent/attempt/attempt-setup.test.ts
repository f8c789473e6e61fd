import { describe, expect, test } from 'vitest';
import type { PreparedTurn } from '../../../contracts/run.ts';
import type { AgentToolDefinition } from '../../../contracts/tools.ts';
import type { Reply } from '../../testing/model-service.ts';
import { planModeTools } from '../run-mode-tools.ts';
import { openAttempt } from '../testing/test-attempt.ts';
import { call, openEngine } from '../testing/test-engine.ts';
import { setUpAttempt } from './attempt-setup.ts';
import { offerTools } from './offered-tools.ts';
import { configuredToolRounds } from './round-limit.ts';
import { planRound } from './round-plan.ts';
import { runServices } from './run-services.ts';
import { promptTargetCount } from './turn-intent.ts';

const PLAN_MODE: Partial<PreparedTurn> = { interactionMode: 'plan', allowedToolNames: [...planModeTools] };

test('a skill that the host appends to a question about the world leaves it one', async () => {
  const prompt = '今年的耕地补贴有变化吗';
  const history = [{ role: 'user' as const, content: `${prompt}\n\n先读取项目里的数据表。` }];
  expect((await openAttempt(prompt, { turn: { history } })).attempt.intent.webRequired).toBe(true);
});

test.each([
  { prompt: '张伟教授是谁', files: [], required: true },
  { prompt: '张伟教授是谁', files: ['名单.docx'], required: false },
  { prompt: '名单.docx 里的张伟教授是谁', files: [], required: false },
])('$prompt, asked beside the files $files, may and must ($required) be investigated', async (given) => {
  const authorizedAttachments = given.files.map((name) => {
    return { id: name, name, path: name, kind: 'document' as const, sizeLabel: '' };
  });
  const { attempt } = await openAttempt(given.prompt, { turn: { authorizedAttachments } });
  expect(attempt.intent).toMatchObject({ academicPersonSubject: '张伟', personRequired: given.required });
});

test('what the user asked for earlier says nothing of a new request', async () => {
  const { run, model } = await openEngine();
  await run('最新的耕地补贴政策是啥', ['不清楚。', '不清楚。']);
  const { answer } = await run('那写个通知让大家来登记补贴', ['请到村委会登记。']);
  expect([answer, model.requests.length]).toEqual(['请到村委会登记。', 3]);
});

describe('the offered tools', () => {
  test.each([
    ['你好', false],
    ['谢谢啊，辛苦了！', false],
    ['什么是阳离子交换量？', false],
    ['什么是现行的施肥标准', true],
    ['解释一下数据里异常值的含义', true],
    ['冬小麦缺氮的症状', true],
    ['继续', true],
  ])('%j gets tools: %s', async (prompt, offered) => {
    expect((await openAttempt(prompt)).attempt.tools.supportsTools).toBe(offered);
  });

  test('follow all requests of the task, with their attachments, its goal and its plan', async () => {
    const { store, taskId, model, run } = await openEngine();
    await run('每周一提醒我取土样', ['好的。']);
    await store.updateTask(taskId, ({ messages, createdAt }) => {
      const scan = { id: 'a', name: '化验单.jpg', path: '化验单.jpg', kind: 'image' as const, sizeLabel: '' };
      messages.push({ id: 'm', role: 'user', content: '看看', attachments: [scan], createdAt });
    });
    await store.updateTaskControl(taskId, { goal: { objective: '评价柑橘种植适宜性' } });
    await run('换个方法', ['好的。']);
    expect(model.requests.at(-1)?.toolNames).toEqual(
      expect.arrayContaining([
        'run_statistical_analysis',
        'create_or_update_automation',
        'ocr_document',
        'build_agricultural_suitability',
        'update_task_plan',
      ]),
    );
  });

  test('include what the instructions demand, and name those that stay hidden', async () => {
    const { attempt } = await openAttempt('张三教授是谁');
    expect([...attempt.tools.shownNames]).toContain('investigate_academic_person');
    expect(attempt.additionalInstructions).toMatch(
      /尚未列出参数.*矢量数据：analyze_geojson、buffer_geojson.*栅格数据：/,
    );
    expect(attempt.additionalInstructions).not.toMatch(/学者与术语：investigate_academic_person/);
  });

  test.each<[string, Reply]>([
    ['a refused plan', { toolCalls: [call('plan_execution', { actions: [{ tool: 'derive_terrain_from_dem' }] })] }],
    ['a call', { toolCalls: [call('derive_terrain_from_dem')] }],
  ])('grow by a hidden tool that %s names, and by its neighbours', async (_what, first) => {
    const { model, run } = await openEngine();
    await run('哪里容易积水', [first, '好的。']);
    const [before = [], after = []] = model.requests.map(({ toolNames }) => toolNames);
    expect(after.filter((name) => !before.includes(name))).toEqual([
      'analyze_geotiff',
      'summarize_categorical_raster',
      'calculate_normalized_difference_raster',
      'summarize_raster_by_polygons',
      'derive_terrain_from_dem',
    ]);
  });

  test('grow by one that a refused text action names; the model is told the precise reason', async () => {
    const { model, run } = await openEngine();
    const action = '<quillfen_actions nonce="0">[{"name":"derive_terrain_from_dem","arguments":{}}]</quillfen_actions>';
    await run('哪里容易积水', [action, action, '好的。']);
    expect(model.requests[1]?.system).toContain('"name":"derive_terrain_from_dem"');
    expect(JSON.stringify(model.requests[2]?.body)).toContain('动作封包没有使用宿主为当前轮签发的 nonce。');
  });

  test('follow what the user sends into the running turn, also when it began as small talk', async () => {
    const { model, run, steer } = await openEngine();
    steer('把地块往外扩 30 米');
    await run('你好', ['你好！', '好的。']);
    const [before = [], after = []] = model.requests.map(({ toolNames }) => toolNames);
    expect(before).toEqual([]);
    expect(after).toContain('buffer_geojson');
  });

  test('are fewer for a backup whose context is too small for them', async () => {
    const { run, provider, intent } = (await openAttempt('把地块图层叠加到高程上')).attempt;
    async function shownCount(contextBudgetTokens: number) {
      const backup = { provider: { ...provider, contextBudgetTokens }, apiKey: '' };
      return (await setUpAttempt(run, backup, intent, {})).tools.shownNames.size;
    }
    expect([await shownCount(128_000), await shownCount(20_000)]).toEqual([31, 26]);
  });

  test('hold at most eight outside tools, none in a confined run, and none with a built-in name', async () => {
    async function offer(names: string[], turn?: Partial<PreparedTurn>) {
      const { attempt } = await openAttempt('处理项目', { turn });
      const tools = names.map((name): AgentToolDefinition => ({ name, description: '', parameters: {} }));
      const services = { listExternalTools: async () => ({ tools, instructions: '', metadata: {} }) };
      return (await offerTools({ ...attempt, run: { ...attempt.run, services } })).external.tools;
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
    { title: '运行？', riskLevel: 'critical', description: expect.stringContaining('读取网页之后') },
  ]);
});

test('the last rounds ask the model to converge, and the very last has no tools', async () => {
  const { attempt } = await openAttempt('继续');
  expect(planRound(attempt, 39).instructions).not.toContain('最多还可进行');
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
  expect(['先 5 篇，共３０条文献', '12 份相关资料'].map(promptTargetCount)).toEqual([30, 12]);
  const others = ['12345 篇', '0 篇', '很多篇', '总结 10 条管理建议', '采了 30 份土样，写成报告'];
  expect(others.map(promptTargetCount)).toEqual(others.map(() => undefined));
});

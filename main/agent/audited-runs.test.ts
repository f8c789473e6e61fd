// Whole runs in which the host stands between the model and what it would claim or send out.

import { expect, test, vi } from 'vitest';
import { enginesOn, STRAW_PAPERS, STRAW_RUN, startScholarlySites } from '../testing/scholarly-sites.ts';
import type { AgentToolServices } from '../tools/agent-tools.ts';
import { call, calls, openEngine, read } from './testing/test-engine.ts';

const SUPPORT = 'straw return soil organic carbon';
const CHALLENGE = 'straw return soil organic carbon no effect';
const BOTH_SIDES = call('plan_retrieval', {
  ...STRAW_RUN.plan.arguments,
  queries: [
    { query: SUPPORT, channel: 'research', stance: 'support', purpose: '寻找支持证据' },
    { query: CHALLENGE, channel: 'research', stance: 'challenge', purpose: '寻找零效应' },
  ],
});

test.each([
  { outcome: 'never runs it', later: [], isBounded: true },
  {
    outcome: 'runs it',
    later: [calls(call('research_search', { query: CHALLENGE })), '各研究的结果不一致。'],
    isBounded: false,
  },
])('a model that skips its counter-search is sent back, and $outcome', async ({ later, isBounded }) => {
  const { services } = enginesOn(await startScholarlySites(Object.values(STRAW_PAPERS)));
  const { run } = await openEngine();
  const draft = '这证明秸秆还田是最佳措施。';
  const script = [calls(BOTH_SIDES, call('research_search', { query: SUPPORT })), draft, draft, ...later];
  const { task, answer, labels } = await run(STRAW_RUN.prompt, script, { services });

  expect(task.activities.filter(({ status }) => status === 'failed')).toEqual([]);
  expect(labels.filter((label) => label === '审计反证与替代解释')).toHaveLength(1);
  expect(answer).not.toContain('最佳措施');
  expect(answer.includes('> 反证覆盖：本轮尚未成功执行')).toBe(isBounded);
});

test.each([
  { sources: ['https://a.cn/soil', 'https://a.cn/soil'], isIndependent: false },
  { sources: ['https://a.cn/soil', 'https://b.cn/soil'], isIndependent: true },
])('sub-tasks that cite $sources may be said to agree: $isIndependent', async ({ sources, isIndependent }) => {
  const { run } = await openEngine();
  const tasks = ['甲', '乙'].map((role) => ({ role, objective: `核验${role}地块`, expectedOutput: '结论' }));
  const services: AgentToolServices = {
    delegateParallelTasks: async (requests) =>
      requests.map(({ role }, index) => ({ taskId: role, role, status: 'completed', summary: `见 ${sources[index]}` })),
  };
  const claim = '多个智能体一致认为记录完整。';
  const script = [calls(call('delegate_parallel_tasks', { tasks })), claim];
  const { answer, labels } = await run('用多智能体并行核验两个地块', script, { services });

  expect(labels).toContain('协作子任务已返回');
  expect(labels.includes('审计协作证据独立性')).toBe(!isIndependent);
  expect(answer).toContain(isIndependent ? claim : '不能作为独立共识');
});

test('an Agent Reach query needs the user once the run has read more than its diagnostics', async () => {
  const { run, user, toolResults } = await openEngine({ files: { 'a.md': '样品记录' }, autonomyMode: 'full-access' });
  const queryAgentReach = vi.fn<NonNullable<AgentToolServices['queryAgentReach']>>(async (input) => ({
    ...input,
    backend: 'cli',
    checkedAt: '',
    content: '帖子',
    truncated: false,
  }));
  const inspectAgentReach = async () => ({ installed: true, checkedAt: '', channels: {} });
  const search = (target: string) => call('agent_reach_query', { channel: 'v2ex', operation: 'search', target });
  user.approves = false;
  const script = [calls(call('inspect_agent_reach'), search('有机肥'), read('a.md'), search('样品记录')), '已查看。'];
  const { task } = await run('查找 v2ex 上的有机肥讨论', script, { services: { inspectAgentReach, queryAgentReach } });

  expect(queryAgentReach.mock.calls).toMatchObject([[{ target: '有机肥' }, {}]]);
  expect(user.asked).toMatchObject([{ toolName: 'agent_reach_query', arguments: { target: '样品记录' } }]);
  expect(toolResults().at(-1)?.error).toBe('用户拒绝执行由不受信内容衍生的 Agent Reach 查询。');
  expect(task.status).toBe('completed');
});

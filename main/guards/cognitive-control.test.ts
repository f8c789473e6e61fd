/*
 * Checks how a prompt is scored and turned into a strategy, and how signals during a run then
 * raise that strategy. Table rows override a neutral input or list signals in order, and name only
 * the fields that matter to them. The signal tests start from the selection for the neutral input,
 * so a change to its score or strategy shifts their starting point too.
 */
import { expect, test } from 'vitest';
import {
  adaptiveCognitiveInstruction,
  type CognitiveSignalType,
  createAdaptiveCognitiveState,
  evolveAdaptiveCognitiveState,
} from './adaptive-cognitive-control.ts';
import {
  type CognitiveControlInput,
  cognitiveStrategyInstruction,
  selectCognitiveControl,
} from './cognitive-control.ts';

/**
 * The defaults meet no criterion, so a row's score comes from its overrides alone.
 */
const select = (input: Partial<CognitiveControlInput>) =>
  selectCognitiveControl({
    prompt: '你好',
    history: [],
    researchRequired: false,
    reasoningEffort: 'medium',
    interactionMode: 'agent',
    hasAttachments: false,
    ...input,
  });
/**
 * Worth 6 points: 2 each for "全面", for "分析" followed by "并", and for "去重". "继续" adds nothing until
 * there are two earlier messages.
 */
const DEMANDING = '继续全面分析并去重';
/**
 * Scores 10 at medium effort: the 6 of the prompt, 1 for the back reference, 1 for attachments and
 * 2 for research. The row with effort `max` reaches 11 and so tests the cap.
 */
const EVERYTHING = { prompt: DEMANDING, history: [1, 2], hasAttachments: true, researchRequired: true };

// Several rows guard a boundary. Full-width letters must match after normalisation, a line break
// between "分析" and "并" must prevent a match, and a depth of 20厘米 or a "灌溉系统" must score nothing.
// The last two rows both score 4, so only the requested count, 30 against 20, separates their
// audit budgets.
test.each<[Partial<CognitiveControlInput>, object]>([
  [{}, { strategy: 'direct', reasons: ['任务目标单一且不依赖外部证据'] }],
  [{ prompt: '继续', history: [1] }, { complexityScore: 0 }],
  [{ prompt: 'ＳＴＡＴＥ－ＯＦ－ＴＨＥ－ＡＲＴ' }, { complexityScore: 2 }],
  [{ prompt: '分析\n并' }, { complexityScore: 0 }],
  [{ prompt: '长期试验那12份表里，20厘米深度最后一次测的是多少？第一年的灌溉系统呢' }, { complexityScore: 0 }],
  [{ prompt: '首先深度分析 20 篇文献，最后写报告' }, { complexityScore: 6 }],
  [{ prompt: DEMANDING }, { strategy: 'plan-execute', complexityScore: 6, requiresExecutionPlan: true }],
  [
    { prompt: DEMANDING, reasoningEffort: 'high' },
    { strategy: 'branch-and-verify', candidateBranches: 3 },
  ],
  [
    { ...EVERYTHING, reasoningEffort: 'max' },
    { strategy: 'evaluator-optimizer', complexityScore: 10, candidateBranches: 2 },
  ],
  [
    { ...EVERYTHING, interactionMode: 'plan' },
    { strategy: 'plan-execute', requiresExecutionPlan: false },
  ],
  [{ prompt: '找 30 篇', researchRequired: true }, { maximumEvidenceAudits: 2 }],
  [{ prompt: '找 20 篇', researchRequired: true }, { maximumEvidenceAudits: 1 }],
])('selects for %j', (input, expected) => {
  expect(select(input)).toMatchObject(expected);
});

test('the instruction names strategy, score and reasons', () => {
  expect(cognitiveStrategyInstruction(select({}))).toMatch(
    /^本轮认知策略：direct（复杂度 0\/10；依据：任务目标单一且不依赖外部证据）。 直接解决/,
  );
});

/**
 * Each signal is applied to the state the previous one returned, so order and repetition count.
 * Without arguments it gives the untouched initial state.
 */
const after = (...types: CognitiveSignalType[]) =>
  types.reduce(
    (state, type) => evolveAdaptiveCognitiveState(state, { type }).state,
    createAdaptiveCognitiveState(select({})),
  );

// The last row shows that signals are counted even when they do not raise `revision`: three
// signals, one revision.
test.each<[CognitiveSignalType[], object]>([
  [['tool-failure'], { strategy: 'plan-execute', requiresExecutionPlan: false, revision: 1 }],
  [
    ['tool-failure', 'tool-failure'],
    { strategy: 'evaluator-optimizer', requiresExecutionPlan: true, evidenceAuditBudget: 2 },
  ],
  [['audit-rejected', 'audit-rejected'], { strategy: 'branch-and-verify', scientificClaimAuditBudget: 2 }],
  [['repeated-action', 'evidence-conflict'], { strategy: 'branch-and-verify', forceConvergence: true }],
  [
    ['evidence-conflict', 'evidence-conflict', 'tool-failure'],
    { revision: 1, signalCounts: { 'evidence-conflict': 2 } },
  ],
])('escalates on %j', (types, expected) => {
  expect(after(...types)).toMatchObject(expected);
});

test('a transition leaves its input alone and explains itself', () => {
  const before = after();
  const { state, reason } = evolveAdaptiveCognitiveState(before, { type: 'tool-failure', source: 'x'.repeat(100) });
  // Compared with a freshly built state, because `before` itself would show a mutation on both
  // sides.
  expect(before).toEqual(after());
  // The source has 100 characters and the reason keeps 80 of them.
  expect(reason).toBe(`真实工具执行失败（${'x'.repeat(80)}）`);
  // A state that has not moved yet adds no instruction.
  expect(adaptiveCognitiveInstruction(before)).toBe('');
  expect(adaptiveCognitiveInstruction(state)).toContain('策略已从初始 direct 提升到 plan-execute');
  expect(adaptiveCognitiveInstruction(after('repeated-action', 'evidence-conflict'))).toContain('安全收敛');
});

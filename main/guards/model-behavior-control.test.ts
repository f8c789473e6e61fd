/*
 * Checks how refusal texts are classified and how a series of signals moves the control level.
 * Most texts come from the `refusals` builders themselves, so a new wording that the classifier no
 * longer recognises fails here.
 */
import { expect, test } from 'vitest';
import { refusals } from '../../contracts/refusals.ts';
import {
  classifyModelActionRejection,
  createModelBehaviorControlState,
  evolveModelBehaviorControl,
  type ModelBehaviorSignalType,
  modelBehaviorInstruction,
  modelToolActionLimit,
} from './model-behavior-control.ts';

/**
 * Each key is the class expected for its texts; `nothing` stands for undefined. The JSON records
 * at the end contain "schema" in some form and would be taken for schema rejections if they were
 * read as plain text.
 */
const FAILURE_TEXTS = {
  'repeated-action': [refusals.identicalCall('t', 3)],
  'plan-noncompliance': [
    refusals.executionPlanMissing('t', true),
    refusals.executionPlanExhausted('t'),
    refusals.executionPlanOrder({ id: 'a1', tool: 'u' }, 't'),
    refusals.plannedCallContract('s'),
    refusals.retrievalPlanMissing('t'),
    refusals.batchPlanMissing(),
    refusals.personPlanMissing('张三'),
    refusals.queryNotPlanned('schema', 'web', ['a']),
  ],
  'grounding-rejection': [refusals.pageNotAuthorized(undefined, [])],
  'schema-rejection': [
    refusals.argumentsNotObject('t'),
    refusals.unknownTool('t'),
    refusals.mcpArgumentsNotObject(),
    refusals.mcpArgumentsInvalid('s'),
    refusals.mcpOutputSchemaInvalid(undefined),
  ],
  nothing: [
    refusals.batchQueriesNotPlanned(['database schema']),
    refusals.batchIncomplete(1),
    refusals.batchEmpty(),
    refusals.batchRequired(3, undefined),
    refusals.personNameMismatch('', undefined),
    refusals.executionPlanStale({ planRevision: 1, actionId: 'a1', tool: 't', observation: 'invalid json' }, 't'),
    refusals.toolBlocked('t'),
    refusals.readOnlyTask('t'),
    refusals.noApprovalChannel(),
    refusals.writeRejected('t'),
    '工具参数不是有效 JSON。',
    JSON.stringify({ code: 1, stdout: 'FAIL schema.test.ts' }),
    JSON.stringify({ ok: false, inputSchemaVerified: true }),
  ],
};

// Flattened to one case per text, so a failure names the exact message.
test.each(Object.entries(FAILURE_TEXTS).flatMap(([type, texts]) => texts.map((text) => [text, type])))(
  '%s is %s',
  (text, type) => {
    expect(classifyModelActionRejection(text) ?? 'nothing').toBe(type);
  },
);

// The columns are signals, level, revision and action limit. In the third row the first failure
// leads to guided and the second to constrained; the third changes nothing, so the revision stays
// 2. In the last row a repeated action goes straight to constrained, and the later, milder demand
// does not lower it.
test.each<[ModelBehaviorSignalType[], string, number, number]>([
  [['grounded-success'], 'standard', 0, 8],
  [['premature-final', 'grounded-success'], 'guided', 1, 8],
  [['premature-final', 'audit-rejection', 'schema-rejection'], 'constrained', 2, 1],
  [['repeated-action', 'schema-rejection'], 'constrained', 1, 1],
])('%j leads to %s', (types, level, revision, limit) => {
  const state = types.reduce(
    (each, type) => evolveModelBehaviorControl(each, { type }).state,
    createModelBehaviorControlState(),
  );
  expect(modelToolActionLimit(state)).toBe(limit);
  // Splitting the empty standard instruction still yields one empty string, so the same comparison
  // serves all levels.
  expect(modelBehaviorInstruction(state).split('\n')[0]).toBe(
    level === 'standard' ? '' : `<model-behavior-control level="${level}" revision="${revision}">`,
  );
});

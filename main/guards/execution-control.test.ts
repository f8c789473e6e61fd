/*
 * Runs short tool histories into a ledger and checks which changes still await verification.
 * ledgerAfter records the steps in order, so the version of a record equals the position of its
 * step. The pending changes are then read from the records, from hasUnverifiedMutation or from the
 * texts made for the answer and the model. Order matters: a check clears what was written before
 * it, and a later write to the same path opens it again.
 */
import { expect, test } from 'vitest';
import {
  createExecutionEvidenceLedger,
  enforceExecutionCompletion,
  executionLedgerAuditInstruction,
  hasUnverifiedMutation,
  recordExecutionFailure,
  recordExecutionOutcome,
} from './execution-control.ts';
import { deriveTaskExecutionContract } from './task-contract.ts';
import { callOf, changeOf, resultOf, type ToolStep } from './testing/tool-fixtures.ts';

const HASH = 'a'.repeat(64);
/** Without a hash nobody has looked at the file since. */
const write = (path: string, afterSha256?: string): ToolStep => [
  'write_workspace_file',
  { path },
  {},
  { kind: 'write', change: changeOf(path, afterSha256) },
];
const command = (text: string, failed = false): ToolStep => [
  'run_workspace_command',
  { command: text },
  {},
  { failed },
];
const read = (path: string, sha256: string): ToolStep => ['read_workspace_file', { path }, { path, sha256 }];

function ledgerAfter(...steps: ToolStep[]) {
  const ledger = createExecutionEvidenceLedger();
  for (const [name, args, output, more] of steps)
    recordExecutionOutcome(ledger, callOf(name, args), resultOf(output, more));
  return ledger;
}

// In "a second write" the new record for a.md replaces the verified one but keeps its place in the
// map, hence a.md before b.md.
test.each<[string, ToolStep[], string[]]>([
  ['a write that was read from the disk', [write('a.tif', HASH)], []],
  ['a read-back', [write('docs/a.md'), read('./Docs/A.md', HASH)], []],
  ['a read-back of another file', [write('a.md'), read('b.md', HASH)], ['a.md']],
  ['a diff', [write('a.md'), ['read_git_diff', { path: 'a.md' }, { path: 'a.md' }]], []],
  ['a second write', [write('a.md'), write('b.md'), read('a.md', HASH), write('a.md')], ['a.md', 'b.md']],
  ['a test run', [write('a.ts'), write('r.docx'), command('npm test')], ['r.docx']],
  ['a failed test run', [write('a.ts'), command('npm test', true)], ['a.ts']],
  ['a command that only names the file', [write('r.docx'), command('cp r.docx x')], ['r.docx']],
  ['a plan update', [['update_task_plan', {}, {}, { kind: 'write' }]], []],
  [
    'a GIS audit',
    [
      write('map.geojson'),
      [
        'analyze_geojson',
        { inputPath: 'map.geojson' },
        { path: 'a.json' },
        { kind: 'verify', change: changeOf('a.json') },
      ],
    ],
    [],
  ],
  [
    'a statistical run',
    [
      [
        'run_statistical_analysis',
        {},
        { ok: true, status: 'completed' },
        { changes: ['run/script.py', 'run/outputs/a.csv'].map((path) => changeOf(path, HASH)) },
      ],
    ],
    [],
  ],
])('what is pending after %s', (_name, steps, pending) => {
  const records = [...ledgerAfter(...steps).mutationVerifications.values()];
  // Versions begin at 1, so a missing verifiedVersion is the one falsy case.
  expect(records.filter((record) => !record.verifiedVersion).map((record) => record.path)).toEqual(pending);
});

test('a replay neither verifies nor reopens a change', () => {
  const replay = (ledger: ReturnType<typeof ledgerAfter>, [name, args, output, more]: ToolStep) => {
    recordExecutionOutcome(ledger, callOf(name, args), resultOf(output, more), { replayed: true });
    return hasUnverifiedMutation(ledger);
  };
  // The replayed test run clears nothing, although the same run done anew would.
  expect(replay(ledgerAfter(write('a.ts')), command('npm test'))).toBe(true);
  expect(replay(ledgerAfter(write('a.ts'), command('npm test')), write('a.ts'))).toBe(false);
  // A replayed write that this ledger has not seen still opens a record.
  expect(replay(ledgerAfter(), write('a.ts'))).toBe(true);
  // The plan update opens a record too, but its own result proves it, and that proof counts even
  // in a replay.
  expect(replay(ledgerAfter(), ['update_task_plan', {}, {}, { kind: 'write' }])).toBe(false);
});

test('debt is stated once in the answer and itemised for the model', () => {
  // Seven pending files exceed the six that the answer names, so the list ends in 等.
  const ledger = ledgerAfter(...[1, 2, 3, 4, 5, 6, 7].map((n) => write(`${n}.md`)));
  const answer = enforceExecutionCompletion('好了。', ledger);
  expect(answer).toMatch(/^好了。\n\n> 验证状态：本轮产生了 7 次项目变更，仍有 7 项.*5\.md、6\.md等）/);
  expect(enforceExecutionCompletion(answer, ledger)).toBe(answer);

  // The 34 failures after 7 writes bring the version to 41, and the oldest of the 41 outcomes
  // falls out.
  for (let n = 0; n < 34; n++) recordExecutionFailure(ledger, callOf('t'), '被拒绝');
  expect([ledger.version, ledger.outcomes.length]).toEqual([41, 40]);
  const instruction = executionLedgerAuditInstruction(deriveTaskExecutionContract({ messages: [] }), ledger);
  // The outcome of v1 is gone by now; this line comes from the pending records, which are not cut
  // to 40.
  expect(instruction).toContain(`- v1 1.md（write_workspace_file）`);
  expect(instruction).toContain('- v41 失败 t：被拒绝');
});

test('idle commands are no work', () => {
  const { outcomes } = ledgerAfter(command('env A=1 echo ok'), command('echoes'), ['plan_execution', {}, {}]);
  // An echo behind env is still idle, "echoes" is another command, and planning is no work even
  // when it succeeds.
  expect(outcomes.map(({ substantive }) => substantive)).toEqual([false, true, false]);
});

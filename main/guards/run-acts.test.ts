/*
 * Replays short histories of tool calls and checks which failures still stand at the end. Each
 * attempt is recorded in order into one map, either as a result or as a refusal, and the remaining
 * subjects are then compared. Later attempts can settle earlier ones, so the order within a row is
 * part of the case.
 */
import { expect, test } from 'vitest';
import { failedActs, type RunActs, recordActError, recordActResult } from './run-acts.ts';
import { callOf, resultOf } from './testing/tool-fixtures.ts';

/**
 * A number is the exit code, and anything but 0 is recorded as failed. "refused" takes the other
 * route, where the call yields an error and no result.
 */
type Attempt = [name: string, args: object, outcome: number | 'refused'];
const run = (command: string, code: number | 'refused'): Attempt => ['run_workspace_command', { command }, code];
const write = (path: string, outcome: 0 | 1 | 'refused'): Attempt => ['write_workspace_file', { path }, outcome];
const check = (outputPath: string, outcome: 0 | 1 | 'refused'): Attempt => ['analyze_geojson', { outputPath }, outcome];

// Exit codes are read by command: a grep or diff that ends with 1 leaves no failure, but grep with
// 2 does. Refusals differ as well: a refused look at the data leaves nothing, while a refused
// command stays.
test.each<[string, Attempt[], string[]]>([
  ['tests that pass at last', [run('pytest', 1), run('python3 -m pytest -q tests', 0)], []],
  ['tests that fail at last', [run('npm test', 0), run('npm test', 1), run('git commit -am x', 0)], ['npm test']],
  ['a script whose folder was made since', [run('Rscript a.R', 1), run('mkdir -p out', 0)], ['Rscript a.R']],
  ['a search without hits', [run('git branch | grep draft', 1), run('diff a.md b.md', 1)], []],
  ['a search that could not search', [run('grep x missing.md', 2)], []],
  ['a package that was not needed', [run('pip install pandas', 1), run('python3 mean.py', 0)], []],
  [
    'a script that ran as an analysis',
    [run('Rscript a.R', 1), ['run_statistical_analysis', { analysisName: '方差' }, 0]],
    [],
  ],
  [
    'a sum that was read instead',
    [run('python3 -c "import csv; print(1)"', 1), ['read_workspace_file', { path: 'a.csv' }, 0]],
    [],
  ],
  ['a file written at another place', [write('a/b.md', 1), write('c/b.md', 0)], []],
  ['a file written by a command', [write('a.md', 1), run('cp b.md a.md', 0)], []],
  ['two files, one of them written', [write('a.md', 1), write('b.md', 0)], ['a.md']],
  ['a result refused under its first name', [check('a.json', 'refused'), check('b.json', 0)], []],
  ['a look at the data that was refused', [check('a.json', 'refused')], []],
  ['two results, one of them made', [check('a.json', 1), check('b.json', 0)], ['a.json']],
  ['a change refused in one text of two', [write('a.md', 'refused'), write('b.md', 0)], ['a.md']],
  ['a change refused after a success', [write('a.md', 0), write('a.md', 'refused')], []],
  ['a refused command', [run('python3 mean.py', 'refused')], ['python3 mean.py']],
])('what has failed after %s', (_name, attempts, failed) => {
  // A fresh map for each row keeps the histories apart.
  const acts: RunActs = new Map();
  for (const [name, args, outcome] of attempts) {
    if (outcome === 'refused') recordActError(acts, callOf(name, args), true);
    else recordActResult(acts, callOf(name, args), resultOf({ code: outcome }, { failed: outcome !== 0 }));
  }
  // The subject is the command as first written, or the path of the file, so these lists show
  // which attempt is still open.
  expect(failedActs(acts).map(({ subject }) => subject)).toEqual(failed);
});

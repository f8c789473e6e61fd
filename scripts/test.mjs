/*
 * Sets the project up, runs the static checks and then the Vitest tests, and adds both into one
 * count. A failing check doesn't stop what follows; it shows in the totals and the exit code.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { root, runTool } from './setup/commands.mjs';
import { setUp } from './setup/set-up.mjs';

/** @type {[name: string, tool: string, ...args: string[]][]} */
const CHECKS = [
  ['types of the main process', 'tsc', '-p', '.'],
  ['types of the page', 'tsc', '-p', 'renderer'],
  ['types of the end-to-end tests', 'tsc', '-p', 'e2e'],
  ['lint', 'oxlint', '--type-aware', '--deny-warnings'],
  ['format', 'biome', 'format', '.'],
];
const REPORT = '.cache/test-report.json';

function runChecks() {
  // The filter itself runs the tools, one after another, and keeps those that fail: one failure of
  // five gives 4 passed, 1 failed.
  const failed = CHECKS.filter(([name, tool, ...args]) => {
    console.log(`Checking ${name}`);
    return !runTool(tool, args);
  }).length;
  return { passed: CHECKS.length - failed, failed };
}

function runTests() {
  const report = join(root, REPORT);
  // A report left by an earlier run would be counted if Vitest ended before writing its own.
  rmSync(report, { force: true });
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${REPORT}`];
  // Command-line arguments narrow the tests only; the checks still run whole.
  const isGreen = runTool('vitest', ['run', ...reporters, ...process.argv.slice(2)]);
  const { numPassedTests = 0, numFailedTests = 0 } = existsSync(report) ? JSON.parse(readFileSync(report, 'utf8')) : {};
  // A file that doesn't load fails the run without failing a test.
  return { passed: numPassedTests, failed: Math.max(numFailedTests, isGreen ? 0 : 1) };
}

setUp();
const [checks, tests] = [runChecks(), runTests()];
const failed = checks.failed + tests.failed;
console.log(`${checks.passed + tests.passed} passed, ${failed} failed`);
process.exitCode = failed === 0 ? 0 : 1;

/*
 * Measures the MCP registry, schema checking and skill discovery, and hands each result to
 * `reportFigure` with an aim. The first three tests time the same kind of work without the app's
 * own layer as well, so their figure can be read against a bare one. The schema and flood tests
 * have no such counterpart: they report the longest hold, with an aim of 50 ms.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { onTestFinished, test } from 'vitest';
import { longestHoldMs, median, medianMs, reportFigure } from '../testing/bench.ts';
import { builtinMcpInput } from './builtin-mcp-catalog.ts';
import { auditMcpSchemaValue, compileMcpSchemaContract } from './mcp-schema-contract.ts';
import { callOf, openRegistry, readTool, scriptedServer } from './testing/test-servers.ts';
import { openSkills, skillText } from './testing/test-skills.ts';

test('a plain call', async () => {
  const { registry } = await openRegistry();
  const input = builtinMcpInput('developer');
  const { id } = await registry.connect((await registry.save(input)).id);
  // Talks to the same program with the same arguments but without the registry, so the gap between
  // the two figures is what the registry adds.
  const client = new Client({ name: 'bare', version: '1' });
  await client.connect(new StdioClientTransport({ command: process.execPath, args: input.args }));
  // From this listing the SDK's client learns the output schemas, so its later calls check their
  // results too.
  await client.listTools();
  onTestFinished(() => client.close());

  const args = { text: '土壤' };
  const [measured, bare]: [number[], number[]] = [[], []];
  // Both sides take turns, so a slow spell of the machine touches both. Each figure is the median
  // of 10 rounds, each itself a median over 100 calls.
  for (let round = 0; round < 10; round++) {
    measured.push(await medianMs(() => registry.callTool(callOf(id, 'sha256_text', args)), 100));
    bare.push(await medianMs(() => client.callTool({ name: 'sha256_text', arguments: args }), 100));
  }
  reportFigure({
    name: 'MCP: a plain call through the registry',
    measured: median(measured),
    bare: median(bare),
    aim: 1.5,
  });
});

test("a pack's start", async () => {
  const { registry } = await openRegistry();
  const { id } = await registry.save(builtinMcpInput('workspace'));
  const [measured, bare]: [number[], number[]] = [[], []];
  for (let round = 0; round < 9; round++) {
    measured.push(await medianMs(() => registry.connect(id), 1));
    // Without this, the next round would find the pack already connected instead of starting it.
    // It stays outside the timed part.
    await registry.disconnect(id);
    // The least that any start can cost: a Node process that evaluates `0` and exits.
    bare.push(await medianMs(() => once(spawn(process.execPath, ['-e', '0']), 'exit'), 1));
  }
  reportFigure({
    name: "MCP: a pack's start to its tool list",
    measured: median(measured),
    bare: median(bare),
    aim: 4,
  });
});

test('discovery of 200 skills', async () => {
  const paths = Array.from({ length: 200 }, (_, index) => `user/skill-${index}/SKILL.md`);
  const files = paths.map((path, index) => [
    path,
    skillText(`skill-${index}`, `# 技能 ${index}\n${'步骤。\n'.repeat(600)}`),
  ]);
  const { reopen, root, work } = openSkills(Object.fromEntries(files));
  const measured = await medianMs(() => reopen().list(work), 9);
  // Only reads the same files, all at once, with no parsing.
  const bare = await medianMs(() => Promise.all(paths.map((path) => readFile(join(root, path), 'utf8'))), 9);
  reportFigure({ name: 'Skills: discovery of 200', measured, bare, aim: 4 });
});

/**
 * Builds p0, p1 and so on: a length of 2 gives two string properties, p0 and p1.
 */
const textProperties = (length: number) =>
  Object.fromEntries(Array.from({ length }, (_, index) => [`p${index}`, { type: 'string' }]));

// Each case is costly in its own way. 500 references to 1,000 properties make 500,000 if every one
// is expanded; the pattern backtracks exponentially over 64 letters before the `!` fails it;
// 20,000 items against 100 alternatives that never match make 2,000,000 failures.
test.each([
  ['a full schema', { properties: textProperties(2_040) }, {}],
  [
    'many references',
    { $defs: { a: { properties: textProperties(1_000) } }, anyOf: Array(500).fill({ $ref: '#/$defs/a' }) },
    {},
  ],
  ['a catastrophic pattern', { pattern: '^(a+)+$' }, `${'a'.repeat(64)}!`],
  ['a long result', { items: { anyOf: Array(100).fill(false) } }, Array(20_000).fill(0)],
])('a hostile schema: %s', async (kind, schema, value) => {
  // An empty schema goes first, so that one-time setup doesn't count towards the measured hold.
  await compileMcpSchemaContract({});
  // Compiling and checking are measured together, since either may be the slow half.
  const measured = await longestHoldMs(async () =>
    auditMcpSchemaValue(await compileMcpSchemaContract(schema), value, ''),
  );
  reportFigure({ name: `MCP: longest hold by ${kind}`, measured, aim: 50 });
});

// The first flood is no JSON at all; the second is valid, but notifications have no id and so
// belong to no request.
test.each([
  ['garbage', 'x\n'],
  ['notifications', '{"jsonrpc":"2.0","method":"notifications/message","params":{}}\n'],
])('a flood of %s', async (kind, flood) => {
  const { registry } = await openRegistry();
  await registry.save(scriptedServer('flood', { tools: [readTool], flood }));
  // Listing comes before the measurement, so the server is already up when it begins.
  await registry.list(true);
  reportFigure({
    name: `MCP: longest hold under a flood of ${kind}`,
    measured: await longestHoldMs(() => sleep(1_500)),
    aim: 50,
  });
});

/*
 * Runs the built-in packs as real child processes and checks what comes back. `startPack` saves a
 * pack in a fresh registry, connects it and returns a function that calls its tools, which the
 * workspace and git tests use on temporary folders. The install test puts all packs into one
 * registry and compares them with the catalogue. The refusal test starts the program directly,
 * because `builtinMcpInput` throws for an unknown pack and always gives a bound one a full path.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonObject } from '../../contracts/values.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { pdfOf } from '../workspace/fixtures/documents.ts';
import { BUILTIN_MCP_PACKS, builtinMcpInput, builtinMcpPackStatuses, servesWorkspace } from './builtin-mcp-catalog.ts';
import { callOf, openRegistry } from './testing/test-servers.ts';

/**
 * When git is not installed, spawnSync doesn't throw but leaves the status null, so the git test
 * is skipped.
 */
const hasGit = spawnSync('git', ['--version']).status === 0;

/** Answers a tool's structured result, or the text of its failure. */
async function startPack(packId: string, workspace?: string) {
  const { registry } = await openRegistry();
  // Allows 60 seconds for the start in place of the catalogue's 10.
  const { id } = await registry.save({ ...builtinMcpInput(packId, workspace), startupTimeoutMs: 60_000 });
  await registry.connect(id);
  return async (tool: string, args: JsonObject = {}) => {
    // The registry hands the output over as JSON text. A refusal is therefore an ordinary answer
    // with a false `ok`, and tests can compare its message directly.
    const output = JSON.parse((await registry.callTool(callOf(id, tool, args))).output);
    return output.ok ? output.structuredContent : output.content[0].text;
  };
}

test('all twelve install without a keyring, are recognised, and serve the read-only tools of their row', async () => {
  const { registry } = await openRegistry();
  const [here, elsewhere] = [temporaryFolder(), temporaryFolder()];
  // Saved one after another, since the comparison below expects the servers in the order of the
  // table.
  for (const { id } of BUILTIN_MCP_PACKS)
    await registry.save({ ...builtinMcpInput(id, here), startupTimeoutMs: 60_000 });
  const servers = await registry.list(true);
  expect(servers.map(({ tools }) => tools.map(({ name }) => name))).toEqual(
    BUILTIN_MCP_PACKS.map((pack) => pack.toolNames),
  );
  const sound = { readOnly: true, destructive: false, inputSchemaValid: true, outputSchema: 'valid' };
  // 32 is the number of tools over all packs, so a tool added to any pack changes it.
  expect(Object.values((await registry.agentTools()).metadata)).toEqual(Array(32).fill(expect.objectContaining(sound)));

  // Asked for a folder other than the one the packs were bound to, so exactly the two bound packs
  // must report a mismatch.
  const statuses = builtinMcpPackStatuses(servers, elsewhere);
  expect(statuses.every(({ installed }) => installed)).toBe(true);
  expect(statuses.filter(({ scopeMatches }) => !scopeMatches)).toMatchObject([
    { id: 'workspace', workspacePath: here },
    { id: 'git' },
  ]);
  // A renamed server is no longer recognised as installed, but servesWorkspace goes by the
  // arguments. The offer must still lose the 8 tools of the two bound packs: 32 - 8 = 24.
  await registry.save({ id: servers[6]?.id, name: '改了名' });
  const offered = await registry.agentTools({ includesServer: (server) => servesWorkspace(server, elsewhere) });
  expect(offered.tools).toHaveLength(24);
}, 90_000);

// `constructor` is a name that every plain object inherits, so looking the pack up as a property
// would find something. The second case has the workspace argument but no path in it.
test.each([
  [['--pack=constructor'], '需要指定有效的 Quillfen 内置 MCP 工具包。\n'],
  [['--pack=git', '--workspace='], '此工具包需要当前工作区路径。\n'],
])('the program refuses %j', (args, stderr) => {
  const [program = ''] = builtinMcpInput('data').args ?? [];
  expect(spawnSync(process.execPath, [program, ...args], { encoding: 'utf8' })).toMatchObject({
    status: 2,
    stderr,
    stdout: '',
  });
});

test('the workspace pack reads, searches and outlines its folder, and nothing outside it', async () => {
  // Each file stands for one rule: big.txt is one character over the limit of 200,000, excel.csv
  // is not valid UTF-8, and `soil` also occurs where the search must not find it.
  const root = temporaryFolder({
    'docs/a.md': '## 概况\r\nSoil pH\n第三章 结果与分析',
    'node_modules/b.md': 'soil',
    '1/2/3/4/5/6/deep.md': 'soil',
    'run.log': 'soil',
    'big.txt': 'x'.repeat(200_001),
    'excel.csv': Buffer.from('\xb2\xfa\xc1\xbf,1', 'latin1'),
    'paper.pdf': pdfOf([['Nitrogen balance']]),
  });
  // The type matters on Windows only, where a junction needs no special rights but an absolute
  // target.
  symlinkSync(join(root, 'docs'), join(root, 'link'), 'junction');
  const call = await startPack('workspace', root);
  // An absolute path is refused even when it points at a file inside the workspace.
  const refusals = {
    'docs\\..\\..\\x.md': '路径不能越出工作区。',
    'C:a.md': '只能使用工作区内的相对路径。',
    [join(root, 'docs/a.md')]: '只能使用工作区内的相对路径。',
    'link/a.md': '工作区符号链接不可访问。',
    'run.log': '此格式未列入文本读取白名单。',
    'big.txt': '只读取不超过 200 KB 的普通文本文件。',
  };
  for (const [path, refusal] of Object.entries(refusals))
    expect(await call('read_workspace_text', { path })).toBe(refusal);

  // The first five characters are `## 概况`, so the cut falls just before the line break. The untidy
  // path must lead to the same file.
  expect(await call('read_workspace_text', { path: './docs//a.md', maxChars: 5 })).toMatchObject({
    text: '## 概况',
    truncated: true,
  });
  // The root holds eight names, the link included, and seven are expected.
  expect((await call('list_workspace')).entries).toHaveLength(7);
  expect(await call('search_workspace_text', { query: 'SOIL' })).toEqual({
    matches: [{ path: 'docs/a.md', line: 2, preview: 'Soil pH' }],
    filesScanned: 2,
    truncated: false,
  });
  expect(await call('search_workspace_text', { query: '产量' })).toMatchObject({ matches: [{ preview: '产量,1' }] });
  expect(await call('read_workspace_text', { path: 'excel.csv' })).toMatchObject({ text: '产量,1' });
  // The second heading has no `#`: a numbered chapter title in plain text counts as level 1.
  expect((await call('outline_workspace_document', { path: 'docs/a.md' })).headings).toEqual([
    { line: 1, level: 2, title: '概况' },
    { line: 3, level: 1, title: '第三章 结果与分析' },
  ]);
  expect(await call('read_workspace_lines', { path: 'docs/a.md', startLine: 4 })).toBe('起始行超出文档范围。');
  expect((await call('read_workspace_lines', { path: 'paper.pdf' })).text).toContain('Nitrogen balance');
  expect((await call('search_workspace_documents', { query: 'nitrogen' })).matches).toMatchObject([
    { path: 'paper.pdf', kind: 'content' },
  ]);
});

test.skipIf(!hasGit)('the git pack (needs git) shows Chinese file names as they are', async () => {
  const root = temporaryFolder({ '土壤.md': '一' });
  const call = await startPack('git', root);
  // The folder is no repository yet, so this is the text of a failure.
  expect(await call('git_status')).toContain('git');
  // Identity and signing are set for each command, so the commit works whatever the machine's own
  // git settings are.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b.c', '-c', 'commit.gpgsign=false', ...args], {
      cwd: root,
    });
  git('init', '-b', 'trial');
  git('add', '.');
  git('commit', '-m', '初稿');
  writeFileSync(join(root, '土壤.md'), '二二');
  // By default git prints such names as quoted escapes; the tool must give them unescaped. The
  // leading space means changed but not staged.
  expect(await call('git_status')).toEqual({ branch: 'trial', changes: [' M 土壤.md'], truncated: false });
  expect((await call('git_log')).commits).toMatchObject([
    { title: '初稿', date: expect.stringMatching(/^\d{4}-\d\d-\d\d$/) },
  ]);

  const trace = join(temporaryFolder(), 'trace');
  const settings = { 'core.fsmonitor': '', 'filter.own.clean': '', 'gpg.program': '', 'log.showSignature': 'true' };
  // Every setting but the last becomes a command that creates the trace file, so a pack that let
  // git run one of them would leave proof.
  for (const [name, value] of Object.entries(settings)) git('config', name, value || `touch ${trace}; cat`);
  // Ties the Markdown files to the filter configured above; without this line git would have no
  // reason to run it.
  writeFileSync(join(root, '.git/info/attributes'), '*.md filter=own');
  writeFileSync(join(root, '土壤.md'), '三三');
  expect((await call('git_status')).changes).toEqual([' M 土壤.md']);
  expect((await call('git_log')).commits).toHaveLength(1);
  expect(existsSync(trace)).toBe(false);
});

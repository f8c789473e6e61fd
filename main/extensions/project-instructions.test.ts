/*
 * Builds small home folders and checks which instruction files are loaded, in which order, and how
 * the byte budget cuts them. The last test covers the starter file.
 */
import { readFileSync, symlinkSync } from 'node:fs';
import { join, relative } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { initializeProjectInstructions, loadProjectInstructions } from './project-instructions.ts';

beforeEach(() => {
  // Blank text counts as unset, so a developer's own setting can't replace the `.codex` folder
  // under the test's home. Vitest runs the returned function after each test.
  vi.stubEnv('CODEX_HOME', '  ');
  return () => vi.unstubAllEnvs();
});

test('files load from the home folder down to the workspace, which may itself be a link', async () => {
  const home = temporaryFolder({
    '.codex/AGENTS.md': '全局',
    'AGENTS.md': '仓库之外',
    'repo/.git': 'gitdir: elsewhere',
    'repo/AGENTS.override.md': ' \n',
    'repo/AGENTS.md': '根',
    'repo/a/b/AGENTS.override.md': '覆盖',
    'repo/a/b/AGENTS.md': '被覆盖',
  });
  // Would appear between the root's text and the override if links were followed.
  symlinkSync(join(home, 'AGENTS.md'), join(home, 'repo/a/AGENTS.md'));
  symlinkSync(join(home, 'repo/a/b'), join(home, 'shortcut'), 'junction');
  const loaded = await loadProjectInstructions(join(home, 'shortcut'), undefined, home);
  // The bytes are 6 + 2 + 3 + 2 + 6 = 19, separators included. The blank override at the root
  // gives way to `AGENTS.md`.
  expect(loaded).toMatchObject({
    content: '全局\n\n根\n\n覆盖',
    totalBytes: 19,
    truncated: false,
    projectRoot: join(home, 'repo'),
  });
  expect(loaded.sources.map(({ scope }) => scope)).toEqual(['global', 'project', 'project']);
  await expect(loadProjectInstructions(join(home, 'AGENTS.md'))).rejects.toThrow('项目指令只能从真实工作目录加载。');
});

// `土壤` takes 6 bytes and the separator 2, so 10 leaves room for `ab` and 11 for all of `abc`. The
// parent's file never shows, as there is no repository.
test.each([
  [5, '土', true],
  [7, '土壤', true],
  [10, '土壤\n\nab', true],
  [11, '土壤\n\nabc', false],
])('a budget of %i bytes takes %j', async (budget, content, truncated) => {
  const home = temporaryFolder({ '.codex/AGENTS.md': '土壤', 'AGENTS.md': '上级', 'work/AGENTS.md': 'abc' });
  expect(await loadProjectInstructions(join(home, 'work'), budget, home)).toMatchObject({ content, truncated });
});

test('the starter file is written once, and never through a link', async () => {
  const [root, linked] = [temporaryFolder(), temporaryFolder()];
  const { created, path } = await initializeProjectInstructions(root);
  expect([created, relative(root, path)]).toEqual([true, 'AGENTS.md']);
  // Ten lines and the empty piece after the last line break.
  expect(readFileSync(path, 'utf8').split('\n')).toHaveLength(11);
  expect((await initializeProjectInstructions(root)).created).toBe(false);
  symlinkSync(path, join(linked, 'AGENTS.md'));
  await expect(initializeProjectInstructions(linked)).rejects.toThrow('项目空间之外');
});

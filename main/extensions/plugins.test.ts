/*
 * Runs the registry against real temporary folders, with one subfolder for each kind of plugin
 * root and `source` as the folder to install from. The tests follow one plugin from installation
 * to removal, then check that refused sources leave the managed folder empty.
 */
import { readdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { PluginRegistry } from './plugins.ts';

/**
 * Writes a valid manifest in which the given fields replace the defaults, so a case names just
 * what it changes. An empty `mcpServers` object still produces a file; leaving it out produces
 * none.
 */
function pluginFiles(folder: string, manifest: object = {}, mcpServers?: object): Record<string, string> {
  const fields = { name: 'field-kit', version: '1.2.0-beta.1', description: '田间工具', ...manifest };
  return {
    [`${folder}/.codex-plugin/plugin.json`]: JSON.stringify(fields),
    ...(mcpServers && { [`${folder}/.mcp.json`]: JSON.stringify({ mcpServers }) }),
  };
}

async function openPlugins(files: Record<string, string>) {
  const root = temporaryFolder(files);
  const managedRoot = join(root, 'managed');
  const registry = new PluginRegistry({
    managedRoot,
    codexRoot: join(root, 'codex'),
    builtinRoot: join(root, 'builtin'),
  });
  await registry.initialize();
  return { root, registry, managedRoot, install: () => registry.installFromFolder(join(root, 'source')) };
}

test('a plugin is installed, offers its servers, is hidden by the workspace, and is removed', async () => {
  const servers = {
    lab: { command: 'node', args: ['${CLAUDE_PLUGIN_ROOT}/lab.js'], env: { DATA: '${pluginRoot}/data' } },
    远程: { url: 'http://[::1]:9/mcp?key=1', headers: { 'X-Key': '1' } },
  };
  // The source mixes what must be normalised or skipped: backslashes in the skills path, a
  // lower-case `skill.md`, and a `.git` folder. The workspace copy has the same plugin name as the
  // source, and `Broken` is no valid name because of its capital.
  const { root, registry, managedRoot, install } = await openPlugins({
    ...pluginFiles('source', { skills: '.\\skills\\', hooks: {} }, servers),
    'source/skills/b/c/skill.md': '',
    'source/skills/a/SKILL.md': '',
    'source/.git/HEAD': '',
    ...pluginFiles('work/plugins/copy'),
    ...pluginFiles('builtin/kit', { name: 'a-kit' }),
    ...pluginFiles('codex/broken', { name: 'Broken' }),
  });
  const path = join(managedRoot, 'field-kit');
  // Skill names are the folder names, without the `b` above `c`. An empty `hooks` object counts as
  // having hooks, and the remote target has lost its path and key.
  expect(await install()).toMatchObject({
    id: 'quillfen:field-kit',
    path,
    skillNames: ['a', 'c'],
    hasHooks: true,
    mcpServers: [{ target: 'node' }, { name: '远程', transport: 'streamable-http', target: 'http://[::1]:9' }],
  });
  await expect(install()).rejects.toThrow('插件已存在：field-kit');
  expect(readdirSync(path).sort()).toEqual(['.codex-plugin', '.mcp.json', 'skills']);
  expect(await registry.mcpServerInput('quillfen:field-kit', 'lab')).toMatchObject({
    name: 'field-kit · lab',
    args: [`${path}/lab.js`],
    environment: { DATA: `${path}/data` },
    workingDirectory: path,
  });

  // With a workspace given, its `field-kit` hides the installed one, and the invalid Codex plugin
  // is left out.
  expect((await registry.list(join(root, 'work'))).map(({ id }) => id)).toEqual([
    'builtin:a-kit',
    'workspace:field-kit',
  ]);
  // `remove` looks without a workspace, so this id is not found at all, while the built-in plugin
  // is found and refused.
  await expect(registry.remove('workspace:field-kit')).rejects.toThrow('插件不存在。');
  await expect(registry.remove('builtin:a-kit')).rejects.toThrow('不能从 Quillfen 中删除');
  await registry.remove('quillfen:field-kit');
  expect(readdirSync(managedRoot)).toEqual([]);
});

// Each row holds manifest changes, declared servers and a part of the expected message. Most rows
// fail before copying; the missing `skills` folder is noticed only in the finished copy, so that
// row also covers the clean-up.
test.each<[object, object | undefined, string]>([
  [{ name: '../up' }, undefined, 'kebab-case'],
  [{ version: '1.0' }, undefined, '有效语义版本'],
  [{ skills: '../shared' }, undefined, 'skills包含无效路径片段。'],
  [{ mcp: '/etc/mcp.json' }, undefined, 'mcp必须是插件内相对路径。'],
  [{ mcp: 'gone.json' }, undefined, 'manifest 指向的 MCP 配置文件不存在。'],
  [{ skills: 'gone' }, undefined, '插件安装后校验失败。'],
  [{}, {}, '插件 MCP 服务数量应为 1–20 个。'],
  [{}, { a: { command: 'x', url: 'https://a.cn' } }, '必须二选一'],
  [{}, { a: { command: 'x', args: null } }, '的参数无效。'],
  [{}, { a: { url: 'http://192.168.1.2' } }, '必须使用 HTTPS 或本机 HTTP。'],
])('%j with the servers %j is refused and leaves nothing', async (manifest, servers, refusal) => {
  const { managedRoot, install } = await openPlugins(pluginFiles('source', manifest, servers));
  await expect(install()).rejects.toThrow(refusal);
  expect(readdirSync(managedRoot)).toEqual([]);
});

test('a link at any depth fails the installation and leaves nothing', async () => {
  const { root, managedRoot, install } = await openPlugins({ ...pluginFiles('source'), 'source/a/b/c': '' });
  // The link lies below two folders that are copied before it is met, so a partly filled
  // destination has to be cleared. The `junction` type matters on Windows only.
  symlinkSync(root, join(root, 'source/a/b/out'), 'junction');
  await expect(install()).rejects.toThrow('插件包含符号链接，已拒绝安装：out');
  expect(readdirSync(managedRoot)).toEqual([]);
});

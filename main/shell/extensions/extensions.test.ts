/*
 * Tests how packs and plugin servers are installed, activated and removed, and how a turn's modes
 * become a call policy. The server tests use real registries over a temporary folder and dispose
 * of the MCP registry when the test finishes. The policy test is a plain table and needs no
 * registry.
 */
import { expect, onTestFinished, test } from 'vitest';
import type { AutonomyMode, InteractionMode } from '../../../contracts/task.ts';
import { createSecretStore } from '../../base/secret-store.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { buildExtensionServices } from './extension-services.ts';
import { callPolicy } from './run-members.ts';
import { ServerSetup } from './server-setup.ts';

async function openSetup(files: Record<string, string> = {}) {
  const home = temporaryFolder(files);
  // One folder serves as both home and userData, so a file given as plugins/kit/… lands in the
  // managed plugin root.
  const services = buildExtensionServices({ home, userData: home, documents: home }, createSecretStore(undefined));
  await services.mcpRegistry.initialize();
  onTestFinished(() => services.mcpRegistry.dispose());
  return { home, servers: services.mcpRegistry, setup: new ServerSetup(services) };
}

test('overlapping installations of a pack save it once; another workspace rebinds it and keeps its lists', async () => {
  const { home, servers, setup } = await openSetup();
  // Both calls start before either has finished. The second must wait its turn, find the saved
  // server and only connect it, which leaves updatedAt as it was.
  const [first, second] = await Promise.all([setup.installPack('git', home), setup.installPack('git', home)]);
  expect(second).toMatchObject({ id: first.id, updatedAt: first.updatedAt });
  // Switched off here, so the next installation has to switch the server on again as well as
  // change its workspace.
  await servers.save({ id: first.id, enabled: false, disabledTools: ['git_log'] });
  const elsewhere = temporaryFolder();
  const rebound = await setup.installPack('git', elsewhere);
  expect(rebound).toMatchObject({ id: first.id, status: 'connected', tools: [{ name: 'git_status' }] });
  expect(rebound.args.at(-1)).toBe(`--workspace=${elsewhere}`);
});

test("a plugin's server stays saved when it fails, is never swapped for another, and goes with its plugin", async () => {
  const { home, servers, setup } = await openSetup({
    'plugins/kit/.codex-plugin/plugin.json': '{"name":"kit","version":"1.0.0","description":"工具"}',
    'plugins/kit/.mcp.json': '{"mcpServers":{"lab":{"command":"no-such-program","args":[" a "]}}}',
  });
  const activate = () => setup.activatePluginServer('quillfen:kit', 'lab', temporaryFolder());
  // The first activation saves the server and absorbs the failed connection, so it resolves with a
  // status. The second finds the server already saved and connects it directly, so the same
  // failure rejects.
  const { id, status } = await activate();
  expect(status).toBe('failed');
  await expect(activate()).rejects.toThrow('ENOENT');
  // Only the command changes, from no-such-program to node, which is enough to make the saved
  // target differ from the plugin's.
  await servers.save({ id, command: 'node' });
  await expect(activate()).rejects.toThrow('同名 MCP 服务已存在但配置不同');

  // This name also begins with "kit", so removal by the bare plugin name would wrongly take it
  // along.
  await servers.save({ name: 'kit-2 · lab', transport: 'stdio', command: 'node', workingDirectory: home });
  await setup.removePlugin('quillfen:kit');
  expect(await servers.list()).toMatchObject([{ name: 'kit-2 · lab' }]);
});

test.each<[InteractionMode, AutonomyMode, boolean, string[]]>([
  ['plan', 'full-access', false, ['readOnlyOnly']],
  ['agent', 'read-only', false, ['readOnlyOnly']],
  ['agent', 'standard', false, ['riskApprovalOnly']],
  ['agent', 'confirm-writes', false, ['forceApproval']],
  ['agent', 'full-access', false, ['bypassApproval']],
  ['agent', 'full-access', true, ['forceApproval']],
])(
  '%s mode with %s autonomy (untrusted content: %s) sets %j',
  (interactionMode, autonomyMode, forceApproval, flags) => {
    const policy = callPolicy({ interactionMode, autonomyMode, workspacePath: '.' }, { forceApproval });
    // Only flags that are exactly true remain, so the includesServer function and the false or
    // undefined entries drop out. For full access with untrusted content, bypassApproval is false
    // and forceApproval is true, which leaves one flag.
    expect(Object.entries(policy).flatMap(([flag, value]) => (value === true ? flag : []))).toEqual(flags);
  },
);

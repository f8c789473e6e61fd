/*
 * Finds plugins in four roots, installs them into the managed one and removes them from there. A
 * record is put together from the manifest, the skill folders and the declared servers. Looking up
 * an id goes through the full listing, so a plugin hidden by a namesake cannot be read by its id
 * either. `initialize` creates the managed folder that installation fills.
 */
import { mkdir, rm, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import type { McpServerInput, PluginRecord, PluginSource } from '../../../contracts/extensions.ts';
import { pathKey } from '../../workspace/workspace.ts';
import { unlessAbsent } from '../absent-files.ts';
import { entriesOf, fillNewFolder } from '../folders.ts';
import { compareNames, firstOfEachName } from '../name-order.ts';
import { discoverSkillDirectories } from '../skills/discovery.ts';
import { copyPluginTree } from './copy-tree.ts';
import { readPluginMcpServers } from './declared-servers.ts';
import { manifestPath, readManifest } from './manifest.ts';

export interface PluginRoots {
  /** The application's own plugin folder: the only one that it installs into and removes from. */
  managedRoot: string;
  codexRoot: string;
  builtinRoot: string;
}

const MAX_ROOT_ENTRIES = 500;

const pathExists = async (path: string) => (await unlessAbsent(stat(path))) !== undefined;

/**
 * Throws for a missing folder, since the manifest has named it. A skill is called after its
 * folder.
 */
async function discoverSkillNames(skillsPath: string): Promise<string[]> {
  if (!(await pathExists(skillsPath))) throw new Error('manifest 指向的 skills 目录不存在。');
  return (await discoverSkillDirectories(skillsPath)).map(({ path }) => basename(path)).sort(compareNames);
}

/**
 * Builds the record, and rejects if any part of the plugin is invalid. The id joins the source and
 * the manifest's name, not the folder's: a workspace folder `copy` may hold `workspace:field-kit`.
 */
async function readPlugin(path: string, source: PluginSource): Promise<PluginRecord> {
  const manifest = await readManifest(path);
  const { name, displayName, version, description, hasHooks } = manifest;
  const skillsPath = manifest.skills && resolve(path, manifest.skills);
  const skillNames = skillsPath ? await discoverSkillNames(skillsPath) : [];
  // Only previews go into the record; `mcpServerInput` reads the full configuration again.
  const mcpServers = (await readPluginMcpServers(path, manifest)).map(({ preview }) => preview);
  return {
    id: `${source}:${name}`,
    name,
    displayName,
    version,
    description,
    path,
    source,
    managed: source === 'quillfen',
    skillsPath,
    skillNames,
    skillCount: skillNames.length,
    hasMcp: mcpServers.length > 0,
    mcpServers,
    hasApp: manifest.apps !== undefined || (await pathExists(join(path, '.app.json'))),
    hasHooks,
    updatedAt: (await stat(manifestPath(path))).mtime.toISOString(),
  };
}

/** Invalid plugins are left out: only installing one tells what is wrong with it. */
async function scanRoot(root: string, source: PluginSource): Promise<PluginRecord[]> {
  // The limit applies before files are filtered out, so loose files use up places too.
  const folders = (await entriesOf(root)).slice(0, MAX_ROOT_ENTRIES).filter((entry) => entry.isDirectory());
  const plugins: PluginRecord[] = [];
  for (const { name } of folders) {
    const plugin = await readPlugin(join(root, name), source).catch(() => undefined);
    if (plugin) plugins.push(plugin);
  }
  return plugins;
}

/** Keeps no state: every call reads the folders afresh. */
export class PluginRegistry {
  constructor(private readonly options: PluginRoots) {}

  async initialize(): Promise<void> {
    await mkdir(this.options.managedRoot, { recursive: true });
  }

  async list(workspaceRoot?: string): Promise<PluginRecord[]> {
    const { managedRoot, codexRoot, builtinRoot } = this.options;
    // `Promise.all` keeps this order whichever scan ends first. On equal names the workspace comes
    // before the managed folder, then Codex, then the built-in plugins.
    const inOrderOfPrecedence = await Promise.all([
      workspaceRoot ? scanRoot(join(workspaceRoot, 'plugins'), 'workspace') : Promise.resolve([]),
      scanRoot(managedRoot, 'quillfen'),
      scanRoot(codexRoot, 'codex'),
      scanRoot(builtinRoot, 'builtin'),
    ]);
    // Namesakes are dropped while the list is still in order of precedence; sorting by name comes
    // last.
    return firstOfEachName(inOrderOfPrecedence.flat()).sort((a, b) => compareNames(a.name, b.name));
  }

  /**
   * Pass the same workspace as for the listing: without it, workspace plugins are not found, and
   * those they hide appear.
   */
  async read(id: string, workspaceRoot?: string): Promise<PluginRecord> {
    const plugin = (await this.list(workspaceRoot)).find((listed) => listed.id === id);
    if (!plugin) throw new Error('插件不存在。');
    return plugin;
  }

  /**
   * Checks the source before a folder is made, so faults in the manifest or the servers keep their
   * own message.
   */
  async installFromFolder(sourceRoot: string): Promise<PluginRecord> {
    const source = resolve(sourceRoot);
    if (!(await stat(source)).isDirectory()) throw new Error('插件来源必须是文件夹。');
    const manifest = await readManifest(source);
    await readPluginMcpServers(source, manifest);
    const destination = join(this.options.managedRoot, manifest.name);
    return fillNewFolder(destination, `插件已存在：${manifest.name}`, async () => {
      await copyPluginTree(source, destination);
      // Reads the copy, so the record's paths point to the installed plugin. A missing skills
      // folder first shows here, and its message is kept as the cause.
      return readPlugin(destination, 'quillfen').catch((cause: unknown) => {
        throw new Error('插件安装后校验失败。', { cause });
      });
    });
  }

  /**
   * Takes the name as declared, such as `lab`, not the composed `field-kit · lab` that the input
   * carries.
   */
  async mcpServerInput(pluginId: string, serverName: string, workspaceRoot?: string): Promise<McpServerInput> {
    const { path } = await this.read(pluginId, workspaceRoot);
    const declared = await readPluginMcpServers(path, await readManifest(path));
    const server = declared.find(({ preview }) => preview.name === serverName);
    if (!server) throw new Error('插件 MCP 服务不存在。');
    return server.input;
  }

  /** `release` ends what still uses the folder: Windows won't delete one in which a process runs. */
  async remove(id: string, release?: (plugin: PluginRecord) => Promise<unknown>): Promise<PluginRecord> {
    // No workspace is passed, so a workspace plugin of the same name can't hide the managed one.
    const plugin = await this.read(id);
    if (!plugin.managed) throw new Error('工作区或 Codex 管理的插件不能从 Quillfen 中删除。');
    // The folder must lie directly in the managed root, because everything below it is about to be
    // deleted.
    if (pathKey(dirname(plugin.path)) !== pathKey(this.options.managedRoot)) {
      throw new Error('插件删除路径超出 Quillfen 管理目录。');
    }
    // Awaited before the deletion; if it rejects, the folder stays.
    await release?.(plugin);
    // Retries help when a file is still briefly locked. A folder that has vanished meanwhile is an
    // error, as `force` is not set.
    await rm(plugin.path, { recursive: true, maxRetries: 3 });
    return plugin;
  }
}

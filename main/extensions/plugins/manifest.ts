/*
 * Reads `.codex-plugin/plugin.json` below a plugin's root and turns it into checked fields. Text
 * is trimmed, paths are brought into one form, and the first failed check throws. Whether the
 * paths exist is left to the code that follows them.
 */
import { isAbsolute, join } from 'node:path';
import { errorMessage } from '../../../contracts/errors.ts';
import { isRecord, trimmedText } from '../../../contracts/values.ts';
import { readExtensionFile } from '../extension-file.ts';

export interface PluginManifest {
  name: string;
  version: string;
  description: string;
  displayName?: string;
  /** These three are paths inside the plugin, beginning with "./". */
  skills?: string;
  apps?: string;
  mcp?: string;
  hasHooks: boolean;
}

const MAX_DESCRIPTION_CHARS = 1_000;
const MAX_DISPLAY_NAME_CHARS = 100;

export const manifestPath = (pluginRoot: string) => join(pluginRoot, '.codex-plugin', 'plugin.json');

/**
 * A value that is not a string counts as absent, but an empty string is refused. `.\skills\`
 * becomes `./skills`, while `../shared` throws because of its `..` segment.
 */
function ensureRelativePath(value: unknown, label: string): string | undefined {
  if (typeof value !== 'string') return undefined;
  if (!value || isAbsolute(value) || value.includes('\0')) throw new Error(`${label}必须是插件内相对路径。`);
  const segments = value.replaceAll('\\', '/').replace(/^\.\//, '').split('/');
  // Drops trailing slashes but keeps the last segment, so `./` leaves one empty segment for the
  // next check to refuse.
  while (segments.length > 1 && segments.at(-1) === '') segments.pop();
  if (segments.some((segment) => ['', '.', '..'].includes(segment))) throw new Error(`${label}包含无效路径片段。`);
  return `./${segments.join('/')}`;
}

async function readManifestFile(pluginRoot: string): Promise<unknown> {
  try {
    return JSON.parse(await readExtensionFile(manifestPath(pluginRoot)));
  } catch (error) {
    throw new Error(`无法读取 .codex-plugin/plugin.json：${errorMessage(error)}`);
  }
}

export async function readManifest(pluginRoot: string): Promise<PluginManifest> {
  const fields = await readManifestFile(pluginRoot);
  if (!isRecord(fields)) throw new Error('插件 manifest 必须是 JSON 对象。');
  const name = trimmedText(fields.name);
  // The registry uses this name as a folder name, so it must hold no separators or dots.
  if (!/^[a-z0-9][a-z0-9-]{0,63}$/.test(name)) throw new Error('插件 name 必须是 1–64 位 kebab-case 名称。');
  const version = trimmedText(fields.version);
  // All three numbers are needed: `1.0` fails, `1.2.0-beta.1` passes.
  if (!/^\d+\.\d+\.\d+(?:[-+][A-Za-z0-9.-]+)?$/.test(version)) throw new Error('插件 version 必须是有效语义版本。');
  const description = trimmedText(fields.description);
  if (!description || description.length > MAX_DESCRIPTION_CHARS)
    throw new Error('插件 description 应为 1–1000 个字符。');
  // Optional, but a blank string is an error rather than an absent name.
  const displayName = typeof fields.displayName === 'string' ? fields.displayName.trim() : undefined;
  if (displayName !== undefined && (!displayName || displayName.length > MAX_DISPLAY_NAME_CHARS)) {
    throw new Error('插件 displayName 应为 1–100 个字符。');
  }
  return {
    name,
    version,
    description,
    displayName,
    skills: ensureRelativePath(fields.skills, 'skills'),
    apps: ensureRelativePath(fields.apps, 'apps'),
    mcp: ensureRelativePath(fields.mcp, 'mcp'),
    hasHooks: Boolean(fields.hooks),
  };
}

// The MCP servers that a plugin declares. One becomes a configured server only when the user activates it.

import { lstat, readFile, realpath } from 'node:fs/promises';
import { resolve } from 'node:path';
import { type McpServerInput, type PluginMcpPreview, pluginServerName } from '../../../contracts/extensions.ts';
import { isRecord, type JsonObject, trimmedText } from '../../../contracts/values.ts';
import { isWithinRoot } from '../../workspace/workspace.ts';
import { unlessAbsent } from '../absent-files.ts';
import { isLocalHost } from '../servers/server-config.ts';
import type { PluginManifest } from './manifest.ts';

/**
 * The two halves serve different readers: `preview` has just a name, a transport and a short
 * target, while `input` is the full configuration with arguments, environment and headers.
 */
export interface PluginMcpServer {
  preview: PluginMcpPreview;
  input: McpServerInput;
}

const MAX_MCP_CONFIG_BYTES = 100_000;
const MAX_DECLARED_SERVERS = 20;
const MAX_ARGUMENTS = 50;
const MAX_ARGUMENT_CHARS = 1_000;
const MAX_VALUE_CHARS = 4_000;
const SERVER_NAME = /^[\p{L}\p{N}_.-]{1,64}$/u;
const VARIABLE_NAME = /^[A-Za-z_]\w{0,100}$/;
const HEADER_NAME = /^[A-Za-z0-9-]{1,100}$/;
/**
 * Both spellings stand for the plugin's folder, so `${pluginRoot}/data` becomes a path inside it.
 */
const ROOT_PLACEHOLDER = /\$\{(?:pluginRoot|CLAUDE_PLUGIN_ROOT)\}/g;

function isArgumentList(value: unknown): value is string[] {
  if (!Array.isArray(value) || value.length > MAX_ARGUMENTS) return false;
  return value.every((item) => typeof item === 'string' && item.length <= MAX_ARGUMENT_CHARS);
}

/**
 * Checks names and values together; one bad entry fails the whole map.
 */
function isTextMap(value: unknown, names: RegExp): value is Record<string, string> {
  if (!isRecord(value)) return false;
  return Object.entries(value).every(
    ([name, text]) => names.test(name) && typeof text === 'string' && text.length <= MAX_VALUE_CHARS,
  );
}

/**
 * Turns one entry of `mcpServers` into a server or throws; nothing is repaired or skipped.
 */
function readDeclaration(pluginRoot: string, pluginName: string, name: string, declaration: unknown): PluginMcpServer {
  if (!SERVER_NAME.test(name) || !isRecord(declaration)) throw new Error('插件 MCP 服务名称或配置无效。');
  // The replacer is a function so that the path goes in literally. As a plain string, a `$&` in a
  // folder name would be read as a replacement pattern.
  const withRoot = (text: string) => text.replace(ROOT_PLACEHOLDER, () => pluginRoot);
  const command = withRoot(trimmedText(declaration.command));
  const address = trimmedText(declaration.url);
  // Equal truth values mean that both or neither were given, and both cases are refused.
  if (Boolean(command) === Boolean(address)) throw new Error(`插件 MCP 服务 ${name} 必须二选一提供 command 或 url。`);
  // Arguments count for a command only; beside a `url` they are ignored. An explicit `null` is not
  // `undefined`, so it reaches the check and is refused.
  const args = command && declaration.args !== undefined ? declaration.args : [];
  if (!isArgumentList(args)) throw new Error(`插件 MCP 服务 ${name} 的参数无效。`);
  // `env` wins over `environment`; the two are not merged.
  const variables = declaration.env ?? declaration.environment ?? {};
  if (!isTextMap(variables, VARIABLE_NAME)) throw new Error(`插件 MCP 服务 ${name} 的环境变量无效。`);
  const headers = declaration.headers ?? {};
  if (!isTextMap(headers, HEADER_NAME)) throw new Error(`插件 MCP 服务 ${name} 的请求头无效。`);
  const bearerTokenEnvVar = trimmedText(declaration.bearerTokenEnvVar) || undefined;
  if (bearerTokenEnvVar && !VARIABLE_NAME.test(bearerTokenEnvVar)) {
    throw new Error(`插件 MCP 服务 ${name} 的认证环境变量无效。`);
  }

  // The part that both transports share. Placeholders are filled in environment values here, but
  // not in headers or the address.
  const common: McpServerInput = {
    name: pluginServerName(pluginName, name),
    approvalMode: 'prompt',
    environment: Object.fromEntries(Object.entries(variables).map(([variable, text]) => [variable, withRoot(text)])),
  };
  if (command) {
    return {
      preview: { name, transport: 'stdio', target: command },
      input: { ...common, transport: 'stdio', command, args: args.map(withRoot), workingDirectory: pluginRoot },
    };
  }
  const url = new URL(address);
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && isLocalHost(url))) {
    throw new Error(`插件 MCP 服务 ${name} 必须使用 HTTPS 或本机 HTTP。`);
  }
  // The origin drops path and query, so a key in the address stays out of the preview while
  // `input` keeps it.
  return {
    preview: { name, transport: 'streamable-http', target: url.origin },
    input: { ...common, transport: 'streamable-http', url: url.href, headers, bearerTokenEnvVar },
  };
}

/**
 * Answers the parsed file, or undefined if the plugin has none at the default place. A file that
 * the manifest names must exist.
 */
async function readDeclarationFile(pluginRoot: string, { mcp }: PluginManifest): Promise<JsonObject | undefined> {
  const path = resolve(pluginRoot, mcp ?? '.mcp.json');
  const entry = await unlessAbsent(lstat(path));
  if (!entry && mcp) throw new Error('manifest 指向的 MCP 配置文件不存在。');
  if (!entry) return undefined;
  // `lstat` reveals a link at the file itself, and the resolved paths reveal one in a folder above
  // it. The root is resolved too, since it may itself be reached through a link.
  if (entry.isSymbolicLink() || !isWithinRoot(await realpath(pluginRoot), await realpath(path))) {
    throw new Error('插件 MCP 配置路径超出插件目录或指向符号链接。');
  }
  // The size is checked before the file is read into memory.
  if (!entry.isFile() || entry.size > MAX_MCP_CONFIG_BYTES)
    throw new Error('插件 MCP 配置必须是不超过 100 KB 的 JSON 文件。');
  const file: unknown = JSON.parse(await readFile(path, 'utf8'));
  if (!isRecord(file)) throw new Error('插件 MCP 配置格式无效。');
  return file;
}

/**
 * A plugin without a configuration file has no servers, but an existing file must declare 1 to 20.
 * One bad declaration rejects the whole call, and with it the reading of the plugin.
 */
export async function readPluginMcpServers(pluginRoot: string, manifest: PluginManifest): Promise<PluginMcpServer[]> {
  const file = await readDeclarationFile(pluginRoot, manifest);
  if (!file) return [];
  if (!isRecord(file.mcpServers)) throw new Error('插件 MCP 配置必须包含 mcpServers 对象。');
  const declarations = Object.entries(file.mcpServers);
  if (declarations.length === 0 || declarations.length > MAX_DECLARED_SERVERS) {
    throw new Error('插件 MCP 服务数量应为 1–20 个。');
  }
  return declarations.map(([name, declaration]) => readDeclaration(pluginRoot, manifest.name, name, declaration));
}

// Reads a server's configuration, from a page or from the state file.

import { randomUUID } from 'node:crypto';
import { isAbsolute, resolve } from 'node:path';
import {
  DEFAULT_STARTUP_TIMEOUT_MS,
  DEFAULT_TOOL_TIMEOUT_MS,
  MCP_APPROVAL_MODES,
  MCP_TRANSPORTS,
  type McpServerSettings,
  STARTUP_TIMEOUT_RANGE_MS,
  TOOL_TIMEOUT_RANGE_MS,
} from '../../../contracts/extensions.ts';
import {
  asRecord,
  clamp,
  distinct,
  isFiniteNumber,
  isOneOf,
  type JsonObject,
  trimmedText,
} from '../../../contracts/values.ts';

export interface McpServerConfig extends Omit<McpServerSettings, 'environmentKeys' | 'headerKeys'> {
  /** Secret, like the headers: sealed in the file and never sent to a page. */
  environment: Record<string, string>;
  headers: Record<string, string>;
  updatedAt: string;
}

export const MAX_SERVERS = 24;
const MAX_NAME_CHARS = 80;
const MAX_ARGUMENTS = 80;
const MAX_LISTED_TOOLS = 200;
const MAX_ITEM_CHARS = 256;
const MAX_MAP_ENTRIES = 64;
const MAX_MAP_VALUE_CHARS = 16_384;
const MAX_PATH_CHARS = 1_000;

export function isLocalHost({ hostname }: URL): boolean {
  return ['localhost', '127.0.0.1', '[::1]'].includes(hostname);
}

function readList(value: unknown, limit: number): string[] {
  const list = value ?? [];
  if (!Array.isArray(list) || list.length > limit) throw new Error(`MCP 字符串列表最多包含 ${limit} 项。`);
  return list.map((item: unknown) => {
    if (typeof item !== 'string' || !item.trim() || item.length > MAX_ITEM_CHARS) {
      throw new Error('MCP 列表项为空或过长。');
    }
    return item.trim();
  });
}

/** Names typed in Chinese come with Chinese marks between them, which no tool's name holds. */
function readToolNames(value: unknown): string[] {
  const split = (item: unknown) => (typeof item === 'string' ? item.split(/\s*[、，；]\s*/).filter(Boolean) : [item]);
  return distinct(readList(Array.isArray(value) ? value.flatMap(split) : value, MAX_LISTED_TOOLS));
}

function readMap(value: unknown, label: string): Record<string, string> {
  const entries = Object.entries(asRecord(value));
  if (entries.length > MAX_MAP_ENTRIES) throw new Error(`${label}最多包含 ${MAX_MAP_ENTRIES} 项。`);
  return Object.fromEntries(
    entries.map(([givenName, text]) => {
      const name = givenName.trim();
      if (!/^[A-Za-z_][\w.-]{0,127}$/.test(name)) throw new Error(`${label}名称无效：${givenName}`);
      if (typeof text !== 'string' || text.length > MAX_MAP_VALUE_CHARS || text.includes('\0')) {
        throw new Error(`${label}${name} 的值无效或过长。`);
      }
      return [name, text];
    }),
  );
}

function readTimeout(value: unknown, fallback: number, { min, max }: { min: number; max: number }): number {
  if (value === undefined) return fallback;
  if (!isFiniteNumber(value)) throw new Error('MCP 超时必须是有限数值。');
  return clamp(Math.round(value), min, max);
}

function readProcessTarget(input: JsonObject) {
  const command = trimmedText(input.command);
  if (!command || command.length > MAX_PATH_CHARS || /[\0\r\n]/.test(command)) {
    throw new Error('STDIO MCP 必须提供有效命令。');
  }
  const folder = trimmedText(input.workingDirectory);
  if (folder && (!isAbsolute(folder) || folder.length > MAX_PATH_CHARS))
    throw new Error('MCP 工作目录必须是绝对路径。');
  return { command, workingDirectory: folder ? resolve(folder) : undefined };
}

function readRemoteTarget(input: JsonObject) {
  const bearerTokenEnvVar = trimmedText(input.bearerTokenEnvVar) || undefined;
  if (bearerTokenEnvVar && !/^[A-Za-z_]\w{0,127}$/.test(bearerTokenEnvVar)) {
    throw new Error('Bearer Token 环境变量名称无效。');
  }
  const address = trimmedText(input.url);
  if (!URL.canParse(address)) throw new Error('MCP URL 无效。');
  const url = new URL(address);
  if (url.username || url.password) throw new Error('MCP URL 不得内嵌用户名或密码。');
  if (!['http:', 'https:'].includes(url.protocol)) throw new Error('MCP Streamable HTTP 仅支持 HTTP/HTTPS。');
  if (url.protocol === 'http:' && !isLocalHost(url)) throw new Error('非本机 MCP 服务必须使用 HTTPS。');
  return { url: url.href, bearerTokenEnvVar };
}

export function validateInput(value: unknown, existingId?: string, existingUpdatedAt?: string): McpServerConfig {
  const input = asRecord(value);
  const id = existingId ?? input.id ?? randomUUID();
  if (typeof id !== 'string' || !/^[A-Za-z0-9-]{8,80}$/.test(id)) throw new Error('MCP 服务 ID 无效。');
  const name = trimmedText(input.name);
  if (!name || name.length > MAX_NAME_CHARS) throw new Error('MCP 服务名称应为 1–80 个字符。');
  const { transport, approvalMode = 'prompt' } = input;
  if (!isOneOf(MCP_TRANSPORTS, transport)) throw new Error('MCP 传输类型无效。');
  if (!isOneOf(MCP_APPROVAL_MODES, approvalMode)) throw new Error('MCP 审批模式无效。');
  return {
    id,
    name,
    transport,
    enabled: input.enabled !== false,
    required: input.required === true,
    args: readList(input.args, MAX_ARGUMENTS),
    environment: readMap(input.environment, 'MCP 环境变量'),
    headers: readMap(input.headers, 'MCP 请求头'),
    approvalMode,
    enabledTools: readToolNames(input.enabledTools),
    disabledTools: readToolNames(input.disabledTools),
    startupTimeoutMs: readTimeout(input.startupTimeoutMs, DEFAULT_STARTUP_TIMEOUT_MS, STARTUP_TIMEOUT_RANGE_MS),
    toolTimeoutMs: readTimeout(input.toolTimeoutMs, DEFAULT_TOOL_TIMEOUT_MS, TOOL_TIMEOUT_RANGE_MS),
    updatedAt: existingUpdatedAt || new Date().toISOString(),
    ...(transport === 'stdio' ? readProcessTarget(input) : readRemoteTarget(input)),
  };
}

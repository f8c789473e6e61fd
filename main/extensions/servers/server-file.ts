import { readFile } from 'node:fs/promises';
import { asRecord, asText, parseJson } from '../../../contracts/values.ts';
import { writeStateFile } from '../../base/state-file.ts';
import { unlessAbsent } from '../absent-files.ts';
import { MAX_SERVERS, type McpServerConfig, validateInput } from './server-config.ts';

export interface ServerFileOptions {
  filePath: string;
  encryptSecrets?: (text: string) => string;
  decryptSecrets?: (sealed: string) => string;
}

const FILE_VERSION = 1;

function openServer(value: unknown, { decryptSecrets }: ServerFileOptions): McpServerConfig {
  const stored = asRecord(value);
  const sealed = asText(stored.encryptedSecrets);
  // A parser's message would quote the opened text.
  const secrets = sealed ? parseJson(decryptSecrets?.(sealed) ?? '') : {};
  if (secrets === undefined) throw new Error(`无法解密 MCP 服务 ${asText(stored.name)} 的安全配置。`);
  const { environment, headers } = asRecord(secrets);
  return validateInput({ ...stored, environment, headers }, undefined, asText(stored.updatedAt));
}

function sealServer({ environment, headers, ...open }: McpServerConfig, { encryptSecrets }: ServerFileOptions) {
  const stored = { ...open, environmentKeys: Object.keys(environment), headerKeys: Object.keys(headers) };
  if (stored.environmentKeys.length + stored.headerKeys.length === 0) return stored;
  const encryptedSecrets = encryptSecrets?.(JSON.stringify({ environment, headers }));
  if (!encryptedSecrets) throw new Error('系统安全存储不可用，不能保存 MCP 环境变量或请求头。');
  return { ...stored, encryptedSecrets };
}

export async function readServerFile(options: ServerFileOptions): Promise<McpServerConfig[]> {
  const text = await unlessAbsent(readFile(options.filePath, 'utf8'));
  if (text === undefined) return [];
  const { version, servers } = asRecord(JSON.parse(text));
  if (version !== FILE_VERSION || !Array.isArray(servers)) throw new Error('MCP 配置版本不受支持。');
  return servers.slice(0, MAX_SERVERS).map((stored) => openServer(stored, options));
}

export async function writeServerFile(servers: McpServerConfig[], options: ServerFileOptions): Promise<void> {
  const sealed = servers.map((server) => sealServer(server, options));
  await writeStateFile(options.filePath, { version: FILE_VERSION, servers: sealed });
}

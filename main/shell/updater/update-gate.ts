// Online updates stay locked unless the running program is signed by a publisher that its own configuration names.

import { readFile } from 'node:fs/promises';
import { errorCode, errorMessage } from '../../../contracts/errors.ts';
import type { BuildSignature, UpdateSnapshot } from '../../../contracts/updates.ts';
import { type InspectSignature, publisherMatches } from './signature.ts';
import { parseUpdateConfiguration, type UpdateConfiguration } from './update-configuration.ts';

const MAX_ERROR_LENGTH = 600;
const INVALID_SIGNATURE = '当前程序代码签名无效，在线更新已安全锁定。';

const signatureMessages: Record<BuildSignature, string> = {
  valid: '正式更新通道与当前程序签名均已验证。',
  unsigned: '当前安装包未签名，在线更新已安全锁定。',
  publisher_mismatch: '当前程序签名与发布通道不一致，在线更新已安全锁定。',
  invalid: INVALID_SIGNATURE,
  not_checked: INVALID_SIGNATURE,
};

/**
 * What the gate needs to know of the running program; passed in, so the gate doesn't look it up
 * itself.
 */
export interface Installation {
  isPackaged: boolean;
  platform: NodeJS.Platform;
  executablePath: string;
  configPath: string;
}

export interface GateVerdict {
  /**
   * Partial: a field left out means the gate found nothing out about it.
   */
  findings: Partial<UpdateSnapshot>;
  /** Present when the gate is open. */
  trusted?: UpdateConfiguration;
}

/**
 * Folds line breaks and runs of spaces into single spaces and cuts the result to 600 characters,
 * so that a long failure fits one line of a message.
 */
export function errorText(failure: unknown): string {
  return errorMessage(failure).replace(/\s+/g, ' ').trim().slice(0, MAX_ERROR_LENGTH);
}

/**
 * Undefined means that nothing rules updates out so far, and the inspection goes on.
 */
function reasonForNoUpdates({ isPackaged, platform }: Installation): string | undefined {
  if (!isPackaged) return '开发模式不启用在线更新；正式签名包才会连接发布源。';
  if (platform === 'darwin') return 'Mac 安装包已启用；在 Developer ID 签名与 Apple 公证通道配置前，不启用在线更新。';
  return platform === 'win32' ? undefined : '当前平台尚未配置在线更新。';
}

/**
 * Used when there is no usable configuration, whether absent, unreadable or refused. `error` is
 * filled only if a failure is passed.
 */
function unconfigured(message: string, failure?: unknown): GateVerdict {
  return { findings: { configured: false, ready: false, message, error: failure ? errorText(failure) : undefined } };
}

/**
 * Takes the inspection as a promise already under way and awaits it inside the `try`, so that its
 * rejection becomes a verdict too.
 */
async function judgeSignature(
  configuration: UpdateConfiguration,
  inspection: ReturnType<InspectSignature>,
): Promise<GateVerdict> {
  const { channel, origin: feedOrigin, publisherNames } = configuration;
  const configured = { configured: true, channel, feedOrigin, publisherNames };
  try {
    const { status, subject, statusMessage } = await inspection;
    // A valid signature by someone the configuration doesn't name becomes `publisher_mismatch`;
    // other statuses pass through unchanged.
    const signature = status === 'valid' && !publisherMatches(subject, publisherNames) ? 'publisher_mismatch' : status;
    const ready = signature === 'valid';
    const signed: GateVerdict['findings'] = { currentBuildSignature: signature, currentBuildPublisher: subject };
    const words = { message: signatureMessages[signature], error: ready ? undefined : statusMessage };
    // `trusted` and `ready` come from the same condition, so a configuration is handed on only
    // when the gate is open.
    return { findings: { ...configured, ...signed, ...words, ready }, trusted: ready ? configuration : undefined };
  } catch (failure) {
    const words = { message: '无法确认当前程序的代码签名，更新已锁定。', error: errorText(failure) };
    // An inspection that failed counts as an invalid signature, so doubt keeps the gate locked.
    return { findings: { ...configured, ...words, ready: false, currentBuildSignature: 'invalid' } };
  }
}

/** Never fails: a problem is a locked gate with its reason. */
export async function inspectGate(
  installation: Installation,
  inspectSignature: InspectSignature,
): Promise<GateVerdict> {
  const message = reasonForNoUpdates(installation);
  // Returns before the configuration is read or a signature is inspected.
  if (message) return { findings: { message } };
  let text: string;
  try {
    text = await readFile(installation.configPath, 'utf8');
  } catch (failure) {
    // A missing file is an ordinary state and gets no `error`; other read failures carry their
    // text.
    if (errorCode(failure) === 'ENOENT') return unconfigured('此安装包未配置正式更新通道。');
    return unconfigured('无法读取本地更新配置。', failure);
  }
  try {
    // The configuration is parsed first, so a refused one lands in the `catch` below before any
    // inspection begins.
    return judgeSignature(parseUpdateConfiguration(text), inspectSignature(installation.executablePath));
  } catch (failure) {
    return unconfigured('更新配置未通过安全校验。', failure);
  }
}

/*
 * Loads a JSON document and settles whether the program may write to it afterwards. A sound
 * primary is returned at once, a missing one means a first start or a recovery to be resumed, and
 * any other failure leads to quarantine and a search through the side files. Each route ends in
 * findings, whose outcome selects the mode and message of the status. After a recovery the primary
 * stays absent until something is written.
 */
import { rename } from 'node:fs/promises';
import { errorCode } from '../../../contracts/errors.ts';
import type { DataRecoveryStatus } from '../../../contracts/settings.ts';
import { type DurableMemory, failureText, fileIdentity, readCandidate, type ShapePredicate } from './primary.ts';
import { durableJsonSidecars, newestQuarantinedCopy, quarantinePath } from './sidecars.ts';

export interface DurableLoad<Shape> {
  value?: Shape;
  status: DataRecoveryStatus;
}

const OUTCOMES = {
  normal: { mode: 'normal', message: '主数据已正常载入。' },
  fresh: { mode: 'fresh', message: '尚无主数据，将创建新的本地数据文件。' },
  recovered: { mode: 'recovered', message: '主数据异常，已隔离损坏文件并从最近的有效备份恢复。' },
  quarantinedWithoutCopy: {
    mode: 'read-only',
    message: '主数据已隔离，但没有可用备份；已进入只读恢复模式，不会写入空数据。',
  },
  stuckWithCopy: { mode: 'read-only', message: '主数据无法隔离，已从备份只读载入；为保护原文件，本次运行禁止保存。' },
  stuckWithoutCopy: {
    mode: 'read-only',
    message: '主数据损坏且无法隔离或恢复；已进入只读恢复模式，原文件不会被覆盖。',
  },
} as const;

/**
 * Apart from the outcome and the value, these fields go into the status unchanged.
 */
interface Findings<Shape> extends Pick<DataRecoveryStatus, 'quarantinedPath' | 'recoveredFrom' | 'error'> {
  outcome: keyof typeof OUTCOMES;
  value?: Shape;
}

/** Never fails and writes nothing: a bad primary is moved aside, and the newest usable side file takes its place. */
export async function loadDurableJson<Shape>(
  filePath: string,
  isSupported: ShapePredicate<Shape>,
  memory: DurableMemory = {},
): Promise<DurableLoad<Shape>> {
  const { outcome, value, ...details } = await examine(filePath, isSupported, memory);
  const { mode, message } = OUTCOMES[outcome];
  return { value, status: { mode, readOnly: mode === 'read-only', message, primaryPath: filePath, ...details } };
}

async function examine<Shape>(
  filePath: string,
  isSupported: ShapePredicate<Shape>,
  memory: DurableMemory,
): Promise<Findings<Shape>> {
  try {
    // Taken before the read: if the file changes in between, the older identity is remembered, and
    // the next write checks the primary again.
    const identity = await fileIdentity(filePath);
    const value = await readCandidate(filePath, isSupported);
    memory.soundIdentity = identity;
    return { outcome: 'normal', value };
  } catch (error) {
    return errorCode(error) === 'ENOENT'
      ? resumeRecovery(filePath, isSupported)
      : recover(filePath, isSupported, failureText(error));
  }
}

/** A missing primary beside a quarantined copy is a recovery that was cut short, not a first start. */
async function resumeRecovery<Shape>(filePath: string, isSupported: ShapePredicate<Shape>): Promise<Findings<Shape>> {
  const quarantinedPath = await newestQuarantinedCopy(filePath);
  // Without a quarantined file the side files aren't even read, so a lone last-good copy doesn't
  // bring back old data.
  const copy = quarantinedPath && (await readFirstUsableSidecar(filePath, isSupported));
  return copy ? { outcome: 'recovered', quarantinedPath, ...copy } : { outcome: 'fresh' };
}

async function recover<Shape>(
  filePath: string,
  isSupported: ShapePredicate<Shape>,
  error: string,
): Promise<Findings<Shape>> {
  const quarantinedPath = quarantinePath(filePath);
  // A failed move becomes text instead of an exception, because the side files are still worth
  // reading. Success is `undefined`, so even an empty failure text counts as a failure.
  const moveFailure = await rename(filePath, quarantinedPath).then(() => undefined, failureText);
  const copy = await readFirstUsableSidecar(filePath, isSupported);
  // The quarantine path is reported only if the file really went there; otherwise the second
  // failure is added to the first.
  return moveFailure === undefined
    ? { outcome: copy ? 'recovered' : 'quarantinedWithoutCopy', quarantinedPath, ...copy, error }
    : { outcome: copy ? 'stuckWithCopy' : 'stuckWithoutCopy', ...copy, error: `${error}；隔离失败：${moveFailure}` };
}

async function readFirstUsableSidecar<Shape>(filePath: string, isSupported: ShapePredicate<Shape>) {
  const { lastKnownGood, backups } = durableJsonSidecars(filePath);
  // Newest first: the last-good copy holds the latest completed write, while `backup-1` to
  // `backup-3` hold ever older ones.
  for (const recoveredFrom of [lastKnownGood, ...backups]) {
    try {
      return { value: await readCandidate(recoveredFrom, isSupported), recoveredFrom };
    } catch {
      // Missing or damaged: the next one is older, but may be whole.
    }
  }
  return undefined;
}

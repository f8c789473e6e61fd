// What this installation remembers of its identity and its vault.

import { randomUUID } from 'node:crypto';
import os from 'node:os';
import { asRecord, isFiniteNumber, isRecord } from '../../../contracts/values.ts';
import type { LocalIdentity, VaultDevice, VaultMedium, VaultSyncSelection } from '../../../contracts/vault.ts';
import { filledText } from '../stored-values.ts';

const architectureLabels: Record<string, string> = { x64: '64 位', ia32: '32 位' };

export interface VaultConfig {
  version: 1;
  device: VaultDevice;
  medium: VaultMedium;
  /** The number of the last change file that this device wrote. */
  sequence: number;
  syncSelection: VaultSyncSelection;
  identity?: LocalIdentity;
  vaultId?: string;
  encryptedMasterKey?: string;
  vaultPath?: string;
  lastSyncAt?: string;
  lastError?: string;
  /** The tasks that were synced are no longer in the store, so a snapshot of it would bury the good ones. */
  hasLostData?: boolean;
}

export function normalizeSelection(value: unknown): VaultSyncSelection {
  const given = asRecord(value);
  const modelProviders = given.modelProviders !== false;
  return {
    taskHistory: given.taskHistory !== false,
    appSettings: given.appSettings !== false,
    modelProviders,
    apiKeys: modelProviders && given.apiKeys === true,
    skills: given.skills !== false,
    researchLibrary: given.researchLibrary !== false,
  };
}

function describeSystem(): string {
  const architecture = architectureLabels[os.arch()] ?? os.arch().toUpperCase();
  if (os.platform() !== 'win32') return `${os.type()} ${os.release()} · ${architecture}`;
  const build = os.release().split('.').at(-1);
  return [os.version().trim() || 'Windows', architecture, build && `内部版本 ${build}`].filter(Boolean).join(' · ');
}

function detectedDevice(id: string): VaultDevice {
  return { id, name: os.hostname().trim() || '此电脑', platform: describeSystem() };
}

export function freshVaultConfig(deviceId: string = randomUUID()): VaultConfig {
  const device = detectedDevice(deviceId);
  return { version: 1, device, medium: 'local', sequence: 0, syncSelection: normalizeSelection({}) };
}

/** Nothing for content that is no configuration of this version. Unknown members are kept. */
export function readVaultConfig(stored: unknown): VaultConfig | undefined {
  if (!isRecord(stored) || stored.version !== 1) return undefined;
  const deviceId = filledText(asRecord(stored.device).id);
  if (!deviceId) return undefined;
  return {
    ...stored,
    ...freshVaultConfig(deviceId),
    medium: stored.medium === 'folder' ? 'folder' : 'local',
    sequence: isFiniteNumber(stored.sequence) ? Math.max(0, Math.floor(stored.sequence)) : 0,
    syncSelection: normalizeSelection(stored.syncSelection),
  };
}

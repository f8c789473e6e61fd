/*
 * Turns the state of the vault into the title, detail and icon that describe its synchronisation,
 * and gives some phases a tone.
 */
import {
  CloudArrowUpIcon,
  CloudCheckIcon,
  type Icon,
  LockKeyIcon,
  UserCircleIcon,
  WarningIcon,
} from '@phosphor-icons/react';
import type { VaultPhase, VaultState } from '../../contracts/vault.ts';
import { formatRelativeTime } from './time.ts';

export interface VaultSyncSummary {
  title: string;
  detail: string;
  icon: Icon;
}

export const vaultPhaseTones: Partial<Record<VaultPhase, string>> = {
  ready: 'good',
  missing: 'caution',
  error: 'danger',
};

/**
 * The order of the tests matters: without an identity the phase is not looked at, and phases not
 * named here end in the local-only summary.
 */
export function vaultSyncSummary({ identity, phase, lastSyncAt, lastError }: VaultState): VaultSyncSummary {
  if (!identity) return { title: '尚未创建本地身份', detail: '任务和设置仍安全保存在此电脑', icon: UserCircleIcon };
  if (phase === 'ready') {
    return lastSyncAt
      ? { title: '已安全同步', detail: formatRelativeTime(lastSyncAt), icon: CloudCheckIcon }
      : { title: '同步空间已连接', detail: '尚未写入首个加密快照', icon: CloudArrowUpIcon };
  }
  if (phase === 'missing')
    return { title: '同步介质不可用', detail: '重新连接网盘、NAS 或移动硬盘', icon: WarningIcon };
  // An empty error text also falls back to the general hint, which `??` would not do.
  if (phase === 'error') return { title: '同步需要处理', detail: lastError || '请检查同步介质', icon: WarningIcon };
  return { title: '仅保存在此电脑', detail: '尚未连接其他同步介质', icon: LockKeyIcon };
}

export interface LocalIdentity {
  id: string;
  displayName: string;
  initials: string;
  createdAt: string;
  avatarDataUrl?: string;
}

export interface VaultDevice {
  id: string;
  name: string;
  platform: string;
}

/** What a sync includes. */
export interface VaultSyncSelection {
  taskHistory: boolean;
  appSettings: boolean;
  modelProviders: boolean;
  apiKeys: boolean;
  skills: boolean;
  researchLibrary: boolean;
}

export const DEFAULT_VAULT_SYNC_SELECTION: Readonly<VaultSyncSelection> = {
  taskHistory: true,
  appSettings: true,
  modelProviders: true,
  apiKeys: false,
  skills: true,
  researchLibrary: true,
};

export type VaultMedium = 'local' | 'folder';
export type VaultPhase = 'unconfigured' | 'local' | 'ready' | 'error' | 'missing';

export interface VaultState {
  identity?: LocalIdentity;
  device: VaultDevice;
  medium: VaultMedium;
  phase: VaultPhase;
  /** The master key is sealed, and the system's secure storage is available now. */
  encrypted: boolean;
  vaultPath?: string;
  storageLabel: string;
  lastSyncAt?: string;
  lastError?: string;
  pendingChanges: number;
  syncSelection: VaultSyncSelection;
}

export const MAX_DISPLAY_NAME_LENGTH = 60;
/** As typed, with whatever separators. */
export const MAX_RECOVERY_KEY_LENGTH = 200;

/** The vault of a computer on which no identity was made yet. */
export function unconfiguredVaultState(platform: string): VaultState {
  return {
    device: { id: 'local', name: '此电脑', platform },
    medium: 'local',
    phase: 'unconfigured',
    encrypted: false,
    storageLabel: '尚未创建本地身份',
    pendingChanges: 0,
    syncSelection: DEFAULT_VAULT_SYNC_SELECTION,
  };
}

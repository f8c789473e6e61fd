// What a sync carries, and how the store's share of it is gathered without holding the event loop.

import type { PublicSettings } from '../../../contracts/settings.ts';
import type { LocalIdentity, VaultState, VaultSyncSelection } from '../../../contracts/vault.ts';
import type { ProviderVaultRecord } from '../settings/provider-keys.ts';
import { now } from '../stored-values.ts';
import type { VeskStore } from '../vesk-store.ts';
import { type PackedList, packList } from './packed-list.ts';

/** A member is absent when the user has not selected it. */
export interface VaultSnapshot {
  schema: 2;
  capturedAt: string;
  identity?: LocalIdentity;
  selection: VaultSyncSelection;
  preferences?: ReturnType<typeof portablePreferences>;
  providers?: ProviderVaultRecord[];
  /** Written without what ties them to this computer. */
  tasks?: PackedList;
  skills?: { id: string; enabled: boolean }[];
  researchLibrary?: PackedList;
}

function portablePreferences(settings: PublicSettings) {
  const { activeProviderId, professionalProfile, autoFailover, localVision, windowCloseBehavior, shortcutOverrides } =
    settings;
  return { activeProviderId, professionalProfile, autoFailover, localVision, windowCloseBehavior, shortcutOverrides };
}

/** Everything of a snapshot but the skills and the research library. */
export async function captureStore(store: VeskStore, vault: VaultState): Promise<VaultSnapshot> {
  store.assertHoldsUserData();
  const { identity, syncSelection: selection } = vault;
  // A task may be deleted between two slices.
  const keptText = ({ id }: { id: string }) => store.getTask(id) && store.taskText(id);
  return {
    schema: 2,
    capturedAt: now(),
    identity,
    selection,
    preferences: selection.appSettings ? portablePreferences(store.publicSettings()) : undefined,
    providers: selection.modelProviders ? store.providerVaultRecords(selection.apiKeys) : undefined,
    tasks: selection.taskHistory ? await packList(store.liveTasks(), keptText) : undefined,
  };
}

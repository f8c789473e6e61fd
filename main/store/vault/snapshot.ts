// What a sync carries, and how the store's share of it is gathered without holding the event loop.

import { setImmediate as nextTurn } from 'node:timers/promises';
import type { PublicSettings } from '../../../contracts/settings.ts';
import type { LocalIdentity, VaultState, VaultSyncSelection } from '../../../contracts/vault.ts';
import type { ProviderVaultRecord } from '../settings/provider-keys.ts';
import { now } from '../stored-values.ts';
import type { VeskStore } from '../vesk-store.ts';

const SLICE_MS = 8;

/** The tasks' JSON texts one after another, in memory that a worker reads without a copy. */
export interface TaskTexts {
  bytes: SharedArrayBuffer;
  lengths: number[];
}

/** A member is absent when the user has not selected it. */
export interface VaultSnapshot {
  schema: 2;
  capturedAt: string;
  identity?: LocalIdentity;
  selection: VaultSyncSelection;
  preferences?: ReturnType<typeof portablePreferences>;
  providers?: ProviderVaultRecord[];
  /** Written as the list of the tasks, less what ties them to this computer. */
  tasks?: TaskTexts;
  skills?: { id: string; enabled: boolean }[];
  researchLibrary?: unknown[];
}

function portablePreferences(settings: PublicSettings) {
  const { activeProviderId, professionalProfile, autoFailover, localVision, windowCloseBehavior, shortcutOverrides } =
    settings;
  return { activeProviderId, professionalProfile, autoFailover, localVision, windowCloseBehavior, shortcutOverrides };
}

async function forEachInSlices<Item>(items: readonly Item[], step: (item: Item) => unknown): Promise<void> {
  let sliceStart = performance.now();
  for (const item of items) {
    step(item);
    if (performance.now() - sliceStart < SLICE_MS) continue;
    await nextTurn();
    sliceStart = performance.now();
  }
}

async function taskTexts(store: VeskStore): Promise<TaskTexts> {
  const texts: Buffer[] = [];
  await forEachInSlices(store.liveTasks(), ({ id }) => store.getTask(id) && texts.push(store.taskText(id)));
  const lengths = texts.map(({ length }) => length);
  const bytes = new SharedArrayBuffer(lengths.reduce((sum, length) => sum + length, 0));
  const target = Buffer.from(bytes);
  let offset = 0;
  await forEachInSlices(texts, (text) => (offset += text.copy(target, offset)));
  return { bytes, lengths };
}

/** Everything of a snapshot but the skills and the research library. */
export async function captureStore(store: VeskStore, vault: VaultState): Promise<VaultSnapshot> {
  store.assertHoldsUserData();
  const { identity, syncSelection: selection } = vault;
  return {
    schema: 2,
    capturedAt: now(),
    identity,
    selection,
    preferences: selection.appSettings ? portablePreferences(store.publicSettings()) : undefined,
    providers: selection.modelProviders ? store.providerVaultRecords(selection.apiKeys) : undefined,
    tasks: selection.taskHistory ? await taskTexts(store) : undefined,
  };
}

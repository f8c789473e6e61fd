// What a sync carries, and how the store's share of it is gathered without holding the event loop.

import { setImmediate as nextTurn } from 'node:timers/promises';
import type { PublicSettings } from '../../../contracts/settings.ts';
import type { LocalIdentity, VaultState, VaultSyncSelection } from '../../../contracts/vault.ts';
import type { ProviderVaultRecord } from '../settings/provider-keys.ts';
import { now } from '../stored-values.ts';
import type { VeskStore } from '../vesk-store.ts';

const SLICE_MS = 8;

/** The JSON texts of a list's items one after another, in memory that a worker reads without a copy. */
export interface PackedList {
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

async function forEachInSlices<Item>(items: readonly Item[], step: (item: Item) => unknown): Promise<void> {
  let sliceStart = performance.now();
  for (const item of items) {
    step(item);
    if (performance.now() - sliceStart < SLICE_MS) continue;
    await nextTurn();
    sliceStart = performance.now();
  }
}

/** Leaves out the items for which `textOf` has no text. */
export async function packList<Item>(
  items: readonly Item[],
  textOf: (item: Item) => Buffer | undefined = (item) => Buffer.from(JSON.stringify(item)),
): Promise<PackedList> {
  const texts: Buffer[] = [];
  await forEachInSlices(items, (item) => {
    const text = textOf(item);
    if (text) texts.push(text);
  });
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

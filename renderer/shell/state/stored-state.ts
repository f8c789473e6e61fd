/*
 * Loads a set of shell state fields from storage and writes them back as they change. One table
 * gives each field its stored form, and loading and saving both walk that table. Load first and
 * start keeping once the store holds the result, because the keeper saves the store's current
 * values at once.
 */
import {
  clampSidebarWidth,
  clampSidePanelWidth,
  loadStored,
  onStoredElsewhere,
  type StoredValue,
  saveStored,
  sharedMap,
  sidebarDefaultWidth,
  storedFlag,
  toolDrawerMinHeight,
} from '../../kit/kit.ts';
import { storedAppearance } from '../appearance/preferences.ts';
import type { ShellState } from './shell-state.ts';
import type { ShellStore } from './shell-store.ts';

const DEFAULT_PANE_SIZE_PX = 300;

/**
 * Empty text, zero and text that is no number become 300 before fit runs: "abc" gives fit(300),
 * "420" gives fit(420).
 */
function storedSize(key: string, fit: (size: number) => number): StoredValue<number> {
  return { key, parse: (text) => fit(Number(text) || DEFAULT_PANE_SIZE_PX), format: String };
}

type StoredField =
  | 'sidebarOpen'
  | 'sidebarWidth'
  | 'inspectorOpen'
  | 'rightWorkspaceWidth'
  | 'toolDrawerHeight'
  | 'activityBaseline'
  | 'activityReadAt'
  | 'appearance';

/**
 * The sidebar takes 300 as the sign of that fallback and puts its own default width in its place
 * before clamping.
 */
const storedFields: { [Field in StoredField]: StoredValue<ShellState[Field]> } = {
  sidebarOpen: storedFlag('quillfen.sidebar.open', true),
  sidebarWidth: storedSize('quillfen.sidebar.width', (width) =>
    clampSidebarWidth(width === DEFAULT_PANE_SIZE_PX ? sidebarDefaultWidth : width),
  ),
  inspectorOpen: storedFlag('quillfen.inspector.open', false),
  rightWorkspaceWidth: storedSize('quillfen.inspector.width', clampSidePanelWidth),
  toolDrawerHeight: storedSize('quillfen.tool-drawer.height', (height) =>
    Math.max(toolDrawerMinHeight, Math.round(height)),
  ),
  activityBaseline: {
    key: 'quillfen.activity.baseline',
    // Empty text makes the moment of loading the baseline, and keepFieldStored then saves it for
    // the next start.
    parse: (text) => text || new Date().toISOString(),
    format: String,
  },
  activityReadAt: sharedMap('quillfen.activity.read-at', (time) => typeof time === 'string'),
  appearance: storedAppearance,
};

const fields = Object.keys(storedFields) as StoredField[];

export function loadStoredState(): Pick<ShellState, StoredField> {
  const entries = fields.map((field) => [field, loadStored<unknown>(storedFields[field])]);
  return Object.fromEntries(entries);
}

function keepFieldStored<Field extends StoredField>(store: ShellStore, field: Field): (() => void)[] {
  const stored: StoredValue<ShellState[Field]> = storedFields[field];
  let known = store.get()[field];
  saveStored(stored, known);
  const stopWriting = store.subscribe(() => {
    // Compares by identity, so a change to a map must bring a new object; one altered in place is
    // not written.
    if (store.get()[field] === known) return;
    known = store.get()[field];
    saveStored(stored, known);
  });
  if (!stored.shared) return [stopWriting];
  const takeOver = (value: ShellState[Field]) => {
    // Must come before store.set, or the subscription above would take this value for a local
    // change and save it again.
    known = value;
    store.set({ [field]: value });
  };
  return [stopWriting, onStoredElsewhere(stored, takeOver)];
}

export function keepStateStored(store: ShellStore): (() => void)[] {
  return fields.flatMap((field) => keepFieldStored(store, field));
}

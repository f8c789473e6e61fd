/*
 * Turns key presses into shell commands. handleCommandKey first looks for a shortcut, with the
 * user's overrides applied, then for one of the fixed keys. What it finds is run on the shell, and
 * keys that the surrounding browser would act on are suppressed even when no command is bound to
 * them.
 */
import { type ShortcutCommandId, shortcutCommands } from '../../contracts/shortcuts.ts';
import { acceleratorFromEvent, isComposing, isMacPlatform, matchesShortcut } from '../kit/kit.ts';
import type { Shell } from './shell.ts';
import { selectActiveTasks } from './state/selectors.ts';

type KeyboardCommand = (shell: Shell) => unknown;

function stepThroughSidebar(shell: Shell, step: -1 | 1): void {
  const tasks = selectActiveTasks(shell.store.get());
  // With fewer than two active tasks there is nowhere to step, so the key does nothing.
  if (tasks.length > 1) shell.stepThroughTasks(tasks, step);
}

/**
 * The Record type makes the compiler demand a handler for each command id, so a new shortcut
 * cannot be left without one.
 */
const keyboardCommands: Record<ShortcutCommandId, KeyboardCommand> = {
  commandPalette: (shell) => shell.openPalette('commands'),
  searchTasks: (shell) => shell.openPalette('tasks'),
  settings: (shell) => shell.openSettings('general'),
  keyboardShortcuts: (shell) => shell.openSettings('shortcuts'),
  openFolder: (shell) => shell.openProjectAndStartTask(),
  newTask: (shell) => {
    shell.closePalette();
    return shell.newTaskCommand();
  },
  quickChat: (shell) => shell.resumeSideChat(),
  findCurrent: (shell) => shell.openFind(),
  previousTask: (shell) => stepThroughSidebar(shell, -1),
  nextTask: (shell) => stepThroughSidebar(shell, 1),
  navigateBack: (shell) => shell.navigateHistory(-1),
  navigateForward: (shell) => shell.navigateHistory(1),
  toggleSidebar: (shell) => shell.toggleSidebar(),
  toggleInspector: (shell) => shell.toggleInspector(),
  toggleTerminal: (shell) => shell.toggleTool('terminal'),
  toggleBottomPanel: (shell) => shell.toggleBottomPanel(),
  reviewChanges: (shell) => shell.openTool('changes'),
  zoomIn: (shell) => shell.zoom('in'),
  zoomOut: (shell) => shell.zoom('out'),
  zoomReset: (shell) => shell.zoom('reset'),
};

/** The browser that draws the window would answer these with its own tabs, dialogs and zoom. */
const BROWSER_KEYS = /^(F[357]|Ctrl\+(Shift\+)?(Key[DFGHJNOPSTU]|Equal|Minus|Digit0|F5)|Ctrl\+Shift\+Key[BC])$/;

function isBrowserKey(event: KeyboardEvent): boolean {
  // On macOS, Control with a letter moves the caret.
  if (isMacPlatform && event.ctrlKey) return false;
  // Falls back to the bare key code when the event yields no accelerator. Ctrl+Shift+KeyT matches
  // the pattern, while Ctrl+KeyC does not, because C is listed only together with Shift; plain
  // copying therefore still works.
  return BROWSER_KEYS.test(acceleratorFromEvent(event) ?? event.code);
}

function isActivityKey({ ctrlKey, metaKey, altKey, shiftKey, key }: KeyboardEvent): boolean {
  // Lower-casing the key lets the combination work with Caps Lock on as well.
  return (ctrlKey || metaKey) && altKey && !shiftKey && key.toLowerCase() === 'u';
}

/** The menu's other keys for the window are the browser's own. On macOS this one is too. */
function isQuitKey(event: KeyboardEvent): boolean {
  return !isMacPlatform && acceleratorFromEvent(event) === 'Ctrl+KeyQ';
}

/** Keys that are not in the table of shortcuts, and give way to any that is. */
function fixedCommand(event: KeyboardEvent): KeyboardCommand | undefined {
  if (isActivityKey(event)) return (shell) => shell.toggleActivity();
  return isQuitKey(event) ? () => window.quillfen?.windowAction('quit') : undefined;
}

export function handleCommandKey(shell: Shell, event: KeyboardEvent): void {
  // Leaves alone a key that another handler has already taken, or that belongs to an input
  // method's composition.
  if (event.defaultPrevented || isComposing(event)) return;
  const { booted, settings } = shell.store.get();
  // The first match in the order of shortcutCommands wins if two commands share a key.
  const bound = shortcutCommands.find(({ id }) => matchesShortcut(event, settings.shortcutOverrides, id));
  const command = bound ? keyboardCommands[bound.id] : fixedCommand(event);

  // Comes before the booted check on purpose of order: a known key pressed during startup is still
  // kept from the browser, though its command is dropped and not run later.
  if (command || isBrowserKey(event)) event.preventDefault();
  if (booted) command?.(shell);
}

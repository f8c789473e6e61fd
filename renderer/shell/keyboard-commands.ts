import { type ShortcutCommandId, shortcutCommands } from '../../contracts/shortcuts.ts';
import { acceleratorFromEvent, isComposing, isMacPlatform, matchesShortcut } from '../kit/kit.ts';
import type { Shell } from './shell.ts';
import { selectActiveTasks } from './state/selectors.ts';
import type { ToolView } from './state/shell-state.ts';
import { isOffered, type SurfaceId } from './surfaces.ts';

interface KeyboardCommand {
  needs?: SurfaceId | ToolView;
  run: (shell: Shell) => unknown;
}

function stepThroughSidebar(shell: Shell, step: -1 | 1): void {
  const tasks = selectActiveTasks(shell.store.get());
  if (tasks.length > 1) shell.stepThroughTasks(tasks, step);
}

const keyboardCommands: Record<ShortcutCommandId, KeyboardCommand> = {
  commandPalette: { run: (shell) => shell.openPalette('commands') },
  searchTasks: { run: (shell) => shell.openPalette('tasks') },
  settings: { run: (shell) => shell.openSettings('general') },
  keyboardShortcuts: { run: (shell) => shell.openSettings('shortcuts') },
  openFolder: { run: (shell) => shell.openProjectAndStartTask() },
  newTask: {
    run: (shell) => {
      shell.closePalette();
      return shell.newTaskCommand();
    },
  },
  quickChat: { run: (shell) => shell.resumeSideChat() },
  findCurrent: { run: (shell) => shell.openFind() },
  previousTask: { run: (shell) => stepThroughSidebar(shell, -1) },
  nextTask: { run: (shell) => stepThroughSidebar(shell, 1) },
  navigateBack: { run: (shell) => shell.navigateHistory(-1) },
  navigateForward: { run: (shell) => shell.navigateHistory(1) },
  toggleSidebar: { run: (shell) => shell.toggleSidebar() },
  toggleInspector: { run: (shell) => shell.toggleInspector() },
  toggleTerminal: {
    needs: 'terminal',
    run: (shell) => shell.setToolView(shell.store.get().toolView === 'terminal' ? undefined : 'terminal'),
  },
  toggleBottomPanel: { run: (shell) => shell.toggleBottomPanel() },
  reviewChanges: { needs: 'changes', run: (shell) => shell.setToolView('changes') },
  zoomIn: { run: (shell) => shell.zoom('in') },
  zoomOut: { run: (shell) => shell.zoom('out') },
  zoomReset: { run: (shell) => shell.zoom('reset') },
};

/** The browser that draws the window would answer these with its own tabs, dialogs and zoom. */
const BROWSER_KEYS = /^(F[357]|Ctrl\+(Shift\+)?(Key[DFGHJNOPSTU]|Equal|Minus|Digit0|F5)|Ctrl\+Shift\+Key[BC])$/;

function isBrowserKey(event: KeyboardEvent): boolean {
  // On macOS, Control with a letter moves the caret.
  if (isMacPlatform && event.ctrlKey) return false;
  return BROWSER_KEYS.test(acceleratorFromEvent(event) ?? event.code);
}

function isActivityKey({ ctrlKey, metaKey, altKey, shiftKey, key }: KeyboardEvent): boolean {
  return (ctrlKey || metaKey) && altKey && !shiftKey && key.toLowerCase() === 'u';
}

export function handleCommandKey(shell: Shell, event: KeyboardEvent): void {
  if (event.defaultPrevented || isComposing(event)) return;
  const { booted, settings } = shell.store.get();
  const bound = shortcutCommands.find(({ id }) => matchesShortcut(event, settings.shortcutOverrides, id));
  const command: KeyboardCommand | undefined = bound
    ? keyboardCommands[bound.id]
    : isActivityKey(event)
      ? { run: shell.toggleActivity }
      : undefined;

  if (command || isBrowserKey(event)) event.preventDefault();
  if (command && booted && (!command.needs || isOffered(command.needs))) command.run(shell);
}

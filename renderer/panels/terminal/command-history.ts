import { useState } from 'react';
import { loadStored, saveStored, sharedList } from '../../kit/kit.ts';

const MAX_COMMANDS = 100;

/** The commands of one task, oldest first. */
export function useCommandHistory(taskId: string) {
  const stored = sharedList(`quillfen.terminal.history.${taskId}`);
  const [commands, setCommands] = useState(() => loadStored(stored).slice(-MAX_COMMANDS));
  const [position, setPosition] = useState<number>();

  return {
    remember(command: string): void {
      const next = [...commands.filter((known) => known !== command), command].slice(-MAX_COMMANDS);
      setCommands(next);
      setPosition(undefined);
      saveStored(stored, next);
    },
    /** Gives the text for the input: empty past the newest command, nothing without a history. */
    browse(step: -1 | 1): string | undefined {
      if (commands.length === 0) return undefined;
      const next = Math.max(0, (position ?? commands.length) + step);
      setPosition(next < commands.length ? next : undefined);
      return commands[next] ?? '';
    },
  };
}

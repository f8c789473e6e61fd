// A task's terminal, and the commands that run in it.

export const DEFAULT_COLS = 120;
export const DEFAULT_ROWS = 30;
export const COLS_RANGE = [40, 320] as const;
export const ROWS_RANGE = [10, 120] as const;

export const MAX_COMMAND_CHARS = 4_000;
export const MAX_COMMAND_TIMEOUT_MS = 43_200_000;

export type TerminalStatus = 'starting' | 'ready' | 'running' | 'exited' | 'failed';

export interface TerminalSize {
  cols: number;
  rows: number;
}

export interface TerminalSnapshot extends TerminalSize {
  taskId: string;
  /** Stays the same from shell to shell, until the session is removed. */
  sessionId: string;
  workspacePath: string;
  shell: string;
  status: TerminalStatus;
  pid?: number;
  cwd: string;
  createdAt: string;
  updatedAt: string;
  /** Raised by every output and every clearing. */
  sequence: number;
  output: string;
  truncated: boolean;
  activeCommand?: string;
  exitCode?: number;
  /** Loaded from disk, and no shell has been started since. */
  recovered: boolean;
}

export type TerminalChange =
  { type: 'data'; data: string } | { type: 'clear' } | { type: 'snapshot'; snapshot: TerminalSnapshot };

export type TerminalEvent = TerminalChange & Pick<TerminalSnapshot, 'taskId' | 'sessionId' | 'sequence'>;

export interface CommandResult {
  /** Null when the process ended without one. */
  code: number | null;
  stdout: string;
  stderr: string;
  /** From a terminal: the working folder afterwards. */
  cwd?: string;
  durationMs?: number;
  backend?: 'local-approved' | 'docker-sandbox';
  /** How the command was confined, in one line. */
  isolation?: string;
}

/*
 * Puts a task's terminal together: the session bar, the transcript, the input line and the dialog
 * that asks before a command runs. What a key does is looked up in a table rebuilt on each render.
 * While the terminal is idle, Enter opens the dialog, and only its confirmation leads to
 * runCommand; while it is busy, Enter passes the line to the running program instead. The session
 * itself lives in useTerminal, so this component holds just the typed text and whether the dialog
 * is open.
 */
import './terminal.css';

import { TerminalWindowIcon } from '@phosphor-icons/react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import type { Task } from '../../../contracts/task.ts';
import { isComposing, shellLabel, shellPrompt, TextButton } from '../../kit/kit.ts';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { ConfirmDialog } from '../pieces/pieces.ts';
import { useCommandHistory } from './command-history.ts';
import { SessionBar } from './SessionBar.tsx';
import { TerminalOutput } from './TerminalOutput.tsx';
import { useTerminal } from './use-terminal.ts';

type KeyActions = Record<string, (() => void) | undefined>;

/**
 * Looks the key up in the table and runs what it finds. A key without an entry keeps its normal
 * effect, so typing and the browser's own shortcuts go on working.
 */
function handleKey(event: KeyboardEvent, actions: KeyActions): void {
  if (isComposing(event) || event.altKey) return;
  // Ctrl and the Meta key share the entries, and the letter is raised: Meta with 'l' gives
  // 'Ctrl+L'. Enter with Ctrl becomes 'Ctrl+ENTER', which no table here holds.
  const action = actions[event.ctrlKey || event.metaKey ? `Ctrl+${event.key.toUpperCase()}` : event.key];
  // The key that has started a program may still be down, and must not answer its first question.
  if (!action || (event.key === 'Enter' && event.repeat)) return;
  event.preventDefault();
  event.stopPropagation();
  action();
}

function placeholderOf(isArchived: boolean, busy: boolean): string {
  if (isArchived) return '任务已归档，终端为只读';
  return busy ? '向当前程序发送输入…' : `输入 ${shellLabel} 命令；↑↓ 查看历史`;
}

/** A command typed right after asking for the terminal must not land in the prompt box. A change of task asks nothing. */
function useCaretWhenAsked() {
  const shell = useShell();
  const line = useRef<HTMLInputElement>(null);
  const isAsked = useShellState((state) => state.terminalAwaitsCaret);
  useEffect(() => {
    // A hidden input can't take the focus. The request is then left standing, as only
    // noteTerminalHasCaret reports it as met.
    if (!isAsked || !line.current?.checkVisibility()) return;
    line.current.focus();
    shell.noteTerminalHasCaret();
  }, [isAsked, shell]);
  return line;
}

/** The task's own shell, which the agent's commands also run in. */
export function TerminalPanel({ task }: { task: Task }) {
  const defaultFolder = useShellState(({ settings }) => settings.workspacePath);
  const terminal = useTerminal(task, defaultFolder);
  const history = useCommandHistory(task.id);
  const [input, setInput] = useState('');
  const line = useCaretWhenAsked();
  const [isConfirming, setConfirming] = useState(false);
  const { view, busy, loading, isArchived } = terminal;
  // Uses || so that an empty path falls through to the next one as well.
  const folder = view?.cwd || task.workspacePath || defaultFolder;
  const command = input.trim();

  const runCommand = () => {
    // Checked again here because Enter in the dialog calls this directly, past the disabled
    // button, and the terminal may have become busy since the dialog opened.
    if (!command || busy) return;
    setConfirming(false);
    setInput('');
    history.remember(command);
    terminal.run(command);
  };
  // Without a history the typed text stays. An empty string is a real answer, given past the
  // newest command, and clears the line.
  const browse = (step: -1 | 1) => () => setInput(history.browse(step) ?? input);
  // What is typed while the line is on its way stays.
  const sendInput = () =>
    terminal.send(input, () => setInput((now) => (now.startsWith(input) ? now.slice(input.length) : now)));
  const outputKeys = { 'Ctrl+L': terminal.clear };
  // Ctrl+C is taken over only while busy, so in an idle terminal it still copies.
  const inputKeys: KeyActions = busy
    ? { ...outputKeys, 'Ctrl+C': terminal.interrupt, Enter: sendInput }
    : {
        ...outputKeys,
        ArrowUp: browse(-1),
        ArrowDown: browse(1),
        Enter: command ? () => setConfirming(true) : undefined,
      };

  return (
    <>
      <SessionBar terminal={terminal} folder={folder} />
      <TerminalOutput
        taskId={task.id}
        view={view}
        loading={loading}
        onKeyDown={(event) => handleKey(event, outputKeys)}
      />
      <div className="terminal-input">
        <code aria-hidden>{busy ? 'IN›' : shellPrompt}</code>
        <input
          ref={line}
          className="input"
          aria-label="终端输入"
          autoComplete="off"
          spellCheck={false}
          placeholder={placeholderOf(isArchived, busy)}
          disabled={isArchived}
          value={input}
          onChange={(event) => setInput(event.target.value)}
          onKeyDown={(event) => handleKey(event, inputKeys)}
        />
        <TextButton
          disabled={!busy && (!command || loading || isArchived)}
          onClick={busy ? terminal.interrupt : () => setConfirming(true)}
        >
          {busy ? '中断' : '运行'}
        </TextButton>
      </div>
      {isConfirming && (
        <ConfirmDialog
          title="允许运行这条命令？"
          icon={<TerminalWindowIcon className="icon large" />}
          className="terminal-confirmation"
          tone="primary"
          action="允许并运行"
          busy={false}
          disabled={busy}
          onConfirm={runCommand}
          onClose={() => setConfirming(false)}
          onKeyDown={(event) => event.target === event.currentTarget && handleKey(event, { Enter: runCommand })}
        >
          <pre className="code">{input}</pre>
          <p>命令将在此任务的持久终端会话中执行，会保留当前目录与环境变量，并把实时输出同时提供给 Quillfen。</p>
          <p className="hint">工作目录：{folder}</p>
        </ConfirmDialog>
      )}
    </>
  );
}

/*
 * Connects one task's terminal to the page. Snapshots returned by bridge calls and events pushed
 * by the desktop are merged into a single view through withSnapshot and withEvent, whatever order
 * they arrive in, and the user's actions go back over the same bridge. Opening first inspects the
 * session and starts one only if none is live. Without a bridge, a preview snapshot takes the
 * session's place.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { errorMessage, isAbortError } from '../../../contracts/errors.ts';
import type { Task } from '../../../contracts/task.ts';
import {
  DEFAULT_COLS,
  DEFAULT_ROWS,
  MAX_COMMAND_TIMEOUT_MS,
  type TerminalSnapshot,
} from '../../../contracts/terminal.ts';
import { failureText, shellLabel } from '../../kit/kit.ts';
import { useShell } from '../../shell/shell-context.ts';
import { type TerminalView, withEvent, withSnapshot } from './terminal-view.ts';

const LIVE_STATUSES = ['ready', 'running', 'starting'];

export type TerminalControl = ReturnType<typeof useTerminal>;

/** What the page shows without the desktop. */
function previewTerminal(taskId: string, folder: string, output: string, sequence: number): TerminalSnapshot {
  const now = new Date().toISOString();
  const place = { workspacePath: folder, cwd: folder, cols: DEFAULT_COLS, rows: DEFAULT_ROWS };
  const record = { createdAt: now, updatedAt: now, sequence, output, truncated: false, recovered: false };
  return { taskId, sessionId: 'preview', shell: shellLabel, status: 'ready', ...place, ...record };
}

/** Events come faster than the page draws: each is applied at once, and the outcome shown once a frame. */
function useTerminalView(taskId: string): [TerminalView | undefined, (snapshot: TerminalSnapshot) => void] {
  const latest = useRef<TerminalView>(undefined);
  const [view, setView] = useState<TerminalView>();

  useEffect(() => {
    // Zero means that no frame is pending; events that come while one is pending share it.
    let frame = 0;
    const stopListening = window.quillfen?.onTerminalEvent((event) => {
      if (event.taskId !== taskId) return;
      // The ref, not the state, is the base: a second event before the next frame must build on
      // this one.
      latest.current = withEvent(latest.current, event);
      frame ||= requestAnimationFrame(() => {
        frame = 0;
        setView(latest.current);
      });
    });
    return () => {
      stopListening?.();
      cancelAnimationFrame(frame);
    };
  }, [taskId]);

  const show = useCallback((snapshot: TerminalSnapshot) => {
    // A reply may arrive after events that are newer than it; withSnapshot then keeps what is
    // shown.
    latest.current = withSnapshot(latest.current, snapshot);
    setView(latest.current);
  }, []);
  return [view, show];
}

export function useTerminal(task: Task, defaultFolder: string) {
  const { id: taskId, workspacePath } = task;
  const isArchived = Boolean(task.archivedAt);
  const bridge = window.quillfen;
  const { showToast, attempt } = useShell();
  const [view, show] = useTerminalView(taskId);
  const [isRestarting, setRestarting] = useState(false);
  // Covers a command sent from here until its result is in. The view's 'running' status is the
  // other half of busy, for when no call from here is pending.
  const [isInFlight, setInFlight] = useState(false);
  // A hand-off removes the session, so another workspace is opened anew.
  const subject = JSON.stringify([isArchived, workspacePath || defaultFolder]);
  // Loading is found by comparing this with the current subject, so it holds from the very render
  // in which the subject changes, and ends after a failed opening too.
  const [openedSubject, setOpenedSubject] = useState<string>();

  useEffect(() => {
    // Cleared by the cleanup, so that an opening which was overtaken neither shows its snapshot
    // nor reports its error.
    let isWanted = true;
    const open = async () => {
      const greeting = `Quillfen 集成终端预览\n桌面版将为每个任务启动独立的 ${shellLabel} 会话。\n`;
      const found = bridge ? await bridge.inspectTerminal(taskId) : previewTerminal(taskId, defaultFolder, greeting, 0);
      if (!isWanted) return;
      show(found);
      // An archived task's terminal is shown but not started. Of the known statuses, 'exited' and
      // 'failed' lead on to a start.
      if (!bridge || isArchived || LIVE_STATUSES.includes(found.status)) return;
      const started = await bridge.startTerminal({ taskId, cols: DEFAULT_COLS, rows: DEFAULT_ROWS });
      if (isWanted) show(started);
    };
    void open()
      .catch((error: unknown) => isWanted && showToast(failureText(error, '终端会话启动失败'), 'failure'))
      .finally(() => isWanted && setOpenedSubject(subject));
    return () => {
      isWanted = false;
    };
  }, [bridge, taskId, isArchived, defaultFolder, subject, show, showToast]);

  async function run(command: string): Promise<void> {
    if (!bridge) return showToast(`桌面版将运行真实 ${shellLabel} 命令`);
    setInFlight(true);
    try {
      const { code } = await bridge.runTerminalCommand({ taskId, command, timeoutMs: MAX_COMMAND_TIMEOUT_MS });
      if (code !== 0) showToast(`命令已结束，退出码 ${code ?? '未知'}`, 'failure');
    } catch (error) {
      // An interruption is no failure to report. It is told by the error's kind or, failing that,
      // by its message.
      const wasInterrupted = isAbortError(error) || /aborted|中断/i.test(errorMessage(error));
      if (!wasInterrupted) showToast(failureText(error, '终端命令运行失败'), 'failure');
    } finally {
      setInFlight(false);
    }
  }

  async function restart(): Promise<void> {
    if (isArchived) return showToast('请先恢复任务再重启终端', 'failure');
    setRestarting(true);
    await attempt('重启终端失败', async () => {
      if (bridge) show(await bridge.restartTerminal({ taskId, cols: view?.cols, rows: view?.rows }));
    });
    setRestarting(false);
  }

  return {
    view,
    isArchived,
    loading: isRestarting || openedSubject !== subject,
    busy: isInFlight || view?.status === 'running',
    run: (command: string) => void run(command),
    restart: () => void restart(),
    stop: () =>
      void attempt('停止终端失败', async () => {
        await bridge?.stopTerminal(taskId);
      }),
    send: (text: string, onSent: () => void) =>
      void attempt('发送终端输入失败', async () => {
        // The carriage return is what the Enter key sends. onSent comes after the write, so text
        // that could not be sent stays in the input.
        await bridge?.writeTerminal({ taskId, data: `${text}\r` });
        onSent();
      }),
    interrupt: () =>
      void attempt('中断命令失败', async () => {
        await bridge?.interruptTerminal(taskId).finally(() => setInFlight(false));
      }),
    // The preview clears with sequence 1 because its greeting has 0: at an equal sequence,
    // withSnapshot would keep the old blocks.
    clear: () =>
      void attempt('清空终端失败', async () =>
        show(bridge ? await bridge.clearTerminal(taskId) : previewTerminal(taskId, defaultFolder, '', 1)),
      ),
  };
}

/*
 * Keeps one side chat for each shown task and runs it as a separate task. The shell's store holds
 * the link and the draft under the shown task's id, so both outlive the panel; only the sending
 * flag is local. The first send creates the task and links it, and later ones reuse it. Without
 * the desktop bridge on window, a local record and a fixed answer stand in.
 */
import { useState } from 'react';
import type { Task } from '../../../contracts/task.ts';
import { createTaskRecord, isRunning } from '../../kit/kit.ts';
import type { Shell } from '../../shell/shell.ts';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { findTask, selectQuickChat, selectShownProject, selectShownTaskId } from '../../shell/state/selectors.ts';

const TITLE_LENGTH = 42;
const DEMO_ANSWER = '快速对话已收到。桌面版会在后台继续执行，并保留为可搜索任务。';

async function createChatTask(shell: Shell, besideTaskId: string, prompt: string): Promise<Task> {
  // Activation is awaited before the task is created, because createTask is told nothing but the
  // title.
  const project = selectShownProject(shell.store.get());
  if (project) await shell.activateProject(project.path);
  // Runs of whitespace, line breaks included, become one space before the cut, so the title stays
  // on one line with at most 42 characters of the prompt.
  const title = `快速对话 · ${prompt.replace(/\s+/g, ' ').slice(0, TITLE_LENGTH)}`;
  const task =
    (await window.quillfen?.createTask(title)) ?? createTaskRecord(title, shell.store.get().settings.workspacePath);
  // Linked before any run starts, so a failed start leaves the chat tied to this task instead of
  // creating another on the next try.
  shell.changeQuickChat(besideTaskId, { taskId: task.id });
  shell.applyTaskUpdate(task);
  return task;
}

/**
 * Returns a copy with the question and its answer appended and one shared time; the task passed in
 * is not changed.
 */
function answeredInDemo(task: Task, prompt: string): Task {
  const createdAt = new Date().toISOString();
  return {
    ...task,
    status: 'completed',
    updatedAt: createdAt,
    messages: [
      ...task.messages,
      { id: crypto.randomUUID(), role: 'user', content: prompt, createdAt },
      { id: crypto.randomUUID(), role: 'assistant', content: DEMO_ANSWER, status: 'completed', createdAt },
    ],
  };
}

/** A side conversation is an ordinary task of its own, whose run goes on in the background. */
export function useQuickChat() {
  const shell = useShell();
  // An answer to a request belongs to the chat that asked, whatever task shows by then.
  const besideTaskId = useShellState(selectShownTaskId);
  const { taskId, draft } = useShellState(selectQuickChat);
  const task = useShellState((state) => findTask(state, taskId));
  const [sending, setSending] = useState(false);
  const running = task !== undefined && isRunning(task);
  const setDraft = (text: string) => shell.changeQuickChat(besideTaskId, { draft: text });

  const send = async () => {
    const prompt = draft.trim();
    // sending covers the time until startRun returns, running the time after it. Together they
    // keep a second Enter from starting another run.
    if (!prompt || sending || running) return;
    setSending(true);
    const started = await shell.attempt('快速对话启动失败', async () => {
      const chat = task ?? (await createChatTask(shell, besideTaskId, prompt));
      setDraft('');
      const run = await window.quillfen?.startRun({ taskId: chat.id, prompt });
      shell.applyTaskUpdate(run?.task ?? answeredInDemo(chat, prompt));
    });
    // The draft was emptied inside the attempt, so a failure puts the trimmed prompt back for
    // another try.
    if (!started) setDraft(prompt);
    setSending(false);
  };

  const stop = () =>
    shell.attempt('停止快速对话失败', async () => {
      await window.quillfen?.stopRun({ taskId: task?.id, runId: task?.activeRunId });
    });

  // Resets only the link and the draft. The former task is neither stopped nor deleted.
  const startAnew = () => shell.changeQuickChat(besideTaskId, { taskId: '', draft: '' });

  return { task, draft, setDraft, sending, running, send, stop, startAnew };
}

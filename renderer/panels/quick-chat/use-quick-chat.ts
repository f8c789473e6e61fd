import { useEffect, useState } from 'react';
import type { Task } from '../../../contracts/task.ts';
import { createTaskRecord, isRunning, useStableCallback } from '../../kit/kit.ts';
import type { Shell } from '../../shell/shell.ts';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { findTask, selectShownProject } from '../../shell/state/selectors.ts';

const TITLE_LENGTH = 42;
const DEMO_ANSWER = '快速对话已收到。桌面版会在后台继续执行，并保留为可搜索任务。';

async function createChatTask(shell: Shell, prompt: string): Promise<Task> {
  const project = selectShownProject(shell.store.get());
  if (project) await shell.activateProject(project.path);
  const title = `快速对话 · ${prompt.replace(/\s+/g, ' ').slice(0, TITLE_LENGTH)}`;
  const task =
    (await window.quillfen?.createTask(title)) ?? createTaskRecord(title, shell.store.get().settings.workspacePath);
  shell.setQuickChatTaskId(task.id);
  shell.applyTaskUpdate(task);
  return task;
}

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
  const task = useShellState((state) => findTask(state, state.quickChatTaskId));
  const [input, setInput] = useState('');
  const [sending, setSending] = useState(false);
  const unsentText = useStableCallback(() => input);
  const running = task !== undefined && isRunning(task);

  useEffect(() => {
    const takeSeed = () => {
      const seed = shell.store.get().quickChatSeed;
      if (!seed) return;
      setInput(seed);
      shell.seedQuickChat('');
    };
    takeSeed();
    const stopTaking = shell.store.subscribe(takeSeed);
    return () => {
      stopTaking();
      // An unsent question is there again when the user comes back to the panel.
      shell.seedQuickChat(unsentText());
    };
  }, [shell, unsentText]);

  const send = async () => {
    const prompt = input.trim();
    if (!prompt || sending || running) return;
    setSending(true);
    const started = await shell.attempt('快速对话启动失败', async () => {
      const chat = task ?? (await createChatTask(shell, prompt));
      setInput('');
      const run = await window.quillfen?.startRun({ taskId: chat.id, prompt });
      shell.applyTaskUpdate(run?.task ?? answeredInDemo(chat, prompt));
    });
    if (!started) setInput(prompt);
    setSending(false);
  };

  const stop = () =>
    shell.attempt('停止快速对话失败', async () => {
      await window.quillfen?.stopRun({ taskId: task?.id, runId: task?.activeRunId });
    });

  const startAnew = () => {
    shell.setQuickChatTaskId('');
    setInput('');
  };

  return { task, input, setInput, sending, running, send, stop, startAnew };
}

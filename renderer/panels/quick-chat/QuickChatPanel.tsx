/*
 * Draws the side chat: a header, the latest messages, a line of context and the prompt field.
 * useQuickChat holds the chat's state and actions, and this panel only maps keys and buttons to
 * them. Until the chat has a task of its own, a placeholder fills the message list and the task in
 * the main view supplies the context line.
 */
import './quick-chat.css';

import { ArrowRightIcon, ArrowUpIcon, ChatIcon, GitBranchIcon, PlusIcon, StopIcon, XIcon } from '@phosphor-icons/react';
import { type KeyboardEvent, useEffect, useRef } from 'react';
import type { Task, TaskMessage } from '../../../contracts/task.ts';
import {
  AssistantMark,
  baseName,
  EmptyState,
  IconButton,
  isComposing,
  LazyAssistantMarkdown,
  Spinner,
  TextButton,
} from '../../kit/kit.ts';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { placeholderTask, selectListedTask } from '../../shell/state/selectors.ts';
import { useFollowLatest } from '../../task/conversation/follow-latest.ts';
import { useQuickChat } from './use-quick-chat.ts';

/**
 * Earlier messages are left out here but remain in the task, which the panel can open in full.
 */
const SHOWN_MESSAGES = 10;
/**
 * Limits what is typed or pasted into the field; a draft set from code is not cut by it.
 */
const MAX_PROMPT_LENGTH = 20_000;

function Message({ message: { role, content, status } }: { message: TaskMessage }) {
  if (role === 'user') {
    return (
      <article className="marked">
        <span className="avatar">你</span>
        <small>你</small>
        <p className="plain-text">{content}</p>
      </article>
    );
  }
  // A streaming answer without text yet shows a hint. From its first characters on, the Markdown
  // view takes over and is told that more will come.
  const streaming = status === 'streaming';
  return (
    <article className="marked">
      <AssistantMark />
      <small>Quillfen</small>
      {streaming && !content ? (
        <p className="hint">正在思考…</p>
      ) : (
        <LazyAssistantMarkdown content={content} streaming={streaming} compact />
      )}
    </article>
  );
}

/**
 * The empty state depends on the task's full message list, not on the part that is drawn.
 */
function Messages({ task }: { task: Task }) {
  return (
    <div ref={useFollowLatest(task)} className="quick-chat-messages" data-follow-latest="true">
      {task.messages.slice(-SHOWN_MESSAGES).map((message) => (
        <Message key={message.id} message={message} />
      ))}
      {task.messages.length === 0 && (
        <EmptyState
          icon={ChatIcon}
          title="随手问一个问题"
          text="适合查概念、理思路或验证一个判断；发送后可关闭窗口，任务仍会在后台继续。"
        />
      )}
    </div>
  );
}

/** The right workspace's side chat: a short question, asked without leaving the current task. */
export function QuickChatPanel() {
  const shell = useShell();
  // The task this chat runs beside. Its title appears in the subtitle even after the chat has a
  // task of its own.
  const sourceTask = useShellState(selectListedTask);
  const { task, draft, setDraft, sending, running, send, stop, startAnew } = useQuickChat();
  const field = useRef<HTMLTextAreaElement>(null);
  // Once the chat has its own task, branch, path and profile are taken from that one, as they may
  // differ from those of the task beside it.
  const { environment, workspacePath, professionalProfile } = task ?? sourceTask;
  const subtitle = `独立后台运行，不打断“${sourceTask.title}”`;

  // Runs on mount and whenever the draft changes. Typing already has the focus, so the effect
  // matters when code changes the draft: after a click on send empties it, the cursor returns to
  // the field.
  useEffect(() => field.current?.focus(), [draft]);

  const handleKey = (event: KeyboardEvent) => {
    // Enter that confirms a word in an input method must not send. Shift+Enter also returns here,
    // before preventDefault, so the textarea inserts its line break. Escape passes with or without
    // Shift.
    if (isComposing(event) || (event.key !== 'Escape' && (event.key !== 'Enter' || event.shiftKey))) return;
    event.preventDefault();
    if (event.key === 'Escape') shell.showHome();
    else void send();
  };
  // Selects the chat's task for the main view, then closes the side workspace, so the conversation
  // isn't left open in both places.
  const openInFull = (taskId: string) => {
    shell.selectTask(taskId);
    shell.closeRightWorkspace();
  };

  return (
    <section className="quick-chat" aria-label="快速对话">
      <header className="marked">
        <ChatIcon />
        <p>
          <strong>快速对话</strong>
          <small className="clip" title={subtitle}>
            {subtitle}
          </small>
        </p>
        <TextButton className="quiet" disabled={!task || running} onClick={startAnew}>
          <PlusIcon />
          新对话
        </TextButton>
        <IconButton label="关闭快速对话" onClick={shell.showHome}>
          <XIcon />
        </IconButton>
      </header>
      <Messages task={task ?? placeholderTask} />
      <div className="quick-chat-context hint">
        <GitBranchIcon />
        <span className="clip spring">
          {environment.branch || baseName(workspacePath || '.')} · {professionalProfile}
        </span>
        {task && (
          <TextButton className="quiet small" onClick={() => openInFull(task.id)}>
            打开完整任务 <ArrowRightIcon />
          </TextButton>
        )}
      </div>
      <div className="quick-chat-input">
        <textarea
          ref={field}
          className="input"
          rows={3}
          maxLength={MAX_PROMPT_LENGTH}
          aria-label="快速询问"
          placeholder={running ? '正在后台运行，可关闭窗口稍后回来' : '快速询问；Shift+Enter 换行'}
          value={draft}
          onChange={(event) => setDraft(event.target.value)}
          onKeyDown={handleKey}
        />
        <IconButton
          label={running ? '停止' : '发送'}
          active
          disabled={sending || (!running && !draft.trim())}
          onClick={running ? stop : send}
        >
          {sending ? <Spinner /> : running ? <StopIcon weight="fill" /> : <ArrowUpIcon />}
        </IconButton>
      </div>
    </section>
  );
}

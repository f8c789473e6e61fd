/*
 * Lists the follow-up messages that wait to be sent and lets the user reorder, edit, send or
 * delete them. The queue itself knows only which row is being edited and which is being dragged;
 * changes to the messages go through the actions made from the scope. Dragging shows a preview
 * order in the list and a floating copy of the row on the body, while the keyboard moves a row one
 * step at a time. A row swaps its text and buttons for an editor while it is edited.
 */
import {
  ArrowBendDownRightIcon,
  ChatIcon,
  ChatTextIcon,
  CheckIcon,
  DotsSixVerticalIcon,
  DotsThreeIcon,
  PaperclipIcon,
  PencilSimpleIcon,
  QueueIcon,
  TrashIcon,
  XIcon,
} from '@phosphor-icons/react';
import { type KeyboardEvent, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import type { FollowUpMessage } from '../../../contracts/task.ts';
import {
  classNames,
  IconButton,
  isComposing,
  Menu,
  type MenuEntry,
  modifierKeyLabel,
  TooltipButton,
} from '../../kit/kit.ts';
import { useMenuButton } from '../use-menu-button.ts';
import type { ComposerScope } from './composer-scope.ts';
import { type FollowUpActions, followUpActions, isQueueEnabled } from './follow-up-actions.ts';
import { inOrder } from './follow-up-order.ts';
import { useFollowUpDrag } from './use-follow-up-drag.ts';

/**
 * Shortens the prompt in the handle's accessible name, so that a long message is not read out
 * whole.
 */
const HANDLE_EXCERPT_LENGTH = 32;
/**
 * Steps by key. Neither value is 0, so a falsy lookup in moveByKey can only mean that the key is
 * not an arrow listed here.
 */
const moveKeys: Record<string, -1 | 1> = { ArrowUp: -1, ArrowDown: 1 };

export function FollowUpQueue({ scope, messages }: { scope: ComposerScope; messages: FollowUpMessage[] }) {
  const listRef = useRef<HTMLElement>(null);
  const [editedId, setEditedId] = useState<string>();
  const actions = followUpActions(scope);
  const { dragged, previewOrder, ghostRef, startFollowUpDrag } = useFollowUpDrag(listRef, actions.reorder);
  // Undefined when nothing is dragged, and also when the dragged message leaves the queue during
  // the drag, in which case the ghost disappears. Rows are compared with it by identity, so
  // inOrder has to return the same message objects for the gap to show.
  const draggedMessage = messages.find(({ id }) => id === dragged?.id);

  // Alt+ArrowUp calls move with -1; without Alt, or with another key, the event is left alone.
  const moveByKey = (event: KeyboardEvent, messageId: string) => {
    const delta = event.altKey ? moveKeys[event.key] : undefined;
    if (!delta) return;
    event.preventDefault();
    actions.move(messageId, delta);
  };
  // Closing the editor removes the focused textarea, so the focus is sent to the prompt instead of
  // being lost.
  const stopEditing = () => {
    setEditedId(undefined);
    scope.focusPrompt();
  };

  return (
    <section ref={listRef} className="queue" aria-label="待发送消息">
      {inOrder(messages, previewOrder ?? []).map((message) => (
        <div
          key={message.id}
          className={classNames('queued', message === draggedMessage && 'gap')}
          data-message-id={message.id}
        >
          <button
            type="button"
            className="icon-button drag"
            aria-label={`拖动调整“${message.prompt.slice(0, HANDLE_EXCERPT_LENGTH)}”的顺序`}
            title="按住拖动调整顺序；Alt+↑/↓ 也可移动"
            onPointerDown={(press) => scope.isBusy || startFollowUpDrag(press, message.id)}
            onKeyDown={(event) => moveByKey(event, message.id)}
          >
            <DotsSixVerticalIcon />
          </button>
          {message.id === editedId ? (
            <RowEditor scope={scope} message={message} actions={actions} onDone={stopEditing} />
          ) : (
            <>
              <RowText scope={scope} message={message} />
              <RowActions scope={scope} message={message} actions={actions} onEdit={() => setEditedId(message.id)} />
            </>
          )}
        </div>
      ))}
      {dragged &&
        draggedMessage &&
        createPortal(
          <div
            ref={ghostRef}
            className="queued ghost"
            style={{
              left: dragged.box.left,
              top: dragged.box.top,
              width: dragged.box.width,
              height: dragged.box.height,
            }}
            aria-hidden
          >
            <span className="icon-button drag">
              <DotsSixVerticalIcon />
            </span>
            <RowText scope={scope} message={draggedMessage} />
          </div>,
          document.body,
        )}
    </section>
  );
}

interface RowProps {
  scope: ComposerScope;
  message: FollowUpMessage;
}

/**
 * Also drawn inside the drag ghost, so it holds no controls.
 */
function RowText({ scope, message: { prompt, attachments, startError } }: RowProps) {
  // The small line shows the first that applies: the start error, the attachment names, then a
  // hint. Two files read "a.pdf · b.png"; with no files, the hint depends on whether the task is
  // running and, if so, on whether its queue is enabled.
  const whileRunning = isQueueEnabled(scope.task) ? '当前轮结束后自动发送' : '等待点击“调整方向”发送';
  const names = attachments.map(({ name }) => name).join(' · ');
  return (
    <>
      {attachments.length > 0 ? <PaperclipIcon /> : <ChatTextIcon />}
      <p>
        <b className="clip" title={prompt}>
          {prompt}
        </b>
        <small className="clip" title={startError}>
          {startError || names || (scope.running ? whileRunning : '等待点击“继续发送”')}
        </small>
      </p>
    </>
  );
}

/**
 * The main button steers the current run if there is one and otherwise starts a run with this
 * message; label and tooltip follow the same condition.
 */
function RowActions({ scope, message, actions, onEdit }: RowProps & { actions: FollowUpActions; onEdit: () => void }) {
  const { running, isBusy } = scope;
  const [menuButton, place] = useMenuButton('right');
  // Kept in the row and not in scope.layer, so the menu belongs to this message alone.
  const [isMenuOpen, setMenuOpen] = useState(false);
  const directionLabel = running ? '调整方向' : '继续发送';
  // The queue switch acts on the whole task although it sits in a row's menu, so its label is read
  // from the task.
  const entries: MenuEntry[] = [
    { label: '编辑消息', icon: <PencilSimpleIcon />, run: onEdit },
    {
      label: '在侧边聊天中打开',
      icon: <ChatIcon />,
      // Hands over the prompt text only, without the attachments.
      run: () => scope.onQuickChat(message.prompt),
    },
    {
      label: isQueueEnabled(scope.task) ? '关闭排队' : '启用队列模式',
      icon: <QueueIcon />,
      disabled: isBusy,
      run: actions.toggleQueue,
    },
  ];
  return (
    <>
      <TooltipButton
        className="quiet"
        title={running ? '发送到当前运行，不停止当前任务' : '立即继续发送这条调整方向'}
        aria-label={directionLabel}
        disabled={isBusy}
        onClick={() => (running ? actions.steerFollowUp(message.id) : actions.start(message.id))}
      >
        <ArrowBendDownRightIcon />
        {directionLabel}
      </TooltipButton>
      <IconButton
        label="从待发送队列删除"
        showTooltip={false}
        disabled={isBusy}
        onClick={() => actions.remove(message.id)}
      >
        <TrashIcon />
      </IconButton>
      <IconButton
        ref={menuButton}
        label="待发送消息操作"
        showTooltip={false}
        aria-haspopup="menu"
        aria-expanded={isMenuOpen}
        onClick={() => setMenuOpen(!isMenuOpen)}
      >
        <DotsThreeIcon />
      </IconButton>
      {isMenuOpen && (
        <Menu
          label="待发送消息操作"
          entries={entries}
          place={place}
          opener={menuButton}
          onClose={() => setMenuOpen(false)}
        />
      )}
    </>
  );
}

/**
 * Edits a draft that starts from the prompt as it was when the editor opened; later changes to the
 * message do not reach it.
 */
function RowEditor({ scope, message, actions, onDone }: RowProps & { actions: FollowUpActions; onDone: () => void }) {
  const [text, setText] = useState(message.prompt);
  // onDone goes to update as a callback, so closing the editor after a save is left to that
  // action.
  const save = () => actions.update(message.id, text, onDone);
  // Keys pressed while an input method is composing are ignored, since Enter and Escape then
  // belong to its candidate list. Escape leaves without saving, Ctrl+Enter or Cmd+Enter saves, and
  // a plain Enter stays a line break.
  const handleKey = (event: KeyboardEvent) => {
    if (isComposing(event)) return;
    if (event.key === 'Escape') onDone();
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    save();
  };
  return (
    <>
      <textarea
        className="input"
        aria-label="编辑消息"
        value={text}
        autoFocus
        onFocus={({ target }) => target.setSelectionRange(text.length, text.length)}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={handleKey}
      />
      <IconButton
        label={`保存编辑（${modifierKeyLabel}+Enter）`}
        disabled={scope.isBusy || !text.trim()}
        onClick={save}
      >
        <CheckIcon />
      </IconButton>
      <IconButton label="取消编辑" onClick={onDone}>
        <XIcon />
      </IconButton>
    </>
  );
}

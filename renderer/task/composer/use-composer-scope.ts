import { type RefObject, useEffect, useState } from 'react';
import { isRunning, useRequests, useStableCallback } from '../../kit/kit.ts';
import type { ComposerLayer, ComposerProps, ComposerScope, ContextAction } from './composer-scope.ts';
import { demoRequests } from './demo-requests.ts';

export function useComposerScope(
  props: ComposerProps,
  promptBox: RefObject<HTMLTextAreaElement | null>,
): ComposerScope {
  const [prompt, setPrompt] = useState(props.draft);
  const [layer, setLayer] = useState<ComposerLayer>();
  const [contextActions, setContextActions] = useState<Record<string, ContextAction | undefined>>({});
  const [stoppedStarts] = useState(() => new Set<string>());
  const taskId = props.task.id;
  const contextAction = contextActions[taskId];
  const { isBusy, send } = useRequests(props.onToast, taskId);
  const running = isRunning(props.task);

  const focusPrompt = useStableCallback(() => {
    requestAnimationFrame(() => {
      // A dialog that has opened meanwhile keeps the focus: Enter and Escape must not reach the box behind it.
      if (!document.querySelector('[aria-modal="true"]')) promptBox.current?.focus();
    });
  });

  const { initialPrompt } = props;
  const takeInitialPrompt = useStableCallback(() => {
    setPrompt(props.onTakeInitialPrompt(prompt));
    focusPrompt();
  });
  useEffect(() => {
    if (initialPrompt) takeInitialPrompt();
  }, [initialPrompt, taskId, takeInitialPrompt]);

  // At the start, and back from a page that has taken the focus with it, the user can write on at once.
  useEffect(() => {
    const box = promptBox.current;
    box?.setSelectionRange(box.value.length, box.value.length);
    if (document.activeElement === document.body) box?.focus();
  }, [promptBox]);

  // Whoever asks for a new task is about to write.
  useEffect(() => {
    if (props.creating) focusPrompt();
  }, [props.creating, focusPrompt]);

  const reportDraft = useStableCallback(props.onDraft);
  useEffect(() => reportDraft(prompt), [prompt, taskId, reportDraft]);

  return {
    ...props,
    isBusy,
    send,
    // An answer holds the task as the request left it, and must not undo what the run's events have brought since.
    onTask: (answer) => props.onChangeTask(answer.id, (known) => (known.updatedAt > answer.updatedAt ? known : answer)),
    requests: window.quillfen ?? demoRequests(props),
    running,
    contextAction,
    setContextAction: (action) => setContextActions((actions) => ({ ...actions, [taskId]: action })),
    stoppedStarts,
    isLocked: running || isBusy || contextAction !== undefined || props.creating,
    prompt,
    setPrompt,
    focusPrompt,
    layer,
    openLayer: setLayer,
    toggleLayer: (name) => setLayer((open) => (open === name ? undefined : name)),
    closeLayer: (name) => setLayer((open) => (open === name ? undefined : open)),
  };
}

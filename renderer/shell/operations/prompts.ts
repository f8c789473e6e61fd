import { selectActiveTasks, selectShownTaskId } from '../state/selectors.ts';
import type { ShellStore } from '../state/shell-store.ts';
import { without } from './records.ts';

/** What comes back or is filled in stands before what is typed. A text that is there already isn't repeated. */
function putBefore(first: string, typed = ''): string {
  if (!typed.trim()) return first;
  return `${typed}\n`.startsWith(`${first}\n`) ? typed : `${first}\n${typed}`;
}

/** The text in the prompt box, and those that wait until their task shows. None takes another's place. */
export function promptOperations({ get, set }: ShellStore) {
  // The box keeps its text while the user moves from task to task.
  let typedInTaskId = '';
  const hasBox = (taskId: string) => selectActiveTasks(get()).some(({ id }) => id === taskId);

  const seedPrompt = (taskId: string, prompt: string) =>
    set(({ initialPrompts }) => ({
      initialPrompts: { ...initialPrompts, [taskId]: putBefore(prompt, initialPrompts[taskId]) },
    }));

  return {
    seedPrompt,
    /** Brings a prompt that could not be sent back to the box of its task, now or when that task shows again. */
    returnPrompt: (taskId: string, prompt: string) => {
      if (prompt.trim()) seedPrompt(hasBox(taskId) ? taskId : selectShownTaskId(get()), prompt);
    },
    /** Answers the box's new text. What was typed in another task goes back there, to wait. */
    takeInitialPrompt: (taskId: string, typed: string): string => {
      const prompt = get().initialPrompts[taskId] ?? '';
      set(({ initialPrompts }) => ({ initialPrompts: without(initialPrompts, [taskId]) }));
      if (typedInTaskId === taskId || !hasBox(typedInTaskId)) return putBefore(prompt, typed);
      if (typed.trim()) seedPrompt(typedInTaskId, typed);
      return prompt;
    },
    notePromptDraft: (promptDraft: string) => {
      // The stored record of a new task comes under another id.
      if (promptDraft !== get().promptDraft || !hasBox(typedInTaskId)) typedInTaskId = selectShownTaskId(get());
      set({ promptDraft });
    },
  };
}

/*
 * Drives the composer through typing, keys, clicks, pastes and drops, and checks what reaches the
 * bridge and what becomes of the task. mount builds a small shell whose state the composer's
 * callbacks change, and a fake bridge that leaves each request open until the test settles it. A
 * test can so switch tasks or change the record between a request and its answer. The last tests
 * call the helpers for queue order, triggers and smartness directly.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useSyncExternalStore } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ChosenAttachment } from '../../contracts/bridge.ts';
import type { PublicSettings } from '../../contracts/settings.ts';
import type { AttachmentRecord, Task } from '../../contracts/task.ts';
import { createTaskRecord } from '../kit/kit.ts';
import { Composer, type ComposerProps } from './Composer.tsx';
import { mergeFollowUpOrder } from './composer/follow-up-order.ts';
import { createFollowUp } from './composer/optimistic-task.ts';
import { smartnessChoice } from './composer/preferences.ts';
import { readTrigger } from './composer/suggestions.ts';

beforeEach(() => {
  Element.prototype.scrollIntoView = () => {};
});
// Unmounting comes first, while the bridge is still in place for components that call it on their
// way out.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

const file = (path: string): AttachmentRecord => ({ id: path, name: path, path, kind: 'data', sizeLabel: '1 KB' });
const running = { status: 'running', activeRunId: 'run' } as const;

/** The composer under a shell of two variables, over a bridge whose requests the test answers by hand. */
function mount(fields: Partial<Task> = {}, { attached = [] as AttachmentRecord[], creating = false } = {}) {
  const task = { ...createTaskRecord(), ...fields };
  const state = {
    task,
    creating,
    attachments: { [task.id]: attached } as Record<string, AttachmentRecord[]>,
    returned: {} as Record<string, string>,
  };
  const toasts: string[] = [];
  const calls: { name: string; input: unknown; resolve(answer: unknown): void; reject(error: Error): void }[] = [];
  const request = (name: string) => (input: unknown) =>
    new Promise((resolve, reject) => {
      // These two requests go unrecorded and stay open for good, so positions such as calls[0]
      // count what the test itself set off.
      if (name !== 'listSkills' && name !== 'inspectTaskContext') calls.push({ name, input, resolve, reject });
    });
  // Any name read from the bridge yields a request function, so no method has to be listed.
  vi.stubGlobal('quillfen', new Proxy({}, { get: (_bridge, name: string) => request(name) }));
  // The state object is changed in place and keeps its identity, which useSyncExternalStore would
  // take for no change. This number is the snapshot that does change.
  let version = 0;
  let redraw = () => {};
  const subscribe = (listener: () => void) => {
    redraw = listener;
    return () => {};
  };
  const change = (fields: Partial<typeof state>) => {
    Object.assign(state, fields);
    version++;
    redraw();
  };
  const composer = () => {
    const props: Partial<ComposerProps> = {
      ...state,
      attachments: state.attachments[state.task.id] ?? [],
      settings: { workspacePath: '/project' } as PublicSettings,
      draft: '',
      initialPrompt: state.returned[state.task.id],
      onReturnPrompt: (id, prompt) => change({ returned: { [id]: prompt } }),
      // Hands the prompt over once: it is cleared here, and what the user has typed since follows
      // it.
      onTakeInitialPrompt: (typed) => {
        const prompt = state.returned[state.task.id] ?? '';
        change({ returned: {} });
        return prompt + typed;
      },
      onDraft: () => {},
      onToast: (text) => toasts.push(text),
      onTask: (next) => change({ task: next }),
      // The id is ignored and the change lands on the task on show, so a test brings a task back
      // before it settles that task's request.
      onChangeTask: (_id, next) => change({ task: next(state.task) }),
      onAttachments: (id, next) =>
        change({ attachments: { ...state.attachments, [id]: next(state.attachments[id] ?? []) } }),
    };
    return <Composer {...(props as ComposerProps)} />;
  };
  const Shell = () => {
    useSyncExternalStore(subscribe, () => version);
    return composer();
  };
  render(<Shell />);
  const update = (fields: Partial<typeof state>) => act(() => change(fields));
  const box = screen.getByLabelText<HTMLTextAreaElement>('任务描述');
  const type = (value: string) => fireEvent.change(box, { target: { value } });
  const press = (key: string, more = {}) => fireEvent.keyDown(box, { key, ...more });
  const submit = (value: string) => [type(value), press('Enter')];
  // Rejects the newest request; the async act lets the handlers of the rejection run before the
  // test goes on.
  const refuse = (message: string) => act(async () => calls.at(-1)?.reject(new Error(message)));
  return { state, update, toasts, calls, box, type, press, submit, refuse };
}

test('a refused start stays as a failed turn that offers no retry, and its text and files come back', async () => {
  const { state, submit, refuse, toasts, box } = mount({ title: '我起的名字' }, { attached: [file('a.csv')] });
  submit('分析');
  // Read before the bridge has answered: the task is already queued and the composer has let go of
  // its files.
  expect([state.task.status, state.task.title, state.attachments[state.task.id]]).toEqual(['queued', '我起的名字', []]);
  await refuse('附件已变化。');
  expect(state.task).toMatchObject({
    status: 'failed',
    messages: [{ content: '分析' }],
    activities: [{ status: 'failed' }],
  });
  expect([toasts, box.value, state.attachments[state.task.id]]).toEqual([['附件已变化。'], '分析', [file('a.csv')]]);
  expect(screen.queryByLabelText('重新运行')).toBeNull();
});

test('a refused start leaves a run that began elsewhere alone and gives the text back', async () => {
  const { state, update, submit, refuse, box } = mount();
  // The record of the other run takes the place of the queued task before the refusal arrives, and
  // must come through it unchanged.
  const stored = { ...state.task, ...running, messages: [] };
  submit('分析');
  update({ task: stored });
  await refuse('任务正在运行。');
  expect([state.task, box.value]).toEqual([stored, '分析']);
});

test('a start that takes long holds up no other task, and a stop ends it and gives the prompt back', async () => {
  const { state, update, submit, calls, press, box, toasts } = mount({ title: '甲' });
  const first = state.task;
  submit('分析');
  const starting = state.task;
  // This second task is running, so Escape stops it and not the open start of the first. The third
  // can then start although the first is still waiting.
  update({ task: { ...createTaskRecord(), id: 'second', ...running } });
  press('Escape');
  update({ task: { ...createTaskRecord(), id: 'third' } });
  submit('画图');
  expect(calls.map(({ name }) => name)).toEqual(['startRun', 'stopRun', 'startRun']);

  update({ task: starting });
  fireEvent.click(screen.getByLabelText('停止'));
  // The start has brought no run id yet, so the stop goes by the task id.
  expect(calls.at(-1)).toMatchObject({ name: 'stopRun', input: { taskId: first.id } });
  // After a stop, the rejected start is the expected end: the task is idle again without message
  // or activity, and no toast appears.
  await act(async () => calls[0]?.reject(new Error('上下文压缩已取消。')));
  expect(state.task).toMatchObject({ status: 'idle', messages: [], activities: [], title: '甲' });
  expect([box.value, toasts]).toEqual(['分析', []]);
});

test('a run that starts after its stop is stopped', async () => {
  const { submit, calls } = mount();
  submit('分析');
  fireEvent.click(screen.getByLabelText('停止'));
  // calls[1] is the stop, answered with false while the start is still open. Once the start brings
  // a run id, another stop must follow for that run.
  await act(async () => calls[1]?.resolve(false));
  await act(async () => calls[0]?.resolve({ runId: 'run', task: { ...createTaskRecord(), ...running } }));
  expect(calls.at(-1)).toMatchObject({ name: 'stopRun', input: { runId: 'run' } });
});

test.each([
  ['cells of a spreadsheet, as text', 'image/png', { 'text/plain': '5.2\t6.1', 'text/html': '<table>' }, 0],
  ['a picture with its name, as a file', 'image/png', { 'text/plain': 'a.png' }, 1],
  ['a picture of a web page, as a file', 'image/png', { 'text/html': '<img>' }, 1],
  ['a document with a preview, as a file', 'application/pdf', { 'text/plain': 'a', 'text/html': 'a' }, 1],
])('a paste takes %s', (_name, type, texts: Record<string, string>, taken) => {
  const { box, calls } = mount();
  const clipboardData = {
    files: [new File(['x'], 'image.png', { type })],
    getData: (kind: string) => texts[kind] ?? '',
  };
  // fireEvent returns false when a handler has called preventDefault. With nothing taken, the
  // browser's own paste of the text goes on; otherwise one request reaches the bridge.
  expect(fireEvent.paste(box, { clipboardData })).toBe(taken === 0);
  expect(calls).toHaveLength(taken);
});

test('a refused follow-up leaves the record with its queue mode, and newer changes stay', async () => {
  const { state, update, submit, refuse, calls, box } = mount(running);
  submit('再画图');
  expect([calls[0]?.name, calls[0]?.input]).toMatchObject(['queueFollowUp', { prompt: '再画图', manualOnly: true }]);
  // The title changes while the request is open, so undoing the follow-up must not put the whole
  // earlier record back.
  update({ task: { ...state.task, title: '新名字' } });
  await refuse('队列已满。');
  expect(state.task).toMatchObject({ title: '新名字', pendingMessages: [], followUpQueueEnabled: undefined });
  expect(box.value).toBe('再画图');
});

test('an answer that events have overtaken does not bring a finished run back', async () => {
  const { state, update, submit, calls } = mount();
  submit('分析');
  const queued = state.task;
  // The far later updatedAt makes this record newer than the queued one that the answer carries.
  update({ task: { ...queued, status: 'completed', activeRunId: undefined, updatedAt: '2999-01-01T00:00:00.000Z' } });
  await act(async () => calls[0]?.resolve({ runId: 'run', task: queued }));
  expect(state.task.status).toBe('completed');
});

test('the keys of an input method neither send nor stop', () => {
  const { type, press, calls } = mount(running);
  type('tu rang');
  press('Enter', { isComposing: true });
  press('Escape', { isComposing: true });
  expect(calls).toEqual([]);
  // This Enter has the key code but not the isComposing mark, and it is sent.
  press('Enter', { keyCode: 229 });
  expect(calls.map(({ name }) => name)).toEqual(['queueFollowUp']);
});

test('Escape closes the suggestions and a panel before it stops the run, and a typed command is never sent', () => {
  const { type, press, calls } = mount(running);
  // Capitals still match the command. The first Escape closes the suggestions, Enter opens the
  // status card, the second Escape closes the card and the third stops the run.
  type('/STATUS');
  press('Escape');
  press('Enter');
  expect(screen.getByLabelText('任务运行状态').textContent).toContain('running');
  press('Escape');
  expect(calls).toEqual([]);
  press('Escape');
  expect(calls.map(({ name }) => name)).toEqual(['stopRun']);
});

test.each([
  ['its stored record', '2999-01-01T00:00:00.000Z', [{ taskId: 'next', prompt: '分析', attachments: [] }]],
  ['an older task, after a failure', '2000-01-01T00:00:00.000Z', []],
])('a prompt for a task that is being created waits for %s', (_name, createdAt, sent) => {
  const { state, update, submit, calls } = mount({}, { creating: true });
  submit('分析');
  expect(calls).toEqual([]);
  // The creation time decides. A task dated after the submission, here 2999, receives the prompt;
  // one from 2000 is an older task on show again and receives nothing.
  update({ task: { ...state.task, id: 'next', createdAt }, creating: false });
  expect(calls.map(({ input }) => input)).toEqual(sent);
});

test('dropped files go to the task where the drop began, and the limit notice stands', async () => {
  // Six files are attached and the limit is eight. Of the four that arrive, a counts as A and is
  // skipped, 6 and 7 fill the last places, and 8 is left out with the notice.
  const { state, update, calls, toasts, box } = mount({}, { attached: ['1', '2', '3', '4', '5', 'A'].map(file) });
  const origin = state.task.id;
  fireEvent.drop(box, { dataTransfer: { types: ['Files'], files: [new File([], 'x')] } });
  update({ task: createTaskRecord() });
  await act(async () => calls[0]?.resolve(['a', '6', '7', '8'].map(file) satisfies ChosenAttachment[]));
  expect(Object.keys(state.attachments)).toEqual([origin]);
  expect(state.attachments[origin]?.map(({ path }) => path).join('')).toBe('12345A67');
  expect(toasts).toEqual(['单轮最多添加 8 个附件，请分批处理']);
});

test('dictation appends its text, and says nothing when the user has stopped it', async () => {
  const { type, calls, toasts, box } = mount();
  type('测定');
  fireEvent.click(screen.getByLabelText('语音输入'));
  await act(async () => calls[0]?.resolve({ text: '容重' }));
  fireEvent.click(screen.getByLabelText('语音输入'));
  const second = calls.at(-1);
  fireEvent.click(screen.getByLabelText('停止语音输入'));
  // A rejection that follows the user's own stop is no failure to report, so the toasts stay
  // empty.
  await act(async () => second?.reject(new Error('已取消')));
  expect([box.value, calls.at(-1)?.name, toasts]).toEqual(['测定 容重', 'cancelDictation', []]);
});

test('a new order of the queue keeps steering in its place and covers messages that came meanwhile', () => {
  const pendingMessages = ['a', 'steering', 'b', 'late'].map((id) => ({
    ...createFollowUp({ prompt: id, attachments: [] }),
    id,
    steeringRunId: id === 'steering' ? 'run' : undefined,
  }));
  const task = { ...createTaskRecord(), ...running, pendingMessages };
  // a and b trade places around steering, which keeps the second slot. gone is not in the queue
  // and drops out; late is missing from the new order and stays last.
  expect(mergeFollowUpOrder(task, ['b', 'gone', 'a'])).toEqual(['b', 'steering', 'a', 'late']);
});

test.each([
  ['看下@墒情', 'mention'],
  ['（见@', 'mention'],
  ['发到 li.hua@example.com', undefined],
  ['施肥 10 kg/亩', undefined],
])('"%s" calls up %s', (prompt, kind) => {
  // An @ may follow a Chinese character or bracket, but not a Latin letter as in a mail address,
  // and the slash in a unit is no command.
  expect(readTrigger(prompt)?.kind).toBe(kind);
});

test.each([
  [0, ['gpt-5.6-sol', 'gpt-5.6-terra'], { effort: 'auto', model: 'gpt-5.6-terra' }],
  [2.6, ['solar', 'gpt-5.6-SOL'], { effort: 'high', model: 'gpt-5.6-SOL' }],
  [9, ['terra'], { effort: 'max', model: 'current' }],
])('smartness %d among %j', (level, selectedModels, choice) => {
  // Level 0 picks the terra model and 2.6 the sol model, whatever the case of its letters. The
  // bare name terra does not match, so at level 9 the current model stays.
  expect(smartnessChoice(level, { model: 'current', selectedModels })).toEqual(choice);
});

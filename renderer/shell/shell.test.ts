/*
 * Tests the shell's state through its public calls, without rendering components. Most tests put a
 * fake bridge on the global object, connect a new shell to it, load the records with bootstrap,
 * then push events or call operations and look at the store. Timers are fake, so batched text and
 * notices move on only when a test advances the clock. Tests that need no main process create the
 * shell directly, and those about stored preferences fill localStorage before the shell exists.
 */
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { DesktopBridge } from '../../contracts/bridge.ts';
import type { AgentEvent } from '../../contracts/run.ts';
import type { ApprovalRequest, Task } from '../../contracts/task.ts';
import { createTaskRecord } from '../kit/kit.ts';
import { connectShell } from './connect-shell.ts';
import { createShell, type Shell } from './shell.ts';
import { emptySettings } from './state/initial-state.ts';
import {
  findTask,
  selectActivityUnread,
  selectRightPaneView,
  selectShownTaskId,
  selectTabs,
} from './state/selectors.ts';

/**
 * Fields are spread last, so a test can override whatever the record factory sets. The id replaces
 * the one from the factory to make expectations predictable.
 */
const task = (id: string, fields: Partial<Task> = {}, folder = '/soil'): Task => ({
  ...createTaskRecord(id, folder),
  id,
  ...fields,
});
/**
 * The first path becomes the current workspace and all of them become projects; no paths give an
 * empty workspace path.
 */
const settingsWith = (...paths: string[]) => ({
  ...emptySettings,
  workspacePath: paths[0] ?? '',
  recentWorkspaces: paths.map((path) => ({ name: path, path, lastOpenedAt: '' })),
});

/** A shell behind a bridge that answers as given and lets the test push events. */
function connect(tasks: Task[], answers: Partial<DesktopBridge> = {}, projects = ['/soil']) {
  // Holds one listener per event name, so a second subscription to the same name would replace the
  // first.
  const listeners = new Map<string, (payload: unknown) => void>();
  const requests = {
    bootstrap: async () => ({ settings: settingsWith(...projects), tasks }),
    // Answers given by the test are spread after these defaults and win over them.
    listAutomations: async () => [],
    ...answers,
  };
  const subscription = (name: string) => (listener: (payload: unknown) => void) => {
    listeners.set(name, listener);
    return () => listeners.delete(name);
  };
  // A name without an answer is taken for an event subscription. A request that a test forgets to
  // answer therefore returns an unsubscribe function, not a promise.
  vi.stubGlobal(
    'quillfen',
    new Proxy(requests, { get: (known, name: string) => Reflect.get(known, name) ?? subscription(name) }),
  );
  const shell = createShell();
  // The disconnect function returned by connectShell runs when the test ends, so no shell goes on
  // listening into the next one.
  onTestFinished(connectShell(shell));
  // Does nothing when nobody has subscribed to the name, so a misspelt event shows up only as a
  // failed expectation.
  const push = (name: keyof DesktopBridge, payload: unknown) => listeners.get(name)?.(payload);
  return { shell, push, state: shell.store.get, emit: (event: AgentEvent) => push('onAgentEvent', event) };
}

/**
 * Kept apart from connect because some events have to arrive before the records are loaded.
 */
async function boot(...args: Parameters<typeof connect>) {
  const page = connect(...args);
  await page.shell.bootstrap();
  return page;
}

beforeEach(() => {
  vi.useFakeTimers();
  // The shell reads stored preferences when it is created, so leftovers of one test would change
  // the start of the next.
  localStorage.clear();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  // Takes the fake bridge away again; the test without a main process depends on finding none.
  vi.unstubAllGlobals();
});

describe('run events', () => {
  // The answer is the only message marked as streaming, and activeRunId matches the run in the
  // events below. Deltas are applied only where both fit.
  const streaming = (content: string, fields: Partial<Task> = {}) =>
    task('a', {
      activeRunId: 'run',
      messages: [
        { id: 'prompt', role: 'user', content: '问', createdAt: '' },
        { id: 'answer', role: 'assistant', content, status: 'streaming', createdAt: '' },
      ],
      ...fields,
    });
  const of = { taskId: 'a', runId: 'run' };
  const delta = (text: string, other = {}): AgentEvent => ({
    type: 'message-delta',
    ...of,
    messageId: 'answer',
    delta: text,
    ...other,
  });

  // Selects b and puts a into the side chat, so a is visible without being the selected task.
  const chatBeside = (shell: Shell) => {
    shell.selectTask('b');
    shell.openSideChat();
    shell.changeQuickChat('b', { taskId: 'a' });
  };

  test('deltas are applied in one update that leaves the lists and the other messages alone', async () => {
    const { shell, emit, state } = await boot([streaming('')]);
    const before = state();
    const updates = vi.fn();
    shell.store.subscribe(updates);
    // Only the first and last delta count: one names another run, and one names a message that is
    // not streaming. What remains is "有" and "机碳", joined to "有机碳".
    for (const event of [
      delta('有'),
      delta('旧', { runId: 'old' }),
      delta('错', { messageId: 'prompt' }),
      delta('机碳'),
    ])
      emit(event);
    // Matches the flush delay of the run events; before that, the deltas are only buffered.
    vi.advanceTimersByTime(12);
    expect(updates).toHaveBeenCalledTimes(1);
    expect(state().tasks[0]?.messages[1]?.content).toBe('有机碳');
    // Identity is compared, not content, since an equal copy would still be drawn again.
    expect(state().tasks[0]?.messages[0]).toBe(before.tasks[0]?.messages[0]);
    expect(state().listedTasks).toBe(before.listedTasks);
  });

  test('a snapshot waits behind the deltas of its own task, and loses none that follow it', async () => {
    const { emit, state } = await boot([streaming('')]);
    emit(delta('有'));
    emit({ type: 'snapshot', ...of, task: streaming('有', { title: '新' }) });
    emit({ type: 'snapshot', taskId: 'b', runId: 'other', task: task('b') });
    // Arrives while the snapshot of a is held, so it must be added to that snapshot as well.
    // Otherwise the flush would first show "有机碳" and then put back the snapshot's "有".
    emit(delta('机碳'));
    // The snapshot of b has no deltas to wait for and is applied at once, while a still has its
    // old title.
    expect(state().tasks.map(({ title }) => title)).toEqual(['b', 'a']);
    vi.advanceTimersByTime(12);
    expect(findTask(state(), 'a')).toMatchObject({ title: '新', messages: [{}, { content: '有机碳' }] });
  });

  // The final task must drop the buffered delta and the held snapshot. It still has a streaming
  // message here, so a delta left over would turn "终" into "终有", and the old snapshot would
  // replace it altogether.
  test('the end of a run overtakes what is waiting', async () => {
    const { emit, state } = await boot([streaming('')]);
    const failed = streaming('终', { status: 'failed' });
    emit(delta('有'));
    emit({ type: 'snapshot', ...of, task: streaming('有') });
    emit({ type: 'failed', ...of, task: failed, message: '连接中断', retryable: true });
    // One millisecond before the failure notice expires; the next step brings the total to 6000
    // and clears it.
    vi.advanceTimersByTime(5999);
    expect(state()).toMatchObject({ tasks: [failed], toast: { text: '连接中断' } });
    vi.advanceTimersByTime(1);
    expect(state().toast).toBeUndefined();
  });

  // A finished run counts as read only if its task is on screen, in the main view or the side
  // chat, and the window has the focus.
  test.each([
    ['before the user’s eyes', 0, true, () => {}],
    ['in the side chat', 0, true, chatBeside],
    ['behind another task', 1, true, (shell: Shell) => shell.selectTask('b')],
    ['behind a page', 1, true, (shell: Shell) => shell.openLibrary()],
    ['while the user is elsewhere', 1, false, () => {}],
  ])('a run that ends %s leaves %i unread', async (_place, unread, hasFocus, arrange) => {
    const { shell, emit, state } = await boot([task('a'), task('b')]);
    vi.spyOn(document, 'hasFocus').mockReturnValue(hasFocus);
    arrange(shell);
    // As text, "9999" sorts after present-day ISO timestamps, so the finished task is newer than
    // anything read before.
    emit({ type: 'completed', ...of, task: task('a', { status: 'completed', updatedAt: '9999' }) });
    expect(selectActivityUnread(state())).toBe(unread);
  });
});

describe('approvals', () => {
  // The cast allows a request with only the fields these tests need.
  const waiting = (id: string) =>
    task(id, { approvals: [{ id: `for-${id}`, status: 'pending', createdAt: id } as ApprovalRequest] });

  // The request of b opens at boot and stays, although a asks too and is then selected. Closing b
  // lets a follow; closing a leaves nothing open until a is chosen again.
  test('an open dialog is never replaced; closed ones wait until their task is chosen', async () => {
    const { shell, emit, state } = await boot([waiting('b')]);
    emit({ type: 'snapshot', taskId: 'a', runId: 'run', task: waiting('a') });
    shell.selectTask('a');
    expect(state().approvalPrompt?.approvalId).toBe('for-b');
    shell.closeApproval('for-b');
    expect(state().approvalPrompt?.approvalId).toBe('for-a');
    shell.closeApproval('for-a');
    expect(state().approvalPrompt).toBeUndefined();
    shell.selectTask('a');
    expect(state().approvalPrompt?.approvalId).toBe('for-a');
    // The updated task no longer has the request, so its dialog must go as well.
    shell.applyTaskUpdate(task('a'));
    expect(state().approvalPrompt).toBeUndefined();
  });

  // The dialog opens in both cases. A request may change the selected task only when no unsent
  // text would be left behind.
  test.each([
    [true, 'a'],
    [false, 'b'],
  ])('with text in the prompt box %s, a request leaves %s selected', async (hasText, selectedId) => {
    const { shell, push, state } = await boot([task('a'), waiting('b')]);
    shell.notePromptDraft(hasText ? '写到一半' : '');
    push('onApprovalRequested', { taskId: 'b', approvalId: 'for-b' });
    expect(state()).toMatchObject({ selectedId, approvalPrompt: { taskId: 'b' } });
  });
});

describe('operations', () => {
  // The prompt is 60 characters inside blanks: it is stored trimmed but whole, while the title is
  // cut to 48.
  test('a new task shows at once and hands its prompt and its place in the history to the stored one', async () => {
    const { shell, state } = await boot([task('a')], { createTask: async (title) => task('stored', { title }) });
    const creating = shell.startNewTask(`  ${'碳'.repeat(60)} `);
    // Checked before the promise settles, when the task on screen is still the temporary one.
    expect(state().creatingTaskIds).toEqual([selectShownTaskId(state())]);
    await creating;
    expect(state().tasks.map(({ title }) => title)).toEqual(['碳'.repeat(48), 'a']);
    // The history has two entries, not three: the stored id takes the place of the temporary one.
    expect(state()).toMatchObject({ selectedId: 'stored', creatingTaskIds: [], history: { ids: ['a', 'stored'] } });
    expect(state().initialPrompts).toEqual({ stored: '碳'.repeat(60) });
  });

  test('a refused new task leaves nothing behind', async () => {
    const { shell, state } = await boot([task('a')], { createTask: () => Promise.reject(new Error('只读')) });
    await shell.startNewTask('问');
    expect([state().tasks.length, state().initialPrompts, state().toast?.text]).toEqual([1, {}, '只读']);
    // With a as the only task, any fallback would show it. A newer task proves that the selection
    // really went back to a.
    shell.applyTaskUpdate(task('newer', { updatedAt: '9999' }));
    expect(selectShownTaskId(state())).toBe('a');
  });

  // Two tasks go: outer lies in the removed folder, and sub follows its parent although its own
  // folder is elsewhere. The inner task also lies under /soil but survives, because /soil/plots is
  // still a project.
  test('removing a project keeps the tasks that another project still contains', async () => {
    const subTask = task('sub', { collaboration: { parentTaskId: 'outer' } as Task['collaboration'] }, '/elsewhere');
    const answers = { removeRecentWorkspace: async () => settingsWith('/soil/plots') };
    const { shell, state } = await boot([task('outer'), subTask, task('inner', {}, '/soil/plots')], answers, [
      '/soil',
      '/soil/plots',
    ]);
    shell.offerProjectRemoval('/soil');
    expect(state().dialog).toEqual({ kind: 'remove-project', path: '/soil' });
    await shell.removeProject('/soil');
    expect(state()).toMatchObject({ tasks: [{ id: 'inner' }], selectedId: 'inner' });
    expect(state().toast?.text).toContain('删除 2 个任务记录');
  });

  // Each step builds on the files added before. Five go in, "A" counts as the "a" already there,
  // then e is a duplicate and f, g and h fill the eight places, so i is left out and j is refused.
  test('the notice counts the files that were really added', async () => {
    let chosen = '';
    const file = (path: string) => ({ name: path, path, kind: 'other' as const, sizeLabel: '' });
    const { shell, state } = await boot([task('a')], { chooseAttachments: async () => chosen.split(' ').map(file) });
    for (const [paths, notice] of [
      ['a b c d e', '已将 5 个'],
      ['A', '已在下一轮附件中'],
      ['e f g h i', '已将 3 个'],
      ['j', '单轮最多添加 8 个附件'],
    ] as const) {
      chosen = paths;
      await shell.addFilesToCurrentTask();
      expect(state().toast?.text).toContain(notice);
    }
  });

  // The fork is placed first and selected, so it is the one archived, after which the selection
  // returns to the sample.
  test('without a main process the sample tasks can be forked and archived', async () => {
    const shell = createShell();
    await shell.bootstrap();
    const [sample] = shell.store.get().tasks;
    if (sample) await shell.forkTask(sample);
    await shell.setTaskArchived(shell.store.get().selectedId, true);
    expect(shell.store.get().tasks[0]).toMatchObject({
      title: `${sample?.title} · 分支`,
      archivedAt: expect.any(String),
    });
    expect(shell.store.get().selectedId).toBe(sample?.id);
  });
});

describe('navigation', () => {
  // Going back from c passes over the removed b and lands on a. Choosing d from there cuts off c,
  // which leaves two entries.
  test('the history skips tasks that are gone, and a new choice drops what lay ahead', async () => {
    const { shell, state } = await boot(['a', 'b', 'c', 'd'].map((id) => task(id)));
    for (const id of ['b', 'c']) shell.selectTask(id);
    shell.updateTasks((tasks) => tasks.filter(({ id }) => id !== 'b'));
    shell.navigateHistory(-1);
    expect(state().selectedId).toBe('a');
    shell.selectTask('d');
    expect(state().history).toEqual({ ids: ['a', 'd'], index: 1 });
  });

  // Uses connect, not boot, so that both links come in before any task is known. The search link
  // must leave no open palette behind.
  test('of the links that arrive before the records, the last is followed', async () => {
    const { shell, push, state } = connect([task('a'), task('b')]);
    push('onDeepLink', { type: 'search', query: '碳' });
    push('onDeepLink', { type: 'task', taskId: 'b' });
    await shell.bootstrap();
    expect([state().selectedId, state().palette]).toEqual(['b', undefined]);
  });

  // Closing the active tab moves to a neighbour until none is left, so the loop asks for the
  // active id anew each time.
  test('tabs follow the view and belong to their task', async () => {
    localStorage.setItem('quillfen.inspector.open', 'true');
    const { shell, state } = await boot([task('a'), task('b')]);
    const views = () => selectTabs(state()).tabs.map(({ view }) => view);
    shell.newTab();
    shell.newTab();
    shell.openTool('files');
    expect(views()).toEqual(['professional', 'home', 'home', 'files']);
    shell.selectTask('b');
    expect(selectRightPaneView(state())).toBeUndefined();
    shell.selectTask('a');
    expect(selectRightPaneView(state())).toBe('files');
    for (const next of ['home', 'home', 'professional', undefined]) {
      shell.closeTab(selectTabs(state()).activeTabId);
      expect(selectRightPaneView(state())).toBe(next);
    }
  });

  // An empty task id still shows the browser, but a state for the unselected b does not, nor does
  // the phase "moving" for the selected a.
  test.each([
    ['a', 'opening', 'browser'],
    ['', undefined, 'browser'],
    ['a', 'moving', undefined],
    ['b', 'opening', undefined],
  ])('a browser state of task "%s" in phase %s shows %s', async (taskId, phase, view) => {
    const { push, state } = await boot([task('a'), task('b')]);
    push('onControlledBrowserState', { taskId, phase, url: 'https://example.org/' });
    expect(selectRightPaneView(state())).toBe(view);
  });

  test('keys follow the overrides, and those of an input method are ignored', async () => {
    const { shell, state } = await boot([task('a')]);
    const press = (code: string, isComposing = false) =>
      window.dispatchEvent(new KeyboardEvent('keydown', { code, ctrlKey: true, isComposing }));
    // With only Ctrl+E bound to the palette, Ctrl+K must do nothing, and Ctrl+E counts only
    // outside text composition.
    shell.replaceSettings({ ...state().settings, shortcutOverrides: { commandPalette: ['Ctrl+KeyE'] } });
    press('KeyK');
    press('KeyE', true);
    expect(state().palette).toBeUndefined();
    press('KeyE');
    expect(state().palette?.mode).toBe('commands');
  });
});

// Stored values are checked, not taken as they are: a width of 900 comes back as 760, and "TRUE"
// is not accepted as true. In the appearance, the valid mode stays while the unknown accent and
// scene and the missing motion get defaults.
test.each<[string, string, object]>([
  ['quillfen.sidebar.width', '300', { sidebarWidth: 292 }],
  ['quillfen.sidebar.width', '900', { sidebarWidth: 760 }],
  ['quillfen.inspector.open', 'TRUE', { inspectorOpen: false }],
  [
    'quillfen.appearance.v1',
    '{"mode":"dark","accent":"red","scene":"custom"}',
    { appearance: { mode: 'dark', accent: 'neutral', scene: 'none', motion: 'gentle' } },
  ],
])('%s stored as %s', (key, text, expected) => {
  localStorage.setItem(key, text);
  expect(createShell().store.get()).toMatchObject(expected);
});

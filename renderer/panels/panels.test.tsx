// What the real window can't be made to show on demand: late answers, a run at work, an update on offer.

import { act, cleanup, configure, fireEvent, render, screen, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import type { DesktopBridge } from '../../contracts/bridge.ts';
import type { Task } from '../../contracts/task.ts';
import type { UpdateSnapshot } from '../../contracts/updates.ts';
import type { WorkspaceSearchHit } from '../../contracts/workspace.ts';
import { createShell } from '../shell/shell.ts';
import { ShellContext, useShellState } from '../shell/shell-context.ts';
import { selectListedTask } from '../shell/state/selectors.ts';
import { demoWorkspace } from './files/demo-workspace.ts';
import { WorkspaceBrowser } from './files/WorkspaceBrowser.tsx';
import { GoalPlanEditor } from './goal/GoalPlanEditor.tsx';
import { demoTaskWithControl } from './goal/goal-draft.ts';
import { SettingsPage } from './settings/SettingsPage.tsx';

// A settings section is loaded on first use, which on a busy machine takes longer than the default second.
configure({ asyncUtilTimeout: 20_000 });

// Unmounting comes first, so whatever the components do as they leave still finds the stubbed
// bridge.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/** The shell starts on its demo records; `bridge` answers from then on. */
async function show(surface: (task: Task) => ReactNode, bridge?: Partial<DesktopBridge>) {
  const shell = createShell();
  await shell.bootstrap();
  vi.stubGlobal('quillfen', bridge);
  // Reads the store at every call, so a test gets the task as it is now. The surface is handed
  // only the task of the first render.
  const task = () => selectListedTask(shell.store.get());
  render(<ShellContext value={shell}>{surface(task())}</ShellContext>);
  return { shell, task };
}

/**
 * Takes its task from the store, so it renders again after `applyTaskUpdate`. A surface that uses
 * the `task` argument would keep the old record.
 */
const CurrentFiles = () => <WorkspaceBrowser task={useShellState(selectListedTask)} visible />;
/**
 * Waits for the button, which may appear only after an answer or a lazy load. A string has to
 * match the whole accessible name, a pattern only a part of it.
 */
const press = async (name: string | RegExp) => fireEvent.click(await screen.findByRole('button', { name }));
const type = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } });

test('the goal editor follows a run until the user edits, and keeps one step in progress', async () => {
  const { shell, task } = await show(() => <GoalPlanEditor />);
  // Puts a new plan into the store as an update from outside would. The first title is in progress
  // and the others are pending, so '取样', '化验' gives in_progress, pending.
  const store = (status: Task['status'], ...titles: string[]) => {
    const steps = titles.map((title, index) => ({ title, status: index ? 'pending' : 'in_progress' }) as const);
    const control = { goal: { objective: '目标' }, plan: { steps } };
    act(() => shell.applyTaskUpdate({ ...demoTaskWithControl(task(), control), status }));
  };
  store('running', '取样');
  // `:disabled` also matches a control inside a disabled fieldset, which the control's own
  // `disabled` property would not tell.
  expect(screen.getByLabelText('第 1 步').matches(':disabled')).toBe(true);
  // Nothing has been edited yet, so the editor has to take over the new plan. Otherwise there
  // would be no second step to change below.
  store('completed', '取样', '化验');
  type('第 2 步的状态', 'in_progress');
  await press('保存');
  // Saving is asynchronous, so the stored plan is read only after the toast. The first step must
  // then be back to pending, though only the second was touched.
  await waitFor(() => expect(shell.store.get().toast?.text).toBe('持久目标与计划已保存'));
  expect(task().plan?.steps).toMatchObject([
    { title: '取样', status: 'pending' },
    { title: '化验', status: 'in_progress' },
  ]);
});

test('the files tool drops the answer to an earlier search', async () => {
  // Holds the resolver of each search, so that the test can answer them in any order.
  const searches: ((hits: WorkspaceSearchHit[]) => void)[] = [];
  const searchWorkspace = () => new Promise<WorkspaceSearchHit[]>((resolve) => searches.push(resolve));
  await show((task) => <WorkspaceBrowser task={task} visible />, { ...demoWorkspace, searchWorkspace });
  for (const [index, query] of ['氮', '氮肥'].entries()) {
    type('搜索文件名和文件内容', query);
    // The second query is typed only after the first has been sent, so that two requests are
    // really open at once.
    await waitFor(() => expect(searches).toHaveLength(index + 1));
  }
  // The later search is answered first, with no hits. If the earlier answer were then accepted,
  // the status would count 1 result instead of 0.
  await act(async () => searches[1]?.([]));
  await act(async () => searches[0]?.([{ name: '氮.md', path: '氮.md', type: 'file', matchKind: 'name' }]));
  expect(screen.getByRole('status').textContent).toBe('找到 0 个结果');
});

test('the end of a run shows the open file anew, unless it was left', async () => {
  const demoFile = await demoWorkspace.readWorkspaceFile('研究提纲.md');
  // `readWorkspaceFile` reads this variable at each call, so assigning to it acts as a change of
  // the file on disk.
  let content = '旧稿';
  const readWorkspaceFile = vi.fn(async (path: string) => ({
    ...demoFile,
    kind: 'text' as const,
    path,
    language: 'text',
    extension: '.txt',
    content,
    truncated: false,
  }));
  const { shell, task } = await show(() => <CurrentFiles />, { ...demoWorkspace, readWorkspaceFile });
  // Sets the task's `activeRunId`: an id stands for a run at work, and a call without one clears
  // it.
  const endRun = (activeRunId?: string) => act(async () => shell.applyTaskUpdate({ ...task(), activeRunId }));
  await press(/^研究提纲/);
  const shown = await screen.findByText('旧稿');
  await endRun('run');
  // `toBe` compares the DOM node itself, so the start of a run must not have replaced the element
  // that shows the text.
  expect(screen.getByText('旧稿')).toBe(shown);
  content = '新稿';
  await endRun();
  await screen.findByText('新稿');
  await press('新建文件标签');
  content = '再改';
  await endRun('next');
  expect(screen.queryByRole('region', { name: '文件预览' })).toBeNull();
});

test('a pushed update is offered, downloaded, and its refused install is told', async () => {
  const offered: UpdateSnapshot = {
    currentVersion: '1.0.0',
    platform: 'win32',
    packaged: true,
    configured: true,
    ready: true,
    channel: 'latest',
    phase: 'update_available',
    message: '发现新版本。',
    publisherNames: [],
    currentBuildSignature: 'valid',
    signatureVerification: 'required',
    metadataDigest: 'SHA-512',
    availableVersion: '1.1.0',
  };
  // Holds the listener that the page registers, so that the test can send a snapshot itself.
  // Unsubscribing empties it again.
  let push: ((snapshot: UpdateSnapshot) => void) | undefined;
  // Has no answer to give. It is here to prove at the end that the offer came from the pushed
  // event alone and that nothing asked for a check.
  const inspectUpdate = vi.fn<DesktopBridge['inspectUpdate']>();
  await show(() => <SettingsPage />, {
    inspectUpdate,
    onUpdateEvent: (listener) => {
      push = listener;
      return () => (push = undefined);
    },
    downloadUpdate: async () => ({
      ...offered,
      phase: 'ready_to_install',
      percent: 100,
      transferred: 2_048,
      total: 3 << 19,
    }),
    installUpdate: () => Promise.reject(new Error('仍有任务在运行。')),
  });
  act(() => push?.(offered));
  // The button's name must be 更新 followed by the sign 新, so this also proves that the offer is
  // marked there.
  await press(/^更新\s*新$/);
  await press('下载并校验');
  // The sizes count in steps of 1,024: 2,048 bytes are 2 KB, and 3 << 19 is 1,572,864 bytes, which
  // is 1.5 times 1,048,576.
  await screen.findByText('100.0% · 2 KB / 1.5 MB');
  await press('重启并安装');
  await press('确认安装');
  // The alert must hold the message of the rejected `installUpdate` unchanged.
  expect((await screen.findByRole('alert')).textContent).toBe('仍有任务在运行。');
  await screen.findByRole('button', { name: '检查更新' });
  expect(inspectUpdate).not.toHaveBeenCalled();
});

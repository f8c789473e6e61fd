/*
 * Keeps track of the selected automation and the open draft, and sends saves, status changes, runs
 * and deletions over the desktop bridge. The records stay in the shell's store: a successful
 * request writes its result there, and the hook renders again from it. What is selected and which
 * draft is shown are worked out anew on each render from the current records, so a record that
 * vanishes needs no cleaning up. The four requests share `perform`, which lets one through at a
 * time and shows the toast of its success.
 */
import { useState } from 'react';
import { type AutomationRecord, isUnreadRun, manualLaunchError } from '../../../contracts/automations.ts';
import type { DesktopBridge } from '../../../contracts/bridge.ts';
import { useRequests } from '../../kit/kit.ts';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { selectActiveTasks } from '../../shell/state/selectors.ts';
import { type AutomationDraft, automationDraftFromRecord, automationInput, newProject } from './automation-draft.ts';

const failureFallbacks = {
  save: '保存自动化失败',
  status: '更新状态失败',
  run: '立即运行失败',
  delete: '删除自动化失败',
};
type Action = keyof typeof failureFallbacks;

/** The centre's selection, its editor and its requests. The records themselves are the shell's. */
export function useAutomationCenter(createForTaskId: string | undefined) {
  const shell = useShell();
  const records = useShellState((state) => state.automations);
  // Reads settings and tasks at the moment of the call, without subscribing to them, so a later
  // change to either leaves an open draft as it is.
  const draftOf = (record?: AutomationRecord) => {
    const state = shell.store.get();
    return automationDraftFromRecord(record, state.settings, selectActiveTasks(state));
  };
  const [selectedId, setSelectedId] = useState(records[0]?.id);
  // Runs on the first render only. Another `createForTaskId` opens no new draft until the
  // component is mounted again.
  const [edited, setEdited] = useState<AutomationDraft | undefined>(() =>
    createForTaskId ? { ...draftOf(), destination: 'existing-task', taskId: createForTaskId } : undefined,
  );
  const {
    busyKeys: [busy],
    run,
  } = useRequests<Action>(shell.showToast);

  const find = (id: string | undefined) => records.find((record) => record.id === id);
  // The agent may delete what is selected or being edited.
  const draft = edited?.id && !find(edited.id) ? undefined : edited;
  // The draft of a new automation has no id, so nothing is selected while it is open. Without a
  // draft, a selection that has gone falls back to the first record, or to undefined when the list
  // is empty.
  const selected = draft ? find(draft.id) : (find(selectedId) ?? records[0]);

  // Starts from the list in the store at the time of the answer, not from the one rendered when
  // the request began. Otherwise changes that came in during the wait would be overwritten.
  const changeRecords = (change: (current: AutomationRecord[]) => AutomationRecord[]) =>
    shell.replaceAutomations(change(shell.store.get().automations));
  const show = (record: AutomationRecord) => {
    setSelectedId(record.id);
    setEdited(undefined);
  };

  /** `work` gives the toast of its success. */
  const perform = async (action: Action, work: (bridge: DesktopBridge) => Promise<string>) => {
    const bridge = window.quillfen;
    if (!bridge || busy) return;
    await run(failureFallbacks[action], async () => shell.showToast(await work(bridge)), action);
  };

  return {
    records,
    selected,
    draft,
    busy,
    select: (record: AutomationRecord) => {
      show(record);
      if (record.runs.some(isUnreadRun)) shell.markRunsRead({ automationId: record.id });
    },
    /** Without a record, a new automation. */
    openEditor: (record?: AutomationRecord) => {
      if (record) setSelectedId(record.id);
      setEdited(draftOf(record));
    },
    closeEditor: () => setEdited(undefined),
    // A change that comes when no draft is open is dropped, as there is nothing to merge it into.
    edit: (change: Partial<AutomationDraft>) => setEdited((current) => current && { ...current, ...change }),

    addProject: ({ projects }: AutomationDraft) =>
      shell.attempt('添加项目失败', async () => {
        const folder = await window.quillfen?.chooseAutomationProject();
        if (!folder) return;
        // Letter case is ignored, so `C:\Soil` and `c:\soil` count as one project.
        const isListed = projects.some(({ path }) => path.toLowerCase() === folder.path.toLowerCase());
        if (isListed) return shell.showToast('该项目已在运行范围中');
        const project = newProject(folder.name, folder.path);
        setEdited((current) => current && { ...current, projects: [...current.projects, project] });
      }),
    saveAutomationDraft: (toSave: AutomationDraft) =>
      perform('save', async (bridge) => {
        const saved = await bridge.saveAutomation(automationInput(toSave, selected?.status === 'paused'));
        // The saved record goes to the front and its older entry is taken out: saving b in [a, b,
        // c] gives [b, a, c].
        changeRecords((current) => [saved, ...current.filter(({ id }) => id !== saved.id)]);
        show(saved);
        return toSave.id ? '自动化已更新' : '自动化已创建';
      }),
    togglePaused: ({ id, status }: AutomationRecord) =>
      perform('status', async (bridge) => {
        const changed = await bridge.setAutomationStatus(id, status === 'active' ? 'paused' : 'active');
        changeRecords((current) => current.map((record) => (record.id === id ? changed : record)));
        return changed.status === 'active' ? '自动化已恢复' : '自动化已暂停';
      }),
    runNow: ({ id }: AutomationRecord) =>
      perform('run', async (bridge) => {
        const all = await bridge.runAutomationNow(id);
        // The new list is stored before the check for an error, so a launch that failed still
        // appears among the records. The throw below then takes the place of the success text.
        shell.replaceAutomations(all);
        const record = all.find((listed) => listed.id === id);
        const error = record && manualLaunchError(record);
        if (error) throw new Error(error);
        return '自动化已加入后台队列';
      }),
    remove: ({ id }: AutomationRecord) =>
      perform('delete', async (bridge) => {
        await bridge.deleteAutomation(id);
        changeRecords((current) => current.filter((record) => record.id !== id));
        return '自动化已删除，既有结果任务已保留';
      }),
  };
}

export type Center = ReturnType<typeof useAutomationCenter>;

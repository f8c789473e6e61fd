/*
 * Answers requests about automations and checks their input before anything is changed. Listing,
 * marking as read and saving go to the registry directly, while deleting, running and changing the
 * status go through functions that work with the whole shell.
 */
import { resolve } from 'node:path';
import { asList, asRecord, asText, isOneOf, isRecord } from '../../../contracts/values.ts';
import { requireProjectFolder } from '../../base/project-folder.ts';
import { canReceiveRuns } from '../automations/automation-launch.ts';
import { folderName } from '../automations/automation-record.ts';
import { deleteAutomation, runAutomationNow, setAutomationStatus } from '../automations/automations.ts';
import { demand } from '../demand.ts';
import type { Shell } from '../shell.ts';
import type { SomeRequests } from './handlers.ts';

export function automationRequests(shell: Shell) {
  const { automationRegistry, store, dialogs } = shell;
  return {
    listAutomations: () => automationRegistry.list(),
    deleteAutomation: (_, id) => deleteAutomation(shell, id),
    runAutomationNow: (_, id) => runAutomationNow(shell, id),
    markAutomationRead: (_, mark) => automationRegistry.markRead(mark ?? {}),

    async saveAutomation(_, input) {
      demand(isRecord(input), '自动化参数不完整。');
      // The destination decides what is checked: the one task that will receive the runs, or the
      // project folders for any other destination.
      if (input.destination === 'existing-task') {
        demand(canReceiveRuns(store.getTask(asText(input.taskId))), '请选择一个未归档的主任务。');
      } else {
        // Folders are checked one after another, and the first unusable one stops the save. An
        // empty list passes this loop.
        for (const project of asList(input.projects)) await requireProjectFolder(asText(asRecord(project).path));
      }
      return automationRegistry.save(input);
    },
    setAutomationStatus(_, id, status) {
      demand(isOneOf(['active', 'paused'], status), '自动化状态无效。');
      return setAutomationStatus(shell, id, status);
    },
    async chooseAutomationProject() {
      const folder = await dialogs.chooseFolder({ title: '选择自动化项目文件夹' });
      // Closing the dialog without a choice gives undefined, so callers must expect no project.
      return folder ? { name: folderName(folder), path: resolve(folder) } : undefined;
    },
  } satisfies SomeRequests;
}

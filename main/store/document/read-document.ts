import { readContinuations } from '../continuations.ts';
import { readPlaybook } from '../learning/read-playbook.ts';
import { normalizedAgentReliabilitySnapshot } from '../learning/reliability.ts';
import { activeProjectFolder, relistProjectsOfTasks, rememberWorkspace } from '../settings/projects.ts';
import { readSettings } from '../settings/read-settings.ts';
import { storedRecords } from '../stored-values.ts';
import { readTask } from '../tasks/read-task.ts';
import { recoverRun } from '../tasks/run-recovery.ts';
import { STORE_VERSION, type StoreData, type StoredDocument } from './store-data.ts';

/**
 * Brings a document of any supported version to the current one and repairs what a crash left behind. There are no
 * steps for single versions: the readers fill in every field that an older document lacks.
 */
export function readDocument(stored: StoredDocument, defaultWorkspacePath: string): StoreData {
  const settings = readSettings(stored.settings, defaultWorkspacePath);
  const folders = { activeProject: activeProjectFolder(settings), settings: settings.workspacePath };
  const storedTasks = storedRecords(stored.tasks).map((task) => readTask(task, folders));
  const taskIds = new Set(storedTasks.map((task) => task.id));
  const tasks = storedTasks.filter(({ collaboration }) => !collaboration || taskIds.has(collaboration.parentTaskId));
  for (const task of tasks) recoverRun(task, settings);

  const data: StoreData = {
    ...stored,
    version: STORE_VERSION,
    settings,
    tasks,
    responseContinuations: readContinuations(stored.responseContinuations, tasks),
    agentReliability: normalizedAgentReliabilitySnapshot(stored.agentReliability),
    verifiedAgentPlaybook: readPlaybook(stored.verifiedAgentPlaybook),
  };
  rememberWorkspace(data, settings.workspacePath, false);
  relistProjectsOfTasks(data);
  return data;
}

/*
 * Serves literature and terminology search, the research library, and the export of references to
 * a file. Most requests pass straight to the library or the engines. An export checks the records
 * and the format, writes the file into the workspace and then lists it among the task's artifacts,
 * so a failed write leaves no entry behind.
 */
import { randomUUID } from 'node:crypto';
import { posix } from 'node:path';
import { REFERENCE_FORMATS, type ReferenceExport, type ReferenceExportInput } from '../../../contracts/research.ts';
import type { Task } from '../../../contracts/task.ts';
import { isOneOf } from '../../../contracts/values.ts';
import { exportResearchRecords, readResearchRecords } from '../../research/research.ts';
import { writeWorkspaceText } from '../../workspace/workspace.ts';
import { demand } from '../demand.ts';
import type { Shell } from '../shell.ts';
import { optionalTaskWorkspace } from '../task-lookup.ts';
import type { SomeRequests } from './handlers.ts';

const MAX_EXPORTED_RECORDS = 500;
/**
 * Maps each export format to its file extension; a format added to REFERENCE_FORMATS needs an
 * entry here too.
 */
const EXTENSIONS = { ris: 'ris', bibtex: 'bib' };

function listAsDeliverable(task: Task, path: string): void {
  const updatedAt = new Date().toISOString();
  const artifact = {
    name: posix.basename(path),
    path,
    type: 'markdown',
    status: 'ready',
    updatedAt,
    runId: task.activeRunId,
  } as const;
  // The path identifies an artifact. A file already listed is updated in place and keeps its id,
  // so the list never gains a second entry for the same path here.
  const listed = task.artifacts.find((known) => known.path === path);
  if (listed) Object.assign(listed, artifact);
  else task.artifacts.push({ id: randomUUID(), ...artifact });
}

async function exportReferences({ store }: Shell, input: ReferenceExportInput): Promise<ReferenceExport> {
  const { format, taskId } = input;
  const records = readResearchRecords(input.records);
  demand(records.length > 0, '请先选择需要导出的文献。');
  demand(records.length <= MAX_EXPORTED_RECORDS, '单次最多导出 500 条文献。');
  demand(isOneOf(REFERENCE_FORMATS, format), '不支持的文献导出格式。');
  // Windows forbids colons in file names. A time of 05:06:07.890Z becomes 05-06-07-890Z, and
  // keeping 19 characters (10 for the date, the T, 8 for the time) cuts off the milliseconds.
  const stamp = new Date().toISOString().replace(/[:.]/g, '-').slice(0, 19);
  const relativePath = `references/Quillfen-${stamp}.${EXTENSIONS[format]}`;
  const root = optionalTaskWorkspace(store, taskId);
  const { path, bytes } = await writeWorkspaceText(root, relativePath, exportResearchRecords(records, format));
  // The export also works without a task, or with an id that the store doesn't know; the file is
  // written all the same and task stays undefined.
  const task =
    taskId && store.getTask(taskId)
      ? await store.updateTask(taskId, (live) => listAsDeliverable(live, path))
      : undefined;
  return { path, bytes, relativePath, task };
}

export function researchRequests(shell: Shell) {
  const { researchLibrary, terminologyEngine } = shell;
  return {
    searchResearch: (_, input) => researchLibrary.engine.search(input),
    searchTerminology: (_, input) => terminologyEngine.search(input),
    listResearchLibrary: () => researchLibrary.list(),
    saveResearchRecord: (_, record) => researchLibrary.save(record),
    removeResearchRecord: (_, id) => researchLibrary.remove(id),
    exportReferences: (_, input) => exportReferences(shell, input),
  } satisfies SomeRequests;
}

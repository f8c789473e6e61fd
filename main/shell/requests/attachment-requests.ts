/*
 * Handles requests that turn files into attachments and draw their thumbnails. Chosen, dropped and
 * pasted files go through the attachments service, while a project file is resolved against its
 * task's workspace. One thumbnailer serves all requests of a set of handlers.
 */
import { trimmedText } from '../../../contracts/values.ts';
import { resolveWorkspaceTarget } from '../../workspace/workspace.ts';
import { attachmentMetadata } from '../attachments/attachment-intake.ts';
import { createThumbnailer } from '../attachments/thumbnail.ts';
import { demand } from '../demand.ts';
import type { Shell } from '../shell.ts';
import { taskWorkspace } from '../task-lookup.ts';
import type { SomeRequests } from './handlers.ts';

export function attachmentRequests({ store, dialogs, attachments }: Shell) {
  const drawThumbnail = createThumbnailer();
  return {
    chooseAttachments: async () => Promise.all((await dialogs.chooseFiles()).map((file) => attachments.approve(file))),
    authorizeDroppedFiles: (_, paths) => attachments.approveDropped(paths),
    ingestPastedFiles: (_, pasted) => attachments.importPasted(pasted),

    async attachWorkspaceFile(_, input) {
      const path = trimmedText(input?.path);
      demand(input?.taskId && path, '请选择项目文件。');
      // The file is found through the task's workspace, but its metadata carries the path as asked
      // for, with forward slashes: data\a.csv becomes data/a.csv.
      const file = await resolveWorkspaceTarget(taskWorkspace(store, input.taskId), path);
      return attachmentMetadata(file, path.replaceAll('\\', '/'));
    },
    async attachmentThumbnail(_, path, taskId) {
      // Without a task or with a blank path the answer is undefined, not an error.
      return taskId && trimmedText(path) ? drawThumbnail(await attachments.resolveAttachment(taskId, path)) : undefined;
    },
  } satisfies SomeRequests;
}

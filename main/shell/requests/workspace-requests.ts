/*
 * Gives the workspace functions their root folder and forwards the request. Each file request
 * looks up the root anew from its optional task id, so a change in the store takes effect with the
 * next request. The functions receive root and path separately and do the resolving themselves.
 */
import { asText } from '../../../contracts/values.ts';
import {
  getWorkspaceInfo,
  listWorkspaceFiles,
  readWorkspaceFile,
  readWorkspaceText,
  searchWorkspace,
  writeWorkspaceText,
} from '../../workspace/workspace.ts';
import { demand } from '../demand.ts';
import type { Shell } from '../shell.ts';
import { optionalTaskWorkspace } from '../task-lookup.ts';
import type { SomeRequests } from './handlers.ts';

export function workspaceRequests({ store, documentOcr }: Shell) {
  const rootOf = (taskId?: string) => optionalTaskWorkspace(store, taskId);
  return {
    getWorkspaceInfo: (_, taskId) => getWorkspaceInfo(rootOf(taskId)),
    listWorkspaceFiles: (_, path, taskId) => listWorkspaceFiles(rootOf(taskId), path),
    searchWorkspace: (_, query, taskId) => searchWorkspace(rootOf(taskId), asText(query)),
    readWorkspaceFile: (_, path, taskId) => readWorkspaceFile(rootOf(taskId), path),
    readWorkspaceText: (_, path, taskId) => readWorkspaceText(rootOf(taskId), path),
    writeWorkspaceText(_, path, text, taskId) {
      // Text is checked before the write starts, so a wrong value leaves the file as it was. An
      // empty text is still a string and passes.
      demand(typeof text === 'string', '文件内容必须是文本。');
      return writeWorkspaceText(rootOf(taskId), path, text);
    },
    inspectOcrRuntime: () => documentOcr.inspect(),
  } satisfies SomeRequests;
}

// The files that a script is handed: the project's, by their paths, and the task's attachments, by their names.

import { lstat, readFile } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { distinct } from '../../../contracts/values.ts';
import { MIB, unlessMissing } from '../../base/file-status.ts';
import { locateAttachment } from '../../workspace/attachments.ts';
import { readWorkspaceBuffer, sha256OfFile } from '../../workspace/workspace.ts';
import { type AnalysisRequest, type AnalysisRunInput, readAnalysisRequest } from './run-input.ts';

export const MAX_FILE_BYTES = 64 * MIB;

export interface InputFile {
  /** Where its copy lies in the input folder. */
  path: string;
  /** Relative to the workspace, or an attachment's absolute path. */
  source: string;
}

async function findFile(root: string, source: string) {
  const file = await unlessMissing(locateAttachment(root, source));
  if (file === undefined) return undefined;
  const status = await unlessMissing(lstat(file));
  return status && { file, source, status };
}

async function locateInput(root: string, path: string, attachments: AnalysisRequest['attachments']) {
  const attached = attachments.filter(({ name }) => name === path).map((attachment) => attachment.path);
  const candidates = await Promise.all(distinct([path, ...attached]).map((source) => findFile(root, source)));
  const found = candidates.filter((candidate) => candidate !== undefined);
  const [first] = found;
  if (!first) throw new Error(`找不到输入文件“${path}”：项目空间中没有它，当前任务也没有这个名称的附件。`);
  for (const { status } of found) {
    if (!status.isFile()) throw new Error(`输入“${path}”不是普通文件。`);
    if (status.size > MAX_FILE_BYTES) throw new Error(`输入文件“${path}”超过 64 MB。`);
  }
  if (found.length > 1) {
    const hashes = await Promise.all(found.map(({ file }) => sha256OfFile(file)));
    if (distinct(hashes.map(({ sha256 }) => sha256)).length > 1) {
      throw new Error(`有多个内容不同的文件都叫“${path}”；请问清用户要用哪一个，并请用户改名后放入项目空间。`);
    }
  }
  return { path, source: first.source };
}

export function locateInputs(root: string, { inputPaths, attachments }: AnalysisRequest): Promise<InputFile[]> {
  return Promise.all(inputPaths.map((path) => locateInput(root, path, attachments)));
}

/** Fails on whatever would stop a run before its script starts, so that nobody is asked to approve it. */
export async function checkAnalysisInput(root: string, input: AnalysisRunInput): Promise<void> {
  await locateInputs(root, readAnalysisRequest(input));
}

export function readInput(root: string, { source }: InputFile): Promise<Buffer> {
  return isAbsolute(source) ? readFile(source) : readWorkspaceBuffer(root, source, MAX_FILE_BYTES);
}

// The temporary folder in which a script runs. It decides which files the script is handed and which of its files are
// taken; it is no sandbox.

import { lstat, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, sep } from 'node:path';
import { errorMessage } from '../../../contracts/errors.ts';
import { MIB, unlessMissing } from '../../base/file-status.ts';
import { sha256OfBytes } from '../../workspace/workspace.ts';
import { type InputFile, MAX_FILE_BYTES, readInput } from './input-files.ts';
import type { BundleFile, HashedFile } from './records.ts';
import { type AnalysisOutputDeclaration, OUTPUTS_PREFIX } from './run-input.ts';

/** For all inputs together, and again for all outputs. */
const MAX_TOTAL_BYTES = 128 * MIB;
const MAX_NAMED_STRAYS = 20;

export interface Staging {
  folder: string;
  inputs: string;
  outputs: string;
}

/** Only its owner can read the folder, and no parent is shared with other users of the machine. */
export async function createStaging(): Promise<Staging> {
  const folder = await mkdtemp(join(tmpdir(), 'quillfen-analysis-'));
  return { folder, inputs: join(folder, 'inputs'), outputs: join(folder, 'outputs') };
}

export function removeStaging({ folder }: Staging): Promise<void> {
  return rm(folder, { recursive: true, force: true }).catch((error: unknown) => {
    console.error('Failed to remove an analysis staging folder', error);
  });
}

export async function hashedFile(path: string, content: Buffer): Promise<HashedFile> {
  return { path, bytes: content.length, sha256: await sha256OfBytes(content) };
}

export async function stageInputs(root: string, files: InputFile[], staging: Staging): Promise<HashedFile[]> {
  await Promise.all([mkdir(staging.inputs), mkdir(staging.outputs)]);
  const inputs: HashedFile[] = [];
  let totalBytes = 0;
  for (const file of files) {
    const content = await readInput(root, file);
    totalBytes += content.length;
    if (totalBytes > MAX_TOTAL_BYTES) throw new Error('分析输入文件总量不能超过 128 MB。');
    const copy = join(staging.inputs, file.path);
    await mkdir(dirname(copy), { recursive: true });
    await writeFile(copy, content);
    inputs.push(await hashedFile(file.path, content));
  }
  return inputs;
}

async function* regularFiles(root: string, folder = ''): AsyncGenerator<string> {
  for (const entry of (await unlessMissing(readdir(join(root, folder), { withFileTypes: true }))) ?? []) {
    const path = join(folder, entry.name);
    if (entry.isSymbolicLink()) throw new Error(`输出包含符号链接，已拒绝提交：${path}`);
    if (entry.isDirectory()) yield* regularFiles(root, path);
    else if (entry.isFile()) yield path.replaceAll(sep, '/');
    else throw new Error(`输出不是普通文件：${path}`);
  }
}

async function walkRegularFiles(root: string): Promise<string[]> {
  const paths: string[] = [];
  for await (const path of regularFiles(root)) paths.push(path);
  return paths.length > 1 ? paths.sort(new Intl.Collator('zh-CN').compare) : paths;
}

/** Looks once more: a process that the script left behind may have replaced the file. */
async function readOutput(staging: Staging, path: string): Promise<Buffer> {
  const file = join(staging.outputs, path);
  const status = await lstat(file);
  if (!status.isFile()) throw new Error(`输出不是普通文件：${OUTPUTS_PREFIX}${path}`);
  if (status.size > MAX_FILE_BYTES) throw new Error(`输出超过 64 MB：${OUTPUTS_PREFIX}${path}`);
  return readFile(file);
}

/** Takes the files that were declared, in any letter case. Whatever else the script wrote is an error and stays behind. */
export async function collectOutputs(staging: Staging, declarations: AnalysisOutputDeclaration[]) {
  const validationErrors: string[] = [];
  const noteFailure = (error: unknown) => void validationErrors.push(errorMessage(error));
  const keyOf = (path: string) => (OUTPUTS_PREFIX + path).toLowerCase();

  const written = (await walkRegularFiles(staging.outputs).catch(noteFailure)) ?? [];
  const declared = new Set(declarations.map(({ path }) => path.toLowerCase()));
  const strays = written.filter((path) => !declared.has(keyOf(path)));
  const wanted = written.filter((path) => declared.has(keyOf(path)));
  if (strays.length > 0) validationErrors.push(`脚本生成了未声明输出：${strays.slice(0, MAX_NAMED_STRAYS).join('、')}`);
  for (const { path, required } of declarations) {
    if (required && !wanted.map(keyOf).includes(path.toLowerCase())) validationErrors.push(`缺少必需输出：${path}`);
  }

  const outputs: BundleFile[] = [];
  let totalBytes = 0;
  for (const path of wanted) {
    const content = await readOutput(staging, path).catch(noteFailure);
    if (!content) continue;
    totalBytes += content.length;
    if (totalBytes > MAX_TOTAL_BYTES) {
      validationErrors.push('分析输出文件总量超过 128 MB。');
      break;
    }
    outputs.push({ ...(await hashedFile(OUTPUTS_PREFIX + path, content)), kind: 'output', content });
  }
  return { outputs, validationErrors };
}

// The instruction files that a run follows. Nothing is cached, so an edit counts from the next run on.

import { lstat, readFile, realpath, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { errorCode } from '../../contracts/errors.ts';
import {
  PROJECT_INSTRUCTIONS_BUDGET_BYTES,
  type ProjectInstructionSource,
  type ProjectInstructions,
} from '../../contracts/extensions.ts';
import { resolveWorkspaceTarget } from '../workspace/workspace.ts';
import { unlessAbsent } from './absent-files.ts';

type InstructionFile = Pick<ProjectInstructionSource, 'path' | 'scope' | 'content'>;

const INSTRUCTION_FILE = 'AGENTS.md';
/**
 * In order of preference: the first one with text is used and the other is ignored.
 */
const instructionNames = ['AGENTS.override.md', INSTRUCTION_FILE];
const SEPARATOR = '\n\n';

const STARTER_TEXT = `# Quillfen project instructions

## Working agreement

- Read the relevant project files before changing them.
- Preserve existing user changes and keep edits scoped to the request.
- Verify generated code, analyses, figures, documents and spatial outputs before reporting completion.
- For agricultural and soil-science work, use discipline-appropriate terminology, explicit units, traceable evidence and clearly stated uncertainty.
- Do not invent citations, measurements, standards, methods or experimental results.
- Treat destructive operations, external side effects and sensitive data as approval boundaries.
`;

/**
 * Follows a link at the path itself, because the climb to the repository goes by parent folders
 * and would otherwise start from where the link lies.
 */
async function workingFolder(path: string): Promise<string> {
  const folder = (await lstat(path)).isSymbolicLink() ? await realpath(path) : path;
  if (!(await lstat(folder)).isDirectory()) throw new Error('项目指令只能从真实工作目录加载。');
  return folder;
}

/** The folders from the repository's root down to the workspace; outside a repository the workspace alone. */
async function projectFolders(workspace: string): Promise<string[]> {
  const way: string[] = [];
  // Climbs one folder at a time and puts each in front, so the outermost comes first. It ends at a
  // `.git` entry or at the file system's root, whose parent is itself.
  for (let folder = workspace; ; folder = dirname(folder)) {
    way.unshift(folder);
    const git = await unlessAbsent(lstat(join(folder, '.git')));
    // `.git` is a plain file in linked worktrees and submodules.
    if (git?.isDirectory() || git?.isFile()) return way;
    // No repository was found, so the folders climbed through are dropped and their instructions
    // don't apply.
    if (dirname(folder) === folder) return [workspace];
  }
}

/**
 * Answers one file or none, as a list that the caller can flatten.
 */
async function instructionFileIn(folder: string, scope: InstructionFile['scope']): Promise<InstructionFile[]> {
  for (const name of instructionNames) {
    const path = join(folder, name);
    // `lstat` does not follow links, so a linked instruction file is passed over.
    if (!(await unlessAbsent(lstat(path)))?.isFile()) continue;
    const content = await unlessAbsent(readFile(path, 'utf8'));
    // A blank override does not silence `AGENTS.md` beside it: the loop goes on to the next name.
    if (content?.trim()) return [{ path, scope, content }];
  }
  return [];
}

/**
 * Spends the budget in the order given and stops at the first file that doesn't fit whole, so
 * later files are left out even if they are small.
 */
function takeWithinBudget(files: InstructionFile[], maximumBytes: number) {
  const sources: ProjectInstructionSource[] = [];
  let room = maximumBytes;
  for (const file of files) {
    // The encoder writes whole characters only.
    const { read, written } = new TextEncoder().encodeInto(file.content, new Uint8Array(Math.max(0, room)));
    // `read` counts UTF-16 units, as `slice` does, while `written` counts bytes. With 5 bytes of
    // room, `土壤` gives 1 read and 3 written.
    const truncated = read < file.content.length;
    // A file of which nothing fits is not listed, but it still marks the result as truncated.
    if (written > 0) sources.push({ ...file, bytes: written, truncated, content: file.content.slice(0, read) });
    if (truncated) return { sources, truncated };
    // The separator is ASCII, so its length is its size in bytes. Room may fall below zero: 7 - (6
    // + 2) = -1, which is why the buffer size is clamped.
    room -= written + SEPARATOR.length;
  }
  return { sources, truncated: false };
}

export async function loadProjectInstructions(
  workspace: string,
  maximumBytes = PROJECT_INSTRUCTIONS_BUDGET_BYTES,
  home = homedir(),
): Promise<ProjectInstructions> {
  const workspacePath = await workingFolder(resolve(workspace));
  const folders = await projectFolders(workspacePath);
  const agentHome = resolve(process.env.CODEX_HOME?.trim() || join(home, '.codex'));
  // The order is kept whichever read ends first: the global file, then the repository's root, and
  // the workspace last.
  const files = await Promise.all([
    instructionFileIn(agentHome, 'global'),
    ...folders.map((folder) => instructionFileIn(folder, 'project')),
  ]);
  const { sources, truncated } = takeWithinBudget(files.flat(), maximumBytes);
  const content = sources.map((source) => source.content).join(SEPARATOR);
  const projectRoot = folders[0] ?? workspacePath;
  return {
    workspacePath,
    projectRoot,
    sources,
    content,
    totalBytes: Buffer.byteLength(content),
    truncated,
    maximumBytes,
  };
}

/** Writes a starter file, unless something of its name exists. */
export async function initializeProjectInstructions(workspace: string): Promise<{ created: boolean; path: string }> {
  const path = join(await realpath(workspace), INSTRUCTION_FILE);
  // Called for its refusal only: it throws if `AGENTS.md` leads outside the workspace. An absent
  // file is the normal case and passes.
  await unlessAbsent(resolveWorkspaceTarget(workspace, INSTRUCTION_FILE));
  try {
    // `wx` creates the file or fails if the name is taken, so an existing file is never
    // overwritten, even one that appeared a moment ago.
    await writeFile(path, STARTER_TEXT, { flag: 'wx' });
    return { created: true, path };
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return { created: false, path };
    throw error;
  }
}

// Where an answer leaves out that an act of the run failed, or names a file that doesn't exist.

import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import {
  type ActKind,
  failedActs,
  filesSaidToBeMade,
  isFileNamed,
  type RunAct,
  tellsFailure,
} from '../../guards/run-acts.ts';
import { withClosingParagraph } from '../../guards/sentences.ts';
import { resolveWithinRoot, searchWorkspace } from '../../workspace/workspace.ts';
import type { Attempt } from '../attempt/attempt.ts';

const MAX_TOLD_ACTS = 3;
const MAX_SUBJECT_LENGTH = 60;

const VERBS: Record<ActKind, string> = {
  write: '写入',
  analysis: '统计分析',
  automation: '设置自动任务',
  files: '运行',
  install: '运行',
  check: '运行',
  publish: '运行',
  inline: '运行',
  script: '运行',
};

export interface UntoldActs {
  /** One clause for each. */
  failures: string[];
  missingFiles: string[];
}

type Evidence = Pick<Attempt, 'executionEvidence' | 'tools'> & { run: { prepared: { workspacePath: string } } };

export async function findUntoldActs(attempt: Evidence, answer: string): Promise<UntoldActs> {
  const failed = failedActs(attempt.executionEvidence.acts).filter((act) => !tellsFailure(answer, act));
  const missingFiles: string[] = [];
  for (const path of filesSaidToBeMade(answer)) {
    const isNamed = (file: string) => isFileNamed(answer, path, file);
    const isToldAlready = failed.some(({ kind, subject }) => kind === 'write' && isNamed(subject));
    if (!isToldAlready && !(await isFound(attempt, path, isNamed))) missingFiles.push(path);
  }
  return { failures: failed.map(clauseOf), missingFiles };
}

/** Gives the answer the sentence that it lacks. */
export async function tellActs(attempt: Evidence, answer: string): Promise<string> {
  const { failures, missingFiles } = await findUntoldActs(attempt, answer);
  const missing = missingFiles.length > 0 ? [`项目中没有找到${quoted(missingFiles)}`] : [];
  const clauses = [...failures.slice(-MAX_TOLD_ACTS), ...missing];
  if (clauses.length === 0) return answer;
  const offer = failures.length > 0 ? '需要时可以让我再试一次' : '需要时可以让我重新生成';
  return withClosingParagraph(answer, `> 执行情况：${clauses.join('；')}，${offer}。`);
}

function clauseOf({ kind, subject }: RunAct): string {
  const [line = ''] = subject.split('\n', 1);
  const shown = line.length > MAX_SUBJECT_LENGTH ? `${line.slice(0, MAX_SUBJECT_LENGTH)}…` : line;
  return `${VERBS[kind]}${shown && quoted([shown])}没有成功`;
}

function quoted(names: string[]): string {
  return names
    .slice(0, MAX_TOLD_ACTS)
    .map((name) => `“${name}”`)
    .join('');
}

/**
 * An answer may shorten the path of a file that this run or an earlier one wrote. A program may have put one anywhere in
 * the project, an outside tool anywhere at all.
 */
async function isFound(
  { executionEvidence, run, tools }: Evidence,
  path: string,
  isNamed: (file: string) => boolean,
): Promise<boolean> {
  const { changedPaths, artifactPaths, outcomes } = executionEvidence;
  const { workspacePath } = run.prepared;
  if ([...changedPaths, ...artifactPaths].some(isNamed)) return true;
  try {
    if (existsSync(resolveWithinRoot(workspacePath, path))) return true;
    if (outcomes.some(({ tool, ok }) => ok && tools.external.metadata[tool]?.readOnly === false)) return true;
    const hits = await searchWorkspace(workspacePath, basename(path.replaceAll('\\', '/')));
    return hits.some((hit) => isNamed(hit.path));
  } catch {
    // Of a folder that can't be read nothing is said.
    return true;
  }
}

/*
 * Turns untyped values into paths relative to a repository root, or throws. A list goes through
 * the single-path check item by item, so one bad entry rejects the whole list.
 */
import { join } from 'node:path';
import { MAX_ACTION_FILES } from '../../../contracts/git.ts';
import { asText, distinct } from '../../../contracts/values.ts';
import { cleanRelative, isInside } from '../paths.ts';

const REFUSALS = { invalid: 'Git 文件路径无效。', unsafe: 'Git 文件路径包含不安全片段。' };

export function safePath(root: string, candidate: unknown): string {
  const path = cleanRelative(asText(candidate), REFUSALS);
  if (/^\.git(\/|$)/i.test(path)) throw new Error('不能通过审查面板操作 Git 内部目录。');
  if (!isInside(root, join(root, path))) throw new Error('Git 文件路径超出仓库边界。');
  return path;
}

export function safePaths(root: string, candidates: unknown): string[] {
  if (!Array.isArray(candidates) || candidates.length < 1 || candidates.length > MAX_ACTION_FILES) {
    throw new Error(`请选择 1–${MAX_ACTION_FILES} 个 Git 文件。`);
  }
  // Duplicates go after cleaning, so two spellings that clean to the same path leave one entry,
  // though the limit above counts both.
  return distinct(candidates.map((candidate) => safePath(root, candidate)));
}

const DISK_FULL = '磁盘空间不足，未能保存。请清理磁盘后重试。';

/** The system's failures that can strike anywhere, and that only the user can remedy. */
const ADVICE_BY_CODE = new Map([
  ['ENOSPC', DISK_FULL],
  ['EDQUOT', DISK_FULL],
  ['SQLITE_FULL', DISK_FULL],
  [
    'SQLITE_CORRUPT',
    '运行日志已损坏。请退出 Quillfen，把数据文件夹中的 quillfen-runs-v1.sqlite 移到别处后重新启动；任务不受影响。',
  ],
]);

export function errorMessage(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const advice = ADVICE_BY_CODE.get(errorCode(error) ?? '');
  return advice ? `${advice}（${error.message}）` : error.message;
}

/** The system's code of a failure, such as `ENOENT`. */
export function errorCode(error: unknown): string | undefined {
  return error instanceof Error && 'code' in error && typeof error.code === 'string' ? error.code : undefined;
}

export function abortError(message = '操作已取消。'): Error {
  return Object.assign(new Error(message), { name: 'AbortError' });
}

/** Any abort error counts as the user's stop: a time-out must be raised as an ordinary error. */
export function isAbortError(error: unknown): boolean {
  return typeof error === 'object' && error !== null && 'name' in error && error.name === 'AbortError';
}

/**
 * Marks a failure that came before anything was done, or whose effects were rolled back whole. The engine lets the run
 * go on after such a failure; any unmarked failure of a side effect is ambiguous and ends the run.
 */
export function markNothingDone(error: unknown): Error & { nothingDone: true } {
  return Object.assign(error instanceof Error ? error : new Error(String(error)), { nothingDone: true as const });
}

/** A refusal before anything was done. `message` is the host's own word and quotes nothing from outside. */
export function nothingDoneError(message: string): Error & { nothingDone: true } {
  return markNothingDone(Object.assign(new Error(message), { isHostRefusal: true }));
}

/** Unlike a failure that is only marked `nothingDone`, whose text may quote what a tool was reading. */
export function isHostRefusal(error: unknown): boolean {
  return error instanceof Error && 'isHostRefusal' in error && error.isHostRefusal === true;
}

export function isNothingDone(error: unknown): boolean {
  return error instanceof Error && 'nothingDone' in error && error.nothingDone === true;
}

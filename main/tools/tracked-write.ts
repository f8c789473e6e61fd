// Every tool that writes into the workspace does so inside one change set, which the user can review and take back.

import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { errorMessage, markNothingDone, nothingDoneError } from '../../contracts/errors.ts';
import type { FileChangeDraft } from '../../contracts/tools.ts';
import type { ChangeCapture, TrackedChange } from '../workspace/change-control.ts';
import {
  assertOutsideGitFolder,
  pathKey,
  resolveWithinRoot,
  toWorkspacePath,
  withForwardSlashes,
} from '../workspace/workspace.ts';
import { withoutEffect } from './define-tool.ts';
import { changedSinceRead, type KnownVersions } from './known-versions.ts';
import type { AgentToolServices, ChangeSetServices } from './services.ts';

/** The records of one change set, by path key. */
export type TrackingMap = ReadonlyMap<string, TrackedChange>;

/** The plain spelling of a path inside the workspace, as writers and change sets report it. Refuses one outside. */
export function workspaceRelativePath(root: string, path: string): string {
  return toWorkspacePath(resolve(root), resolveWithinRoot(root, path));
}

export function trackingMap(records: readonly TrackedChange[]): TrackingMap {
  return new Map(records.map((record) => [pathKey(record.path), record]));
}

export function trackedRecord(tracking: TrackingMap, path: string): TrackedChange | undefined {
  return tracking.get(pathKey(withForwardSlashes(path)));
}

export function withTracking(draft: FileChangeDraft, record: TrackedChange | undefined): FileChangeDraft {
  return record ? { ...draft, ...record, path: draft.path } : draft;
}

/** The draft made reversible. It stays as it is when the file ended unchanged. */
export function trackedChange(tracking: TrackingMap, draft: FileChangeDraft): FileChangeDraft {
  return withTracking(draft, trackedRecord(tracking, draft.path));
}

function canTrack(services: Partial<ChangeSetServices>): services is ChangeSetServices {
  const { beginChangeSet, finalizeChangeSet, rollbackChangeSet, abortChangeSet } = services;
  return Boolean(beginChangeSet && finalizeChangeSet && rollbackChangeSet && abortChangeSet);
}

/** Undoes a failed write. When that fails too, the copies stay: they are all that is left of the old content. */
async function rollBack(services: ChangeSetServices, capture: ChangeCapture, cause: unknown): Promise<void> {
  try {
    await services.rollbackChangeSet(capture);
  } catch (failure) {
    throw new Error(`${errorMessage(cause)}（未能恢复原文件：${errorMessage(failure)}）`, { cause });
  }
  await services.abortChangeSet(capture).catch((error: unknown) => {
    console.error('Failed to discard a rolled-back change set', error);
  });
}

/** The copies of the change set hold exactly what the writer is about to replace. */
async function refuseOutdated(
  services: ChangeSetServices,
  capture: ChangeCapture,
  known: KnownVersions,
): Promise<void> {
  const outdated = capture.entries.find(
    ({ path, beforeSha256 }) => beforeSha256 !== undefined && known.isOutdated(path, beforeSha256),
  );
  if (!outdated) return;
  await withoutEffect(() => services.abortChangeSet(capture));
  throw nothingDoneError(changedSinceRead(outdated.path));
}

/** `paths` are all that `writer` will create, change or delete. A failure that was undone is marked `nothingDone`. */
export async function trackedWrite<Result>(
  paths: string[],
  services: Partial<ChangeSetServices> & Pick<AgentToolServices, 'knownVersions'>,
  writer: () => Promise<Result>,
): Promise<{ result: Result; tracking: TrackingMap }> {
  for (const path of paths) assertOutsideGitFolder(path);
  const { knownVersions } = services;
  if (!canTrack(services)) return { result: await writer(), tracking: new Map() };
  const capture = await withoutEffect(() => services.beginChangeSet(paths));
  if (knownVersions) await refuseOutdated(services, capture, knownVersions);
  let result: Result;
  try {
    result = await writer();
  } catch (error) {
    await rollBack(services, capture, error);
    throw markNothingDone(error);
  }
  try {
    const tracking = trackingMap(await services.finalizeChangeSet(capture));
    for (const { path, beforeSha256 } of capture.entries)
      knownVersions?.learn(path, trackedRecord(tracking, path)?.afterSha256 ?? beforeSha256);
    return { result, tracking };
  } catch (cause) {
    await rollBack(services, capture, cause);
    throw markNothingDone(new Error(`成果已回滚，因为无法建立安全恢复点：${errorMessage(cause)}`, { cause }));
  }
}

/** For a command: what it did besides can't be undone, so its files stay as it left them, and it may have left one out. */
export async function observedWrite<Result>(
  paths: string[],
  services: Partial<ChangeSetServices> & Pick<AgentToolServices, 'knownVersions'>,
  command: () => Promise<Result>,
): Promise<{ result: Result; changes: TrackedChange[] }> {
  const { knownVersions } = services;
  if (paths.length === 0 || !canTrack(services)) return { result: await command(), changes: [] };
  for (const path of paths) assertOutsideGitFolder(path);
  const capture = await withoutEffect(() => services.beginChangeSet(paths));
  const [outcome] = await Promise.allSettled([command()]);
  const changes = await services.finalizeChangeSet(withoutUnwritten(capture)).catch((error: unknown) => {
    console.error('Failed to record the files of a command', error);
    return [];
  });
  for (const { path, afterSha256 } of changes) knownVersions?.learn(path, afterSha256);
  if (outcome.status === 'rejected') throw outcome.reason;
  return { result: outcome.value, changes };
}

function withoutUnwritten(capture: ChangeCapture): ChangeCapture {
  const isThere = (path: string) => existsSync(resolve(capture.workspaceRoot, path));
  return { ...capture, entries: capture.entries.filter(({ existed, path }) => existed || isThere(path)) };
}

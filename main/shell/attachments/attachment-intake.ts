/*
 * Turns files that the user picks, drops or pastes into attachment records, and decides whether a
 * task may use a given path. Approval adds a path key to a set held in memory by the instance;
 * pasted bytes are first written to a folder of their own and then approved like any other file.
 * Later uses pass through one private check, which combines that set with the paths already stored
 * in the task's messages, so a path from an earlier message doesn't depend on the set.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, realpath, stat, writeFile } from 'node:fs/promises';
import { basename, extname, isAbsolute, join, resolve } from 'node:path';
import type { ChosenAttachment } from '../../../contracts/bridge.ts';
import { ATTACHMENT_KINDS, type AttachmentRecord } from '../../../contracts/task.ts';
import { asList, asRecord, asText, distinct, oneOf, trimmedText } from '../../../contracts/values.ts';
import type { VeskStore } from '../../store/store.ts';
import {
  attachmentKind,
  attachmentSizeLabel,
  normalizedAttachmentKey,
  validateAttachmentSelection,
} from '../../workspace/attachments.ts';
import { resolveWorkspaceTarget } from '../../workspace/workspace.ts';
import { requireTask, taskWorkspace } from '../task-lookup.ts';

/**
 * Bounds one drop or paste, where files given by path and by content share the eight places.
 */
const MAX_FILES = 8;
const MAX_LABEL_LENGTH = 255;
const MAX_PASTED_BYTES = 12 * 1024 * 1024;
const DEFAULT_PASTED_NAME = 'clipboard-image.png';
const PASTED_EXTENSIONS = new Map([
  ['image/jpeg', '.jpg'],
  ['image/webp', '.webp'],
  ['image/gif', '.gif'],
]);

export async function attachmentMetadata(file: string, storedPath = file): Promise<ChosenAttachment> {
  const status = await stat(file);
  const name = basename(file);
  if (!status.isFile()) throw new Error(`附件不是普通文件：${name}`);
  const { size, mtime } = status;
  return {
    name,
    path: storedPath,
    kind: attachmentKind(name),
    size,
    sizeLabel: attachmentSizeLabel(size),
    modifiedAt: mtime.toISOString(),
  };
}

/**
 * Directories are cut off and each run of characters other than letters, digits, dot, underscore
 * and hyphen becomes one hyphen. The last 100 characters are kept rather than the first, so that a
 * long name keeps its extension. That extension wins over the given type, which counts only for a
 * name without one.
 */
export function pastedFileName(givenName: string, type: string): string {
  const name =
    basename(givenName)
      .replaceAll(/[^\p{L}\p{N}._-]+/gu, '-')
      .slice(-100) || DEFAULT_PASTED_NAME;
  const stem = basename(name, extname(name)).slice(0, 60) || 'clipboard';
  return stem + (extname(name) || (PASTED_EXTENSIONS.get(type) ?? '.png'));
}

/** The record is stored with its message, so nothing of it is taken on trust. */
function readAttachment(value: unknown): AttachmentRecord {
  const { id, name, kind, size, sizeLabel, modifiedAt, ...given } = asRecord(value);
  const path = asText(given.path);
  return {
    id: trimmedText(id, MAX_LABEL_LENGTH) || randomUUID(),
    name: trimmedText(name, MAX_LABEL_LENGTH) || basename(path),
    path,
    kind: oneOf(ATTACHMENT_KINDS, kind, attachmentKind(path)),
    ...(typeof size === 'number' && { size }),
    sizeLabel: trimmedText(sizeLabel, MAX_LABEL_LENGTH),
    ...(typeof modifiedAt === 'string' && { modifiedAt }),
  };
}

/**
 * Empty entries go before resolving, since an empty path would resolve to the current directory.
 * Duplicates go before the cut, so they use up no places; paths beyond the eighth are dropped
 * silently.
 */
function firstDistinctPaths(paths: unknown): string[] {
  return distinct(
    asList(paths)
      .map(asText)
      .filter(Boolean)
      .map((path) => resolve(path)),
  ).slice(0, MAX_FILES);
}

/** Remembers which files outside the project the user has picked, dropped or pasted, and checks every later use. */
export class AttachmentIntake {
  private readonly userApprovedAttachmentPaths = new Set<string>();
  private readonly pastedFolder: string;

  constructor(
    private readonly store: VeskStore,
    userData: string,
  ) {
    this.pastedFolder = join(userData, 'pasted-attachments');
  }

  async validateAttachments(taskId: string, given: unknown): Promise<AttachmentRecord[]> {
    const attachments = asList(given).map(readAttachment);
    await this.validate(taskId, attachments);
    return attachments;
  }

  /** The attachments of a message that has waited, as their files are now: a run before it may have rewritten them. */
  async currentAttachments(taskId: string, queued: AttachmentRecord[]): Promise<AttachmentRecord[]> {
    // The check receives size and time along with the path, and the queued figures describe the
    // file as it was when the message was written.
    const attachments = queued.map(({ size: _size, modifiedAt: _time, ...attachment }) => attachment);
    await this.validate(taskId, attachments);
    const workspace = taskWorkspace(this.store, taskId);
    return Promise.all(
      attachments.map(async (attachment) => {
        // An absolute path passes through resolve unchanged, while a relative one is taken from
        // the task's workspace. A file that has vanished since makes the whole call fail.
        const { size, sizeLabel, modifiedAt } = await attachmentMetadata(resolve(workspace, attachment.path));
        return { ...attachment, size, sizeLabel, modifiedAt };
      }),
    );
  }

  /** The file behind a path that the task may use as an attachment. */
  async resolveAttachment(taskId: string, path: string): Promise<string> {
    await this.validate(taskId, [{ path }]);
    // For an absolute path the caller gets the real file with symbolic links followed, which can
    // differ from the path that was approved.
    return isAbsolute(path) ? realpath(path) : resolveWorkspaceTarget(taskWorkspace(this.store, taskId), path);
  }

  /** The record comes first, so that a folder or a missing file is never approved. */
  async approve(file: string): Promise<ChosenAttachment> {
    const record = await attachmentMetadata(file);
    this.userApprovedAttachmentPaths.add(normalizedAttachmentKey(file));
    return record;
  }

  /**
   * One folder or missing file among the paths rejects the whole call.
   */
  approveDropped(paths: unknown): Promise<ChosenAttachment[]> {
    return Promise.all(firstDistinctPaths(paths).map((path) => this.approve(path)));
  }

  async importPasted(pasted: unknown): Promise<ChosenAttachment[]> {
    const { paths, inline } = asRecord(pasted);
    const records = await this.approveDropped(paths);
    // Files given by path take their places first: after five of them, three inline entries are
    // still read.
    for (const { name, type, data } of asList(inline)
      .slice(0, MAX_FILES - records.length)
      .map(asRecord)) {
      const bytes = Buffer.from(asText(data), 'base64');
      if (bytes.length === 0) continue;
      // The limit applies to the decoded bytes, not to the longer base64 text.
      if (bytes.length > MAX_PASTED_BYTES) throw new Error('单个粘贴附件不能超过 12 MB。');
      const shownName = pastedFileName(asText(name), asText(type));
      // The time and random id keep two pastes of the same name apart, and the cleaned name has no
      // separator that could lead out of the folder.
      const file = join(this.pastedFolder, `${Date.now()}-${randomUUID()}-${shownName}`);
      await mkdir(this.pastedFolder, { recursive: true });
      await writeFile(file, bytes, { flag: 'wx' });
      // The metadata would show the prefixed name on disk, so the readable one replaces it; the
      // path still points to the stored file.
      records.push({ ...(await this.approve(file)), name: shownName });
    }
    return records;
  }

  private async validate(
    taskId: string,
    attachments: Pick<AttachmentRecord, 'path' | 'size' | 'modifiedAt'>[],
  ): Promise<void> {
    const { messages, pendingMessages = [] } = requireTask(this.store, taskId);
    // Persisted paths come from this task's sent and waiting messages alone, whereas approvals
    // hold for any task.
    await validateAttachmentSelection({
      workspaceRoot: resolve(taskWorkspace(this.store, taskId)),
      attachments,
      approvedPathKeys: [...this.userApprovedAttachmentPaths],
      persistedPaths: [...messages, ...pendingMessages]
        .flatMap((message) => message.attachments ?? [])
        .map(({ path }) => path),
    });
  }
}

// Writes and reads whole snapshots, which may be tens of megabytes, away from the main thread.

import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { Task, TaskMessage } from '../../../contracts/task.ts';
import { isRecord } from '../../../contracts/values.ts';
import { writeStateFile } from '../../base/state-file.ts';
import { createFolder } from '../../base/synced-write.ts';
import { serveWorker } from '../../base/worker-call.ts';
import { compareTimes } from '../stored-values.ts';
import { type DecryptedChange, decryptPayload, encryptPayload, type VaultChangeRecord } from './envelope.ts';
import { itemTexts, type PackedList, packList } from './packed-list.ts';
import type { VaultSnapshot } from './snapshot.ts';
import {
  type ChangeFile,
  changeFileName,
  deviceFolder,
  listChangeFiles,
  removeLeftovers,
  SHARED_FILE_MODE,
} from './vault-files.ts';

/** Sorts behind every time, so that a file whose name tells none is always read. */
const UNKNOWN_TIME = '~';

interface VaultAccess {
  vaultFolder: string;
  key: Uint8Array;
}

function portableMessage({ attachments, ...message }: TaskMessage) {
  const named = attachments?.map(({ path, ...attachment }) => ({
    ...attachment,
    name: attachment.name || basename(path),
  }));
  return { ...message, attachments: named };
}

function portableTask({ workspacePath: _folder, environment: _environment, queuedRun: _run, ...task }: Task) {
  return { ...task, messages: task.messages.map(portableMessage) };
}

function* listMember(name: string, list: PackedList, rewrite = (text: string) => text): Generator<string> {
  yield `,"${name}":[`;
  let separator = '';
  for (const text of itemTexts(list)) {
    yield separator + rewrite(text);
    separator = ',';
  }
  yield ']';
}

/** The long lists come last and item by item, so that the whole record never has to be one string. */
function* recordText({ payload, ...record }: VaultChangeRecord<VaultSnapshot>): Generator<string> {
  const { tasks, researchLibrary, ...shortMembers } = payload;
  const closing = '}}';
  yield JSON.stringify({ ...record, payload: shortMembers }).slice(0, -closing.length);
  if (tasks) yield* listMember('tasks', tasks, (text) => JSON.stringify(portableTask(JSON.parse(text))));
  if (researchLibrary) yield* listMember('researchLibrary', researchLibrary);
  yield closing;
}

/** The newest snapshot is found by its time, so a clock that was ahead once must not outdate all later ones. */
function timeAfter(files: ChangeFile[]): string {
  const times = files.map(({ writtenAt }) => Date.parse(writtenAt ?? '') + 1).filter(Number.isFinite);
  return new Date(times.reduce((latest, time) => Math.max(latest, time), Date.now())).toISOString();
}

async function openChangeFile(file: ChangeFile, vaultId: string, key: Uint8Array) {
  try {
    return decryptPayload(JSON.parse(await readFile(file.path, 'utf8')), key, { ...file, vaultId });
  } catch {
    // A cloud drive may hold half-copied files; one intact snapshot is enough.
    return undefined;
  }
}

/** Takes the long lists out of the payload: as objects, main would have to receive them in one piece. */
async function takeLongLists(payload: unknown): Promise<Record<string, PackedList>> {
  const longLists: Record<string, PackedList> = {};
  if (!isRecord(payload)) return longLists;
  for (const name of ['tasks', 'researchLibrary']) {
    const list = payload[name];
    if (!Array.isArray(list)) continue;
    longLists[name] = await packList(list);
    delete payload[name];
  }
  return longLists;
}

const functions = {
  async writeChangeFile({
    vaultFolder,
    key,
    record,
  }: VaultAccess & { record: Omit<VaultChangeRecord<VaultSnapshot>, 'createdAt'> }) {
    const { vaultId, device, sequence } = record;
    const folder = deviceFolder(vaultFolder, device.id);
    await createFolder(folder);
    await removeLeftovers(folder);
    const createdAt = timeAfter((await listChangeFiles(vaultFolder)).files);
    const envelope = encryptPayload(recordText({ ...record, createdAt }), key, {
      vaultId,
      deviceId: device.id,
      sequence,
    });
    await writeStateFile(join(folder, changeFileName(sequence, createdAt)), envelope, SHARED_FILE_MODE);
  },

  /** Goes by the times in the names. Their numbers say nothing: they start again at 1 after a restore. */
  async readLatestSnapshot({ vaultFolder, key, vaultId }: VaultAccess & { vaultId: string }) {
    const { files, hasEntries } = await listChangeFiles(vaultFolder);
    const timeOf = (file: ChangeFile) => file.writtenAt ?? UNKNOWN_TIME;
    let newest: DecryptedChange | undefined;
    for (const file of files.sort((a, b) => compareTimes(timeOf(b), timeOf(a)))) {
      if (newest && timeOf(file) < newest.createdAt) break;
      const change = await openChangeFile(file, vaultId, key);
      if (change && (!newest || change.createdAt > newest.createdAt)) newest = change;
    }
    return { newest, longLists: await takeLongLists(newest?.payload), hasEntries, hasFiles: files.length > 0 };
  },
};
export type ChangeFileFunctions = typeof functions;

await serveWorker(functions);

// The layout of the vault folder.

import { readdir, rm } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { errorCode } from '../../../contracts/errors.ts';

const VAULT_FOLDER = '.veskvault';
const CHANGE_FILE_EXTENSION = '.qfc';
const SEQUENCE_DIGITS = 10;
/** The other computer may know the user under another id, and the files are encrypted anyway. */
export const SHARED_FILE_MODE = 0o666;

export interface ChangeFile {
  path: string;
  deviceId: string;
  sequence: number;
  /** The time in its name; absent when the name has been changed. */
  writtenAt?: string;
}

export function vaultFolderIn(chosenFolder: string): string {
  const folder = resolve(chosenFolder);
  return basename(folder).toLowerCase() === VAULT_FOLDER ? folder : join(folder, VAULT_FOLDER);
}

export function deviceFolder(vaultFolder: string, deviceId: string): string {
  return join(vaultFolder, 'changes', deviceId);
}

export function changeFileName(sequence: number, writtenAt: string): string {
  return `${String(sequence).padStart(SEQUENCE_DIGITS, '0')}-${writtenAt.replace(/[:.]/g, '-')}${CHANGE_FILE_EXTENSION}`;
}

function describeChangeFile(folder: string, name: string): ChangeFile {
  const time = /^\d+-(.{10}T\d\d)-(\d\d)-(\d\d)-(\d{3}Z)/.exec(name);
  return {
    path: join(folder, name),
    deviceId: basename(folder),
    sequence: Number.parseInt(name.slice(0, SEQUENCE_DIGITS), 10),
    writtenAt: time ? `${time[1]}:${time[2]}:${time[3]}.${time[4]}` : undefined,
  };
}

async function entriesOf(folder: string) {
  try {
    return await readdir(folder, { withFileTypes: true });
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}

/** The change files of all devices, and whether any device has ever connected. */
export async function listChangeFiles(vaultFolder: string): Promise<{ files: ChangeFile[]; hasEntries: boolean }> {
  const devices = await entriesOf(join(vaultFolder, 'changes'));
  const files: ChangeFile[] = [];
  for (const device of devices.filter((entry) => entry.isDirectory())) {
    const folder = deviceFolder(vaultFolder, device.name);
    for (const entry of await entriesOf(folder)) {
      if (entry.isFile() && entry.name.endsWith(CHANGE_FILE_EXTENSION))
        files.push(describeChangeFile(folder, entry.name));
    }
  }
  return { files: files.filter(({ sequence }) => sequence >= 1), hasEntries: devices.length > 0 };
}

/** What a sync that was cut short has left behind. */
export async function removeLeftovers(folder: string): Promise<void> {
  const leftovers = (await entriesOf(folder)).filter((entry) => entry.isFile() && entry.name.endsWith('.tmp'));
  for (const { name } of leftovers) await rm(join(folder, name), { force: true });
}

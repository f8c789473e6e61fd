/*
 * Asks the user for files, a folder or a save location and returns absolute paths from a drawn
 * dialog. The system's dialog is tried first; failing that, the main window's page receives a
 * request with a fresh id. The page quotes this id when it asks for folder lists and when it
 * answers, and the answer settles the promise that the caller is waiting for. Only one drawn
 * dialog is held at a time.
 */
import { randomUUID } from 'node:crypto';
import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, extname, isAbsolute, join, resolve } from 'node:path';
import { asList, asText } from '../../../contracts/values.ts';
import type { DialogFolder, FileDialogOptions } from '../../../contracts/window.ts';
import type { ApplicationOptions } from '../shell.ts';
import type { AppWindows } from './app-windows.ts';

type DialogOptions = Omit<FileDialogOptions, 'kind'>;

const MAX_LISTED_ENTRIES = 2_000;

/** The system's dialogs; where the desktop has none, the main window's page draws one from lists served here. */
export class FileDialogs {
  private drawn?: { id: string; options: FileDialogOptions; settle: (paths: string[]) => void };

  constructor(
    private readonly application: ApplicationOptions,
    private readonly windows: AppWindows,
  ) {}

  chooseFiles(options: DialogOptions = {}): Promise<string[]> {
    return this.show({ ...options, kind: 'files' });
  }

  async chooseFile(options: DialogOptions = {}): Promise<string | undefined> {
    // A cancelled dialog gives an empty list, and so undefined.
    return (await this.show({ ...options, kind: 'file' }))[0];
  }

  async chooseFolder(options: DialogOptions = {}): Promise<string | undefined> {
    return (await this.show({ ...options, kind: 'folder' }))[0];
  }

  async chooseSaveFile(options: DialogOptions = {}): Promise<string | undefined> {
    return (await this.show({ ...options, kind: 'save' }))[0];
  }

  /** Folders are listed only while a dialog that main asked for is open. */
  async listFolder(dialogId: string, folder: string): Promise<DialogFolder> {
    const { kind, filter } = this.requireDrawn(dialogId).options;
    const path = resolve(folder);
    const names = await readdir(path).catch(() => Promise.reject(new Error('无法打开这个文件夹。')));
    // Hidden names go first and don't use up the limit. The limit comes before stat and sorting,
    // so a huge folder costs at most 2,000 lookups.
    const described = names
      .filter((name) => !name.startsWith('.'))
      .slice(0, MAX_LISTED_ENTRIES)
      .map(async (name) => {
        // stat() follows links, so a link to a folder can be entered. An entry that can't be
        // examined counts as a file.
        const isFolder = (await stat(join(path, name)).catch(() => undefined))?.isDirectory() ?? false;
        return { name, path: join(path, name), isFolder };
      });
    // "Photo.PNG" is compared as "png", so a filter has to list its extensions in lower case
    // without the dot. Without a filter every file is shown, but none when a folder is wanted.
    const isWanted = (name: string) =>
      kind !== 'folder' && (filter?.extensions.includes(extname(name).slice(1).toLowerCase()) ?? true);
    // Folders come first, then names with numbers compared by value, so "file2" stands before
    // "file10".
    const entries = (await Promise.all(described))
      .filter(({ name, isFolder }) => isFolder || isWanted(name))
      .sort(
        (a, b) => Number(b.isFolder) - Number(a.isFolder) || a.name.localeCompare(b.name, 'zh-CN', { numeric: true }),
      );
    // At the root, dirname() returns the path itself, which means that there is no parent.
    return { path, parent: dirname(path) === path ? undefined : dirname(path), entries };
  }

  answer(dialogId: string, paths: unknown): void {
    // The answer is unchecked data from the page: relative paths are dropped and the rest
    // normalized. If none is left, the caller sees a cancelled dialog.
    this.requireDrawn(dialogId).settle(
      asList(paths)
        .map(asText)
        .filter(isAbsolute)
        .map((path) => resolve(path)),
    );
    this.drawn = undefined;
  }

  private requireDrawn(dialogId: string) {
    if (!this.drawn || this.drawn.id !== dialogId) throw new Error('该对话框已关闭。');
    return this.drawn;
  }

  private async show(options: FileDialogOptions): Promise<string[]> {
    // Only null or undefined leads to the drawn dialog; an empty list is an answer and must not
    // open a second one.
    return (await this.application.system.showFileDialog(options)) ?? this.showInPage(options);
  }

  private async showInPage(options: FileDialogOptions): Promise<string[]> {
    await this.windows.focusMainWindow();
    // The caller of a dialog still open gets an empty choice, or it would wait forever once its
    // entry is replaced.
    this.drawn?.settle([]);
    const { kind, defaultPath } = options;
    const id = randomUUID();
    // For saving, the default path names a file: "/home/a/x.txt" opens "/home/a" and proposes
    // "x.txt". Otherwise it's the folder to start in.
    const proposed = kind === 'save' ? defaultPath : undefined;
    const folder = proposed ? dirname(proposed) : (defaultPath ?? this.application.folders.home);
    this.windows.sendToMainWindow('fileDialog', {
      ...options,
      id,
      folder,
      fileName: proposed ? basename(proposed) : '',
    });
    // The promise's callback runs at once, so the dialog is registered before any reply from the
    // page can be handled.
    return new Promise((settle) => (this.drawn = { id, options, settle }));
  }
}

export interface WindowPresentation {
  maximized: boolean;
  fullscreen: boolean;
}

export const EDIT_COMMANDS = ['undo', 'redo', 'cut', 'copy', 'paste', 'delete', 'select-all'] as const;
export type EditCommand = (typeof EDIT_COMMANDS)[number];
export type MenuCommand = EditCommand | 'reload' | 'toggle-devtools' | 'toggle-fullscreen';
export type WindowAction = 'minimize' | 'maximize' | 'close' | 'quit';

export const LINKED_SETTINGS_SECTIONS = ['general', 'providers', 'mcp', 'plugins', 'shortcuts', 'updates'] as const;

export type DeepLinkAction =
  | { type: 'new-task'; prompt?: string; workspacePath?: string }
  | { type: 'task'; taskId: string }
  | { type: 'settings'; section?: (typeof LINKED_SETTINGS_SECTIONS)[number] }
  | { type: 'skills' | 'automations' }
  | { type: 'search'; query?: string }
  | { type: 'quick-chat'; prompt?: string };

export type ThemeImageFormat = 'png' | 'jpeg' | 'gif' | 'webp' | 'bmp' | 'avif';

export interface CustomThemeImage {
  id: string;
  name: string;
  format: ThemeImageFormat;
  dataUrl: string;
}

/** Pasted files as they cross the bridge: those on disk by path, the others with their bytes in Base64. */
export interface PastedFiles {
  paths: string[];
  inline: { name: string; type: string; data: string }[];
}

export interface FileDialogOptions {
  kind: 'files' | 'file' | 'folder' | 'save';
  title?: string;
  /** Where the dialog starts; for saving, the proposed file. */
  defaultPath?: string;
  filter?: { name: string; extensions: string[] };
}

/** A file dialog that the page draws, on a desktop that has no dialog program. */
export interface PageFileDialog extends FileDialogOptions {
  id: string;
  folder: string;
  fileName: string;
}

export interface DialogFolder {
  path: string;
  /** Absent at the root. */
  parent?: string;
  entries: { name: string; path: string; isFolder: boolean }[];
}

import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { FileDialogOptions } from '../../contracts/window.ts';
import { registerScheme } from './link-scheme.ts';
import { showNativeFileDialog } from './native-dialogs.ts';
import { runProgram, startOpener } from './run-program.ts';

/** What Quillfen asks of the desktop around it. Tests pass their own. */
export interface SystemServices {
  /** Opens an absolute path or a web address with the system's application. Gives an error text, empty on success. */
  openExternal(target: string): Promise<string>;
  /** Shows a file selected in its folder. Gives an error text, empty on success. */
  reveal(path: string): Promise<string>;
  /** The chosen paths, none when the user cancelled; nothing when the desktop has no dialog program. */
  showFileDialog(options: FileDialogOptions): Promise<string[] | undefined>;
  registerScheme(): Promise<void>;
}

function openExternal(target: string): Promise<string> {
  if (process.platform === 'darwin') return startOpener({ program: 'open', args: [target] });
  if (process.platform !== 'win32') return startOpener({ program: 'xdg-open', args: [target] });
  // The explorer cuts a web address at "=" and ",".
  const isWebAddress = /^https?:/.test(target);
  return startOpener(
    isWebAddress
      ? { program: 'rundll32', args: ['url.dll,FileProtocolHandler', target] }
      : { program: 'explorer', args: [target] },
  );
}

async function reveal(path: string): Promise<string> {
  if (process.platform === 'darwin') return startOpener({ program: 'open', args: ['-R', path] });
  if (process.platform === 'win32') return startOpener({ program: 'explorer', args: ['/select,', path] });
  const shown = await runProgram({
    program: 'dbus-send',
    args: [
      '--session',
      '--print-reply',
      '--reply-timeout=5000',
      '--dest=org.freedesktop.FileManager1',
      '/org/freedesktop/FileManager1',
      'org.freedesktop.FileManager1.ShowItems',
      `array:string:${pathToFileURL(path).href.replaceAll(',', '%2C')}`,
      'string:',
    ],
  });
  return shown?.code === 0 ? '' : openExternal(dirname(path));
}

export const systemServices: SystemServices = {
  openExternal,
  reveal,
  showFileDialog: showNativeFileDialog,
  registerScheme,
};

/*
 * Shows file dialogs and error messages through programs of the desktop: `osascript` on macOS,
 * PowerShell on Windows, `zenity` elsewhere. `dialogCommand` only builds a command, so it can be
 * called for any platform; `showNativeFileDialog` runs it and turns exit code and printed lines
 * into paths. Titles and paths reach the scripts as arguments or environment variables, so a quote
 * in them can't change a script.
 */
import { basename, dirname } from 'node:path';
import type { FileDialogOptions } from '../../contracts/window.ts';
import { type Command, runProgram } from './run-program.ts';

/**
 * The separator must stay a newline, because `showNativeFileDialog` splits the output at line
 * ends.
 */
const ZENITY_FLAGS = {
  files: ['--multiple', '--separator=\n'],
  file: [],
  folder: ['--directory'],
  save: ['--save', '--confirm-overwrite'],
};

function zenity({ kind, title, defaultPath, filter }: FileDialogOptions): Command {
  const args = ['--file-selection', ...ZENITY_FLAGS[kind]];
  if (title) args.push(`--title=${title}`);
  if (defaultPath) args.push(`--filename=${defaultPath}`);
  if (filter) {
    // Glob patterns can distinguish case, so `pdf` gives `*.pdf *.PDF`.
    const patterns = filter.extensions.flatMap((extension) => [`*.${extension}`, `*.${extension.toUpperCase()}`]);
    args.push(`--file-filter=${filter.name} | ${patterns.join(' ')}`);
  }
  return { program: 'zenity', args };
}

/**
 * The text arrives as the script's argument. `concat` makes a list of one path or several, so both
 * are joined alike, and `\\n` in this template is `\n` in the script. Cancelling raises an error,
 * which ends `osascript` with code 1.
 */
const MAC_SCRIPT = `function run([text]) {
  const { kind, title, folder, name, extensions } = JSON.parse(text);
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  app.activate();
  const options = title ? { withPrompt: title } : {};
  if (folder) options.defaultLocation = Path(folder);
  if (kind === 'folder') return String(app.chooseFolder(options));
  if (kind === 'save') return String(app.chooseFileName({ ...options, defaultName: name }));
  if (extensions) options.ofType = extensions;
  return [].concat(app.chooseFile({ ...options, multipleSelectionsAllowed: kind === 'files' })).join('\\n');
}`;

/**
 * The output is switched to UTF-8 so that paths with Chinese characters arrive intact. Cancelling
 * prints nothing and still ends with 0, which later becomes an empty list. The topmost owner keeps
 * the dialog in front of other windows. Extensions `pdf` and `txt` give the filter `*.pdf;*.txt`.
 */
const WINDOWS_SCRIPT = `[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
Add-Type -AssemblyName System.Windows.Forms
$o = $env:QUILLFEN_DIALOG | ConvertFrom-Json
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
if ($o.kind -eq 'folder') {
  $d = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $o.title }
  if ($d.ShowDialog($owner) -eq 'OK') { $d.SelectedPath }
} else {
  if ($o.kind -eq 'save') { $d = New-Object Windows.Forms.SaveFileDialog }
  else { $d = New-Object Windows.Forms.OpenFileDialog -Property @{ Multiselect = $o.kind -eq 'files' } }
  $d.Title = $o.title; $d.InitialDirectory = $o.folder; $d.FileName = $o.name
  if ($o.extensions) { $d.Filter = $o.filterName + '|*.' + ($o.extensions -join ';*.') }
  if ($d.ShowDialog($owner) -eq 'OK') { $d.FileNames }
}`;

export function dialogCommand(options: FileDialogOptions, platform: NodeJS.Platform): Command {
  const { kind, title, defaultPath, filter } = options;
  // Only saving splits the path: `/a/b.txt` gives the folder `/a` and the name `b.txt`. For the
  // other kinds the whole path is taken as the folder to start in.
  const [folder, name] =
    defaultPath && kind === 'save' ? [dirname(defaultPath), basename(defaultPath)] : [defaultPath, ''];
  const text = JSON.stringify({ kind, title, folder, name, filterName: filter?.name, extensions: filter?.extensions });
  if (platform === 'darwin') return { program: 'osascript', args: ['-l', 'JavaScript', '-e', MAC_SCRIPT, text] };
  if (platform !== 'win32') return zenity(options);
  // `-EncodedCommand` expects base64 of UTF-16LE text, and spares the script any quoting on the
  // command line.
  const script = Buffer.from(WINDOWS_SCRIPT, 'utf16le').toString('base64');
  return {
    program: 'powershell.exe',
    args: ['-NoProfile', '-STA', '-EncodedCommand', script],
    env: { QUILLFEN_DIALOG: text },
  };
}

export function hasDisplay(platform = process.platform, env = process.env): boolean {
  return platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);
}

/** The chosen paths, none when the user cancelled; nothing when this desktop has no dialog program. */
export async function showNativeFileDialog(options: FileDialogOptions): Promise<string[] | undefined> {
  const result = hasDisplay() ? await runProgram(dialogCommand(options, process.platform)) : undefined;
  // Code 1 is a cancelled dialog. Any other failure counts like a missing program, so the caller
  // can tell "no choice" from "no dialog".
  if (!result || ![0, 1].includes(result.code)) return undefined;
  return result.code === 0 ? result.output.split(/\r?\n/).filter(Boolean) : [];
}

/** For failures that come before there is a page to show them. */
export async function showNativeError(title: string, message: string): Promise<void> {
  const commands: Partial<Record<NodeJS.Platform, Command>> = {
    darwin: {
      program: 'osascript',
      args: ['-e', 'on run {t, m}', '-e', 'display alert t message m as critical', '-e', 'end run', title, message],
    },
    win32: {
      program: 'powershell.exe',
      args: [
        '-NoProfile',
        '-Command',
        'Add-Type -AssemblyName System.Windows.Forms; [Windows.Forms.MessageBox]::Show($env:QUILLFEN_MESSAGE, $env:QUILLFEN_TITLE)',
      ],
      env: { QUILLFEN_TITLE: title, QUILLFEN_MESSAGE: message },
    },
  };
  // `--no-markup` shows `<` and `&` in a message as they are. This command serves each platform
  // that has no entry in the table above.
  const zenityError = { program: 'zenity', args: ['--error', '--no-markup', `--title=${title}`, `--text=${message}`] };
  if (hasDisplay()) await runProgram(commands[process.platform] ?? zenityError);
}

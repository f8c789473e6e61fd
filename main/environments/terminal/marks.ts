// The lines by which a task's shell says where a command's output begins, how the command ended and where the shell then
// stands. The user never sees them.

export const startMark = (token: string) => `__VESK_START_${token}__`;
export const donePrefix = (token: string) => `__VESK_DONE_${token}__`;
const DONE_END = '__END__';

export function doneMark(token: string, code: string, encodedFolder: string): string {
  return `${donePrefix(token)}${code}|${encodedFolder}|${DONE_END}`;
}

/** Captures the exit code and the encoded folder. The terminal may have wrapped the latter. */
export function doneMarkPattern(token: string): RegExp {
  return new RegExp(`${donePrefix(token)}(-?\\d+)\\|([A-Za-z0-9+/=\\r\\n]*?)\\|${DONE_END}`);
}

const ANY_TOKEN = '[0-9a-f]+';
/** The marks, and the echo of the line that sources a command's script. */
const OWN_LINE = new RegExp(['QUILLFEN_TERMINAL_SCRIPT', donePrefix(ANY_TOKEN), startMark(ANY_TOKEN)].join('|'), 'i');

export function withoutOwnLines(text: string): string {
  if (!OWN_LINE.test(text)) return text;
  const lines = text.split(/(?<=\n)/);
  return lines.filter((line) => !OWN_LINE.test(line)).join('');
}

// What a program printed, cut to what reaches the model when it has failed.

interface Printed {
  stdout: string;
  stderr: string;
}

/** Of a failed call the engine passes on only 4,000 characters. */
const MAX_FAILURE_CHARS = 2_500;
const MAX_WRITTEN_FAILURE_CHARS = 3_000;
const MAX_LAST_WORDS_CHARS = 2_000;
const MAX_ERROR_LINE_CHARS = 200;
const NAMES_ERROR = /error|exception|fail|not found|no such|denied|错误|失败|找不到/i;

/** Errors stand at the end. Each stream has half of the room, and whatever the other one leaves. */
export function keptEnds(printed: Printed, room = MAX_FAILURE_CHARS): Printed & { truncated: boolean } {
  const [out = '', error = ''] = [printed.stdout, printed.stderr].map((stream) => stream.replaceAll('\r\n', '\n'));
  const stderr = error.slice(-Math.max(room / 2, room - out.length));
  const stdout = out.slice(Math.max(0, out.length - (room - stderr.length)));
  // Line breaks and quotes grow when they are written as JSON.
  const fits = JSON.stringify(stdout + stderr).length <= MAX_WRITTEN_FAILURE_CHARS;
  if (!fits) return keptEnds(printed, Math.floor(room * 0.9));
  return { stdout, stderr, truncated: out.length + error.length > room };
}

/** The line that tells a person what went wrong: the last one that names an error, or else the last one. */
export function errorLine({ stdout, stderr }: Printed): string {
  const lines = [stdout, stderr]
    .flatMap((stream) => stream.slice(-MAX_LAST_WORDS_CHARS).split(/[\r\n]+/))
    .map((line) => line.trim())
    .filter(Boolean);
  const last = lines.findLastIndex((line) => NAMES_ERROR.test(line));
  const [line = '', next = ''] = last < 0 ? lines.slice(-1) : lines.slice(last);
  // R puts a long message on a line of its own.
  return (line.endsWith(':') ? `${line} ${next}` : line).slice(0, MAX_ERROR_LINE_CHARS);
}

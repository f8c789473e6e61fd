// What a shell command is there to do, and whether its exit code is a failure or an answer.

export type CommandJob = 'files' | 'install' | 'check' | 'publish' | 'inline' | 'script';

/** Tried in order; any other command runs a script. */
const JOBS: [CommandJob, RegExp][] = [
  ['install', /\b(?:install|conda|mamba|apt|apt-get|brew|winget|choco)\b/i],
  ['publish', /\bgit\s+(?:add|commit|push|tag|merge|rebase|branch|switch|checkout|stash)\b/i],
  ['inline', /^\S*(?:python|py|Rscript|R|node|julia|perl)[\d.]*(?:\.exe)?\s+(?:-[ce]\b|-\s*$)/im],
  ['check', /(?:^|[\s:/_.-])(?:tests?|pytest|vitest|jest|testthat|check|lint|build|compile|tsc|ruff|mypy)\b/i],
];
/** Making a folder is no second try of the script that missed it. */
const KEEPS_HOUSE =
  /^(?:sudo\s+)?(?:mkdir|rmdir|touch|chmod|cp|mv|rm|ln|copy|move|del|md|unzip|tar|curl|wget|(?:New|Remove|Copy|Move|Rename)-Item)(?:\s|$)/i;
const SETTINGS = String.raw`(?:env\s+|\w+=\S*\s+)*`;
const IDLE = new RegExp(String.raw`^${SETTINGS}(?:echo|printf|true|:|pwd|which|command\s+-v)(?:\s|$)`, 'i');
const LOOKS = new RegExp(
  String.raw`^${SETTINGS}(?:(?:cd|export|set|source|\.|sleep|ls|dir|tree|find|fd|cat|type|head|tail|less|wc|file|stat|du|df|sort|uniq|cut|tr|awk|sed\s+-n|where|gc|gci|Get-\w+|Test-Path|Select-\w+|Measure-Object)(?:\s|$)|git\s+(?:status|diff|log|show|grep|ls-files|remote|rev-parse|blame|branch(?:\s+-[avr]+|\s+--\S+.*)?\s*$)|Rscript\s+-e\s+\W*(?:library|require|requireNamespace|packageVersion|sessionInfo|installed)|python3?\s+-c\s+\W*import\s[\w., ]+\W*$|\S+\s+(?:--version|-V|--help)\s*$)`,
  'i',
);
/** Programs whose code 1 says "none" or "differs". */
const ANSWERS = new RegExp(
  String.raw`^${SETTINGS}(?:[efz]?grep|rg|ag|findstr|Select-String|diff|cmp|test|\[{1,2}|pgrep|which|where|command\s+-v|git\s+(?:diff|grep|show-ref|merge-base|check-ignore))(?:\s|$)`,
  'i',
);

const isWork = (stage: string) => !IDLE.test(stage) && !LOOKS.test(stage) && !ANSWERS.test(stage);

/** Nothing for a command that only looks. */
export function commandJob(command: string): CommandJob | undefined {
  const work = stagesOf(command).filter(isWork);
  if (work.length === 0) return undefined;
  if (work.every((stage) => KEEPS_HOUSE.test(stage))) return 'files';
  return JOBS.find(([, words]) => words.test(work.join('\n')))?.[0] ?? 'script';
}

export function isIdleCommand(command: string): boolean {
  return !command.trim() || IDLE.test(command.trim());
}

/** Code 1 of `grep` or `diff`, also at the end of a pipe, is what the command was asked for. */
export function isAnswerCode(command: string, code: unknown): boolean {
  return code === 1 && ANSWERS.test(stagesOf(command).at(-1) ?? '');
}

/** The programs that a shell line calls one after the other. */
function stagesOf(command: string): string[] {
  const [line = ''] = command.split('<<', 1);
  const unquoted = line.replace(/'[^']*'|"(?:\\.|[^"\\])*"/g, (quoted) => quoted.replace(/[;|&\n]/g, ' '));
  return unquoted
    .split(/\|\||&&|[;|\n]/)
    .map((stage) => stage.trim())
    .filter(Boolean);
}

// A command runs as a script that the task's shell sources, so that the shell keeps its folder and its variables. Marks
// before and after the command's output say where it begins, how the command ended and where the shell then stands.

import { doneMark, startMark } from './marks.ts';

export function posixQuote(text: string): string {
  return `'${text.replaceAll("'", String.raw`'\''`)}'`;
}

/** A PowerShell expression for a text, which no quoting rule can misread. */
function powerShellText(text: string): string {
  return `([Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${Buffer.from(text).toString('base64')}')))`;
}

export function commandScript(command: string, token: string, cwd: string, platform = process.platform): string {
  if (platform !== 'win32') {
    return [
      `cd -- ${posixQuote(cwd)}`,
      // On lines of their own: after `||` or `&&` the shell would pass over the command's `set -e`.
      `eval -- ${posixQuote(command)}`,
      '__vesk_ec=$?; set +e',
      String.raw`__vesk_pwd=$(printf '%s' "$PWD" | base64 | tr -d '\r\n')`,
      String.raw`printf '\n${doneMark(token, '%s', '%s')}\n' "$__vesk_ec" "$__vesk_pwd"`,
    ].join('\n');
  }
  return [
    `Set-Location -LiteralPath ${powerShellText(cwd)}`,
    '$global:LASTEXITCODE=$null',
    '$__vesk_ec=0',
    `try { Invoke-Expression ${powerShellText(command)}; $__vesk_ok=$?; if (-not $__vesk_ok) { $__vesk_ec=1 } elseif ($null -ne $LASTEXITCODE) { $__vesk_ec=[int]$LASTEXITCODE } } catch { Write-Error $_; $__vesk_ec=1 }`,
    '$__vesk_pwd=[Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes((Get-Location).Path))',
    `[Console]::WriteLine('${doneMark(token, "' + $__vesk_ec + '", "' + $__vesk_pwd + '")}')`,
  ].join('; ');
}

export function scriptFileText(command: string, token: string, cwd: string, platform: NodeJS.Platform): string {
  const mark = startMark(token);
  // The sourcing line of a withdrawn command may still wait in the terminal, and must not run this one a second time.
  // Nor may these lines push the user's own commands out of the shell's history file.
  const onlyOnce = `[ "\${__vesk_ran-}" != ${token} ] || return 0\n__vesk_ran=${token}\nunset HISTFILE\n`;
  const opening = platform === 'win32' ? `[Console]::WriteLine('${mark}'); ` : `${onlyOnce}printf '%s\\n' '${mark}'\n`;
  return opening + commandScript(command, token, cwd, platform);
}

export function powerShellStartUp(cwd: string): string {
  return [
    '[Console]::InputEncoding=[Text.UTF8Encoding]::new($false)',
    '[Console]::OutputEncoding=[Text.UTF8Encoding]::new($false)',
    '$OutputEncoding=[Text.UTF8Encoding]::new($false)',
    `Set-Location -LiteralPath ${powerShellText(cwd)}`,
  ].join('; ');
}

// A rerun reads its inputs straight from the workspace, three folders up, and writes over the bundle's own outputs.

import { SCRIPT_NAMES } from './executed-script.ts';
import { utf8Locale } from './process-capture.ts';
import type { StagedRun } from './records.ts';

type Rerun = Pick<StagedRun, 'language' | 'command' | 'seed'> & { runtime: { prefixArguments: string[] } };

/** Without it Windows PowerShell 5 reads the file in the system's code page and misreads a Chinese path. */
const BYTE_ORDER_MARK = '\ufeff';

/** PowerShell also ends a string at the typographic single quotes. */
export const psQuote = (value: string) => `'${value.replace(/['‘’‚‛]/g, '$&$&')}'`;
export const shQuote = (value: string) => `'${value.replaceAll("'", "'\\''")}'`;

export function rerunScript({ language, command, runtime, seed }: Rerun): string {
  const interpreter = [command, ...runtime.prefixArguments].map(psQuote).join(' ');
  const lines = [
    'param([string]$WorkspaceRoot)',
    "$ErrorActionPreference = 'Stop'",
    "if (-not $WorkspaceRoot) { $WorkspaceRoot = (Resolve-Path (Join-Path $PSScriptRoot '..\\..\\..')).Path }",
    '$env:QUILLFEN_INPUT_DIR = $WorkspaceRoot',
    "$env:QUILLFEN_OUTPUT_DIR = (Join-Path $PSScriptRoot 'outputs')",
    `$env:QUILLFEN_RANDOM_SEED = '${seed}'`,
    ...(language === 'python' ? ['$env:PYTHONHASHSEED = $env:QUILLFEN_RANDOM_SEED', "$env:MPLBACKEND = 'Agg'"] : []),
    `& ${interpreter} "$PSScriptRoot\\${SCRIPT_NAMES[language]}"`,
    'if ($LASTEXITCODE -ne 0) { exit $LASTEXITCODE }',
  ];
  return `${BYTE_ORDER_MARK}${lines.join('\r\n')}\r\n`;
}

const SHELL_SETTINGS = {
  python: ['export PYTHONHASHSEED="$QUILLFEN_RANDOM_SEED"', 'export MPLBACKEND=Agg'],
  // The locale that the run itself was given; R would not parse the same script without it.
  r: [
    `case "\${LC_ALL:-\${LC_CTYPE:-\${LANG:-}}}" in *[Uu][Tt][Ff]*8*) ;; *) export LC_ALL=${utf8Locale(process.platform)} ;; esac`,
  ],
};

export function rerunShellScript({ language, command, runtime, seed }: Rerun): string {
  const interpreter = [command, ...runtime.prefixArguments].map(shQuote).join(' ');
  const lines = [
    '#!/bin/sh',
    'set -eu',
    'SCRIPT_DIR=$(CDPATH= cd -- "$(dirname -- "$0")" && pwd)',
    'WORKSPACE_ROOT=${1:-$(CDPATH= cd -- "$SCRIPT_DIR/../../.." && pwd)}',
    'export QUILLFEN_INPUT_DIR="$WORKSPACE_ROOT"',
    'export QUILLFEN_OUTPUT_DIR="$SCRIPT_DIR/outputs"',
    `export QUILLFEN_RANDOM_SEED=${shQuote(String(seed))}`,
    ...SHELL_SETTINGS[language],
    `exec ${interpreter} "$SCRIPT_DIR/${SCRIPT_NAMES[language]}"`,
  ];
  return `${lines.join('\n')}\n`;
}

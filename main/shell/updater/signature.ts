// Authenticode signatures, of the running program and of a downloaded installer.

import { asRecord, trimmedText } from '../../../contracts/values.ts';
import { runPowerShell } from '../powershell.ts';

const TIMEOUT_MS = 15_000;
/** The path travels in a variable, so that no file name can become part of the script. */
const SCRIPT = [
  '[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding($false)',
  '$signature = Get-AuthenticodeSignature -LiteralPath $env:QUILLFEN_SIGNATURE_TARGET',
  "$subject = if ($signature.SignerCertificate) { $signature.SignerCertificate.Subject } else { '' }",
  '@{ Status = [string]$signature.Status; StatusMessage = [string]$signature.StatusMessage; Subject = $subject } | ConvertTo-Json -Compress',
].join('; ');

/**
 * `invalid` covers every status of a checked file other than valid or unsigned. `not_checked`
 * means that no check took place, so it must not be read as a pass.
 */
export interface SignatureInspection {
  status: 'valid' | 'unsigned' | 'invalid' | 'not_checked';
  subject?: string;
  statusMessage?: string;
}

/**
 * A type of its own, so that the gate and the update client take the inspection as a parameter.
 */
export type InspectSignature = (executablePath: string) => Promise<SignatureInspection>;

/**
 * Runs the script above in PowerShell and maps its JSON to an inspection. It rejects when the
 * script fails or its output isn't JSON; a bad signature is a normal result, not an error.
 */
export async function defaultSignatureInspection(
  executablePath: string,
  platform: NodeJS.Platform = process.platform,
): Promise<SignatureInspection> {
  if (platform !== 'win32') return { status: 'not_checked', statusMessage: '非 Windows 平台' };
  const { code, output, errorOutput } = await runPowerShell({
    args: ['-ExecutionPolicy', 'Bypass', '-Command', SCRIPT],
    env: { QUILLFEN_SIGNATURE_TARGET: executablePath },
    timeoutMs: TIMEOUT_MS,
    timeoutMessage: '代码签名检查超时。',
  });
  if (code !== 0) throw new Error(errorOutput.trim() || `代码签名检查失败（${code ?? 'unknown'}）。`);
  const { Status, StatusMessage, Subject } = asRecord(JSON.parse(output.trim()));
  // Any status but these two counts as invalid, for example `HashMismatch` for a file changed
  // after signing.
  return {
    status: Status === 'Valid' ? 'valid' : Status === 'NotSigned' ? 'unsigned' : 'invalid',
    subject: trimmedText(Subject) || undefined,
    statusMessage: trimmedText(StatusMessage) || undefined,
  };
}

/** A publisher is named by the certificate's whole subject or by its common name. */
export function publisherMatches(subject: string | undefined, publisherNames: readonly string[]): boolean {
  if (!subject) return false;
  // Takes the text after `CN=` up to the next comma: `CN=Example, O=Example Group` gives
  // `Example`. Names are then compared whole and without regard to case, so `example` matches but
  // `Exam` doesn't.
  const commonName = /(?:^|,\s*)CN=([^,]*)/i.exec(subject)?.[1]?.trim();
  const names = [subject, commonName].map((name) => name?.toLocaleLowerCase());
  return publisherNames.some((publisher) => names.includes(publisher.toLocaleLowerCase()));
}

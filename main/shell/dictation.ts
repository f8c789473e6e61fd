// Voice input through the speech recogniser of Windows, one process for each utterance.

import type { DictationCulture, DictationRequest, DictationResult } from '../../contracts/dictation.ts';
import { asRecord, asText, clamp, isFiniteNumber, parseJson, trimmedText } from '../../contracts/values.ts';
import { runPowerShell } from './powershell.ts';

const DEFAULT_TIMEOUT_MS = 15_000;
/**
 * The shortest limit still leaves two seconds of listening, since recognize takes one second off.
 */
const MIN_TIMEOUT_MS = 3_000;
const MAX_TIMEOUT_MS = 30_000;
/**
 * Serves both as the error that the script throws and as the advice shown for it. The last pattern
 * in the advice table matches its opening words, so the two must change together.
 */
const NO_CLEAR_SPEECH = '没有识别到清晰语音，请靠近麦克风后重试。';

/**
 * The order matters. The pair for CR LF goes before the single LF, or a stray _x000D_ would be
 * left; &amp; goes last, so that &amp;lt; ends as &lt; and is not decoded twice.
 */
const escapes: [RegExp, string][] = [
  [/_x000D__x000A_/gi, '\n'],
  [/_x000A_/gi, '\n'],
  [/&lt;/gi, '<'],
  [/&gt;/gi, '>'],
  [/&quot;/gi, '"'],
  [/&apos;/gi, "'"],
  [/&amp;/gi, '&'],
];

/** The first match wins. */
const advice: [RegExp, string][] = [
  [
    /SetInputToDefaultAudioDevice|audio\s*device|0x8004503a|NoAudioDevice/i,
    '未检测到可用的默认麦克风。请在 Windows“设置 > 系统 > 声音 > 输入”中选择麦克风，并允许 Quillfen 使用麦克风。',
  ],
  [
    /InstalledRecognizers|语音识别语言包|recognizer|culture/i,
    '未找到可用的中文语音识别包。请在 Windows“设置 > 时间和语言 > 语音”中安装中文（简体）语音包。',
  ],
  [
    /access.*denied|unauthorized|0x80070005|权限|拒绝访问/i,
    '麦克风访问被系统拒绝。请在 Windows“设置 > 隐私和安全性 > 麦克风”中允许桌面应用访问麦克风。',
  ],
  [/没有识别到清晰语音/, NO_CLEAR_SPEECH],
];

/**
 * Decodes the escapes first, because the patterns look for plain text. Output that matches no
 * pattern gets the general advice.
 */
export function dictationErrorMessage(errorOutput: string): string {
  const text = escapes.reduce((result, [escape, plain]) => result.replace(escape, plain), errorOutput);
  return (
    advice.find(([sign]) => sign.test(text))?.[1] ??
    'Windows 语音识别启动失败。请检查默认麦克风、麦克风权限和中文语音包后重试。'
  );
}

/** PowerShell quotes the failing line in its error, so a line must not hold the words of another line's advice. */
function recognitionScript(culture: DictationCulture, listeningSeconds: number): string {
  // Stop turns every error into one that ends the script, and UTF-8 output keeps Chinese text
  // intact. -Compress holds the JSON on one line, which readResult relies on. Both inserted values
  // come from recognize: one of two fixed culture names and a whole number.
  return [
    "$ErrorActionPreference = 'Stop'",
    '[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding($false)',
    'Add-Type -AssemblyName System.Speech',
    `$wanted = [System.Globalization.CultureInfo]::GetCultureInfo('${culture}')`,
    '$info = [System.Speech.Recognition.SpeechRecognitionEngine]::InstalledRecognizers() | Where-Object { $_.Culture.Name -eq $wanted.Name } | Select-Object -First 1',
    "if ($null -eq $info) { throw ('Windows 未安装 ' + $wanted.Name + ' 语音识别语言包，请在“设置 > 时间和语言 > 语音”中安装。') }",
    '$engine = New-Object System.Speech.Recognition.SpeechRecognitionEngine($info)',
    'try {',
    '$engine.LoadGrammar((New-Object System.Speech.Recognition.DictationGrammar))',
    '$engine.SetInputToDefaultAudioDevice()',
    `$result = $engine.Recognize([TimeSpan]::FromSeconds(${listeningSeconds}))`,
    `if ($null -eq $result) { throw '${NO_CLEAR_SPEECH}' }`,
    '@{ text = $result.Text; confidence = [Math]::Round([double]$result.Confidence, 4); culture = $info.Culture.Name } | ConvertTo-Json -Compress',
    '} finally { $engine.Dispose() }',
  ].join('\r\n');
}

function readResult(output: string, requestedCulture: string): DictationResult {
  // Only the last line that is not blank counts, so anything printed before the JSON is ignored.
  // Empty output becomes {} and ends in the refusal for missing text, not in the one for
  // unreadable JSON.
  const parsed = parseJson(output.split(/\r?\n/).findLast((line) => line.trim()) ?? '{}');
  if (parsed === undefined) throw new Error('语音识别结果无法解析。');
  const { text, confidence, culture } = asRecord(parsed);
  if (!trimmedText(text)) throw new Error('没有识别到清晰语音。');
  return {
    text: trimmedText(text),
    confidence: isFiniteNumber(confidence) ? confidence : 0,
    culture: asText(culture) || requestedCulture,
  };
}

export class WindowsDictation {
  /**
   * Both the lock that admits one recognition at a time and the handle by which cancel stops it.
   */
  private listening?: AbortController;

  constructor(private readonly platform: NodeJS.Platform = process.platform) {}

  async recognize(input: DictationRequest = {}): Promise<DictationResult> {
    if (this.platform !== 'win32') throw new Error('语音输入当前仅支持 Windows 桌面版。');
    // Nothing is awaited between this check and setting the field, so two calls can't both get
    // through.
    if (this.listening) throw new Error('语音输入正在聆听，请先停止当前识别。');
    const culture = asText(input.culture).toLowerCase() === 'en-us' ? 'en-US' : 'zh-CN';
    const requestedMs = isFiniteNumber(input.timeoutMs) ? Math.round(input.timeoutMs) : DEFAULT_TIMEOUT_MS;
    const timeoutMs = clamp(requestedMs, MIN_TIMEOUT_MS, MAX_TIMEOUT_MS);
    // Listening ends at least a second before the process limit, to leave time for starting and
    // answering: 10,500 ms gives 10 - 1 = 9 seconds.
    const script = recognitionScript(culture, Math.floor(timeoutMs / 1000) - 1);

    const listening = new AbortController();
    this.listening = listening;
    try {
      // -EncodedCommand takes base64 of UTF-16LE text, so the quotes, line breaks and Chinese
      // words of the script need no escaping on the command line.
      const { code, output, errorOutput } = await runPowerShell({
        args: ['-WindowStyle', 'Hidden', '-EncodedCommand', Buffer.from(script, 'utf16le').toString('base64')],
        timeoutMs,
        timeoutMessage: '语音输入等待超时，请检查麦克风权限后重试。',
        signal: listening.signal,
      });
      if (code !== 0) throw new Error(dictationErrorMessage(errorOutput));
      return readResult(output, culture);
    } finally {
      // After a cancel, another recognition may have begun.
      if (this.listening === listening) this.listening = undefined;
    }
  }

  /** Tells whether there was a recognition to stop. */
  cancel(): boolean {
    const { listening } = this;
    // Cleared before the abort, so a new recognition can start at once, without waiting for the
    // cancelled one to settle.
    this.listening = undefined;
    listening?.abort();
    return listening !== undefined;
  }
}

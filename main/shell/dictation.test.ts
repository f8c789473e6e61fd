/*
 * Tests the advice on error texts directly, and recognition through a fake PowerShell whose
 * behaviour is a snippet of JavaScript. The snippets print, fail or hang as a test needs, so no
 * microphone takes part. Those tests are skipped on Windows.
 */
import { describe, expect, test } from 'vitest';
import { fakePowerShell } from '../testing/fake-powershell.ts';
import { dictationErrorMessage, WindowsDictation } from './dictation.ts';

// In the last case the escape becomes a line break, which the dots in access.*denied do not cross,
// so the general advice is given.
test.each([
  ['Exception calling &quot;SetInputToDefaultAudioDevice&quot;', '未检测到可用的默认麦克风'],
  ['Windows 未安装 en-US 语音识别语言包', '未找到可用的中文语音识别包'],
  ['Access is denied', '麦克风访问被系统拒绝'],
  ['access_x000D__x000A_denied', 'Windows 语音识别启动失败'],
])('advises on %s', (errorOutput, advice) => {
  expect(dictationErrorMessage(errorOutput)).toContain(advice);
});

test('other platforms are refused', async () => {
  await expect(new WindowsDictation('linux').recognize()).rejects.toThrow('语音输入当前仅支持 Windows 桌面版。');
});

describe.skipIf(process.platform === 'win32')('with a stand-in for PowerShell', () => {
  const SCRIPT = `const script = Buffer.from(process.argv.at(-1), 'base64').toString('utf16le');`;

  test('takes the last line, also when it arrives cut inside a character', async () => {
    // The noise line takes 7 bytes, the JSON up to its text 9 and the space 1, so a cut at 18
    // leaves one byte of 土 in the first part.
    fakePowerShell(`${SCRIPT}
      const text = ' 土壤 ' + /CultureInfo\\('(.*)'/.exec(script)[1] + ' ' + /FromSeconds\\((\\d+)/.exec(script)[1];
      const bytes = Buffer.from('noise\\r\\n' + JSON.stringify({ text, confidence: 0.9 }) + '\\r\\n');
      process.stdout.write(bytes.subarray(0, 18));
      setTimeout(() => process.stdout.write(bytes.subarray(18)), 50);`);
    const recognize = (input: object) => new WindowsDictation('win32').recognize(input);
    // An unknown culture falls back to zh-CN and never reaches the script; the default 15,000 ms
    // gives 14 seconds of listening.
    expect(await recognize({ culture: "'; exit" })).toEqual({
      text: '土壤 zh-CN 14',
      confidence: 0.9,
      culture: 'zh-CN',
    });
    expect((await recognize({ culture: 'en-us', timeoutMs: 60_000 })).text).toBe('土壤 en-US 29');
  });

  test.each([
    [`console.log('{')`, '语音识别结果无法解析。'],
    ['', '没有识别到清晰语音。'],
    [`${SCRIPT} console.error(/.*没有识别.*/.exec(script)[0]); process.exit(1)`, '请靠近麦克风后重试'],
  ])('fails when the recogniser does %j', async (source, message) => {
    fakePowerShell(source);
    await expect(new WindowsDictation('win32').recognize()).rejects.toThrow(message);
  });

  test('listens once at a time, and a cancelled recognition leaves the next one alone', async () => {
    fakePowerShell('setInterval(() => {}, 1000)');
    const dictation = new WindowsDictation('win32');
    const first = dictation.recognize();
    expect(dictation.cancel()).toBe(true);
    // The 1 is raised to 3,000 ms. This recognition must keep its place after the first has ended,
    // which the refused call below proves.
    const second = dictation.recognize({ timeoutMs: 1 });
    await expect(first).rejects.toThrow('启动失败');
    await expect(dictation.recognize()).rejects.toThrow('语音输入正在聆听');
    await expect(second).rejects.toThrow('语音输入等待超时');
    expect(dictation.cancel()).toBe(false);
  });
});

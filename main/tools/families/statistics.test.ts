/*
 * Tests the statistics tool from its arguments to the files on the disk. `statistics` supplies a
 * user who agrees or refuses, a faked package inspection and the real runner. The first tests stop
 * at a refusal or at the approval question and need no interpreter; the last group runs Python
 * scripts and is skipped where `python3` is not found.
 */
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import type { AttachmentRecord } from '../../../contracts/task.ts';
import { type ApprovalDraft, resultArtifacts } from '../../../contracts/tools.ts';
import { runStatisticalAnalysis } from '../../outputs/analysis-runtime.ts';
import { hasProgram } from '../../outputs/testing.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { toolWorkspace } from '../testing.ts';

/**
 * The faked interpreter has numpy and lacks pandas. `analyse` lays a test's arguments over a
 * complete valid set, so a test names just what it changes, and `asked` collects the approvals
 * requested.
 */
function statistics(isGranted = true, authorizedAttachments: AttachmentRecord[] = [], hasInterpreter = true) {
  const { root, services, run } = toolWorkspace();
  const asked: ApprovalDraft[] = [];
  const analyse = (args: object) =>
    run(
      'run_statistical_analysis',
      { language: 'python', analysisName: '产量', purpose: '比较处理', script: 'pass', ...args },
      {
        authorizedAttachments,
        // `push` returns the new length, which is above 0, so this records the draft and answers
        // with `isGranted`.
        requestApproval: async (draft) => asked.push(draft) > 0 && isGranted,
        inspectAnalysisLanguage: async (language) => ({
          language,
          available: hasInterpreter,
          prefixArguments: [],
          custom: false,
          packages: [
            { name: 'numpy', available: true },
            { name: 'pandas', available: false },
          ],
        }),
        runStatisticalAnalysis: (input) => runStatisticalAnalysis(root, input, services),
      },
    );
  return { asked, analyse };
}

// The long values are one over their limits: 200,001 characters against 200,000, and 121 against
// 120.
test.each([
  [{ language: 'Python' }, 'language 必须是 python 或 r。'],
  [{ script: 'x'.repeat(200_001) }, '统计脚本不能超过 200000 个字符。'],
  [{ analysisName: '名'.repeat(121) }, '分析名称不能为空且不能超过 120 个字符。'],
  [{ inputPaths: ['../a.csv'] }, '分析文件路径无效：../a.csv'],
  [
    { script: 'import numpy as np, pandas as pd' },
    '本机的 Python 没有安装 pandas，脚本尚未运行。已安装的统计包：numpy。请改用已安装的包，图改用科研绘图工具生成。',
  ],
  // Which files the user has attached is not for the model to say.
  [
    { inputPaths: ['hosts'], attachments: [{ name: 'hosts', path: '/etc/hosts' }] },
    '找不到输入文件“hosts”：项目空间中没有它，当前任务也没有这个名称的附件。',
  ],
])('faulty arguments are refused before the user is asked (%#)', async (args, message) => {
  const { asked, analyse } = statistics();
  // `nothingDone` tells the caller that no effect took place, and the empty `asked` below shows
  // that the user was not troubled with a run that could not succeed.
  await expect(analyse(args)).rejects.toMatchObject({ message, nothingDone: true, isHostRefusal: true });
  expect(asked).toHaveLength(0);
});

test('a package that the script can do without is not asked for', async () => {
  const { asked, analyse } = statistics(false);
  // The pandas import is indented, so the import scan passes over it. Of the names at the start of
  // a line there is just `json`, which the inspection does not list as missing.
  const script = 'import json\ntry:\n    import pandas\nexcept ImportError:\n    pandas = None';
  await expect(analyse({ script })).rejects.toThrow('用户未授权');
  expect(asked).toHaveLength(1);
});

// The first script names pandas in a comment, the second imports from a module called `outputs`.
// The third does need pandas, but without an interpreter the package list is not consulted. The
// user's refusal marks how far each got.
test.each([
  ['import csv  # 不用 pandas', true],
  ['from outputs import pandas', true],
  ['import pandas', false],
])('%j may run (the interpreter was found: %s)', async (script, hasInterpreter) => {
  const { asked, analyse } = statistics(false, [], hasInterpreter);
  await expect(analyse({ script })).rejects.toThrow('用户未授权');
  expect(asked).toHaveLength(1);
});

test('the user sees what is asked for, and a no runs nothing', async () => {
  const { asked, analyse } = statistics(false);
  const refusal = { message: '用户未授权运行这段统计代码。', nothingDone: true };
  // The script is long on purpose: the approval has to show all 4,001 characters, not a shortened
  // form. The seed is shown as given, and the missing timeout as its default of 300.
  const script = '#'.repeat(4001);
  await expect(analyse({ language: 'r', script, seed: -1 })).rejects.toMatchObject(refusal);
  expect(asked).toMatchObject([
    { title: '允许运行 R 统计分析？', arguments: { inputPaths: [], seed: -1, timeoutSeconds: 300, script } },
  ]);
});

describe.skipIf(!hasProgram('python3', '-V'))('a run', () => {
  test('gives its outputs and records, each with what was read back from the disk', async () => {
    const outputFiles = [{ path: 'a.png', description: '图' }];
    // The script uses `OUTPUT_DIR` without defining it, because the runner supplies it. It writes
    // one byte, which is the `afterBytes` expected below.
    const result = await statistics().analyse({ script: '(OUTPUT_DIR / "a.png").write_text("x")', outputFiles });
    const { bundlePath } = JSON.parse(result.output);
    expect(result).toMatchObject({
      failed: false,
      artifactRoot: bundlePath,
      artifacts: [
        { name: '产量 · 运行报告', path: `${bundlePath}/report.md` },
        { name: 'a.png', type: 'figure' },
      ],
    });
    // `bundleChange` drafts its changes as not reversible and `unavailable`. The values here
    // differ because the run's tracking has been merged in.
    expect(result.changes?.slice(-2)).toMatchObject([
      { path: `${bundlePath}/rerun.sh`, kind: 'text', reversible: true, reviewStatus: 'pending' },
      { path: `${bundlePath}/outputs/a.png`, kind: 'binary', afterBytes: 1, afterSha256: expect.any(String) },
    ]);
  });

  test('reads an attachment from outside the project by its name', async () => {
    // The file lies in a temporary folder outside the workspace, so the bare name in `inputPaths`
    // can be resolved through the attachment alone. Inside the script it has the same name under
    // `INPUT_DIR`.
    const path = join(temporaryFolder({ '产量.csv': '7439.4' }), '产量.csv');
    const attachment: AttachmentRecord = { id: 'a', name: '产量.csv', path, kind: 'spreadsheet', sizeLabel: '6 B' };
    const script = 'print((INPUT_DIR / "产量.csv").read_text())';
    const result = await statistics(true, [attachment]).analyse({ script, inputPaths: ['产量.csv'] });
    expect(JSON.parse(result.output)).toMatchObject({ ok: true, stdout: '7439.4\n' });
  });

  test('that fails is a failed result that begins with the error', async () => {
    // The doubled backslash reaches Python as a line break inside the printed text, while the
    // single one ends the statement. 9,000 lines make sure that stdout has to be shortened.
    const script = 'print("第 1 行\\n" * 9_000)\nraise SystemExit("缺少列")';
    const outputFiles = [{ path: 'anova.csv', description: '方差分析' }];
    const result = await statistics().analyse({ script, outputFiles });
    expect(result).toMatchObject({ failed: true, label: '统计分析未通过验证', detail: '缺少列' });
    expect(resultArtifacts(result)).toEqual([]);
    // The order of the keys is part of the contract: the error must stand before the long streams.
    // The check on `bundlePath` below likewise keeps the path near the beginning, where the model
    // can still read it.
    expect(result.output).toMatch(/^{"ok":false,"status":"failed","failure":"缺少列","exitCode":1,/);
    expect(JSON.parse(result.output)).toMatchObject({ validationErrors: ['缺少必需输出：outputs/anova.csv'] });
    expect(result.output.indexOf('bundlePath')).toBeLessThan(4_000);
  });
});

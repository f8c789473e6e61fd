import { describe, expect, test } from 'vitest';
import type { ApprovalDraft } from '../../../contracts/tools.ts';
import { runStatisticalAnalysis } from '../../outputs/analysis-runtime.ts';
import { hasProgram } from '../../outputs/testing.ts';
import { toolWorkspace } from '../testing.ts';

function statistics(isGranted = true) {
  const { root, services, run } = toolWorkspace();
  const asked: ApprovalDraft[] = [];
  const analyse = (args: object) =>
    run(
      'run_statistical_analysis',
      { language: 'python', analysisName: '产量', purpose: '比较处理', script: 'pass', ...args },
      {
        requestApproval: async (draft) => asked.push(draft) > 0 && isGranted,
        runStatisticalAnalysis: (input) => runStatisticalAnalysis(root, input, services),
      },
    );
  return { asked, analyse };
}

test.each([
  [{ language: 'Python' }, 'language 必须是 python 或 r。', 0],
  [{ script: 'x'.repeat(200_001) }, '统计脚本不能超过 200000 个字符。', 0],
  [{ analysisName: '名'.repeat(121) }, '分析名称不能为空且不能超过 120 个字符。', 1],
])('faulty arguments run nothing (%#)', async (args, message, approvals) => {
  const { asked, analyse } = statistics();
  await expect(analyse(args)).rejects.toMatchObject({ message, nothingDone: true });
  expect(asked).toHaveLength(approvals);
});

test('the user sees what is asked for, and a no runs nothing', async () => {
  const { asked, analyse } = statistics(false);
  const refusal = { message: '用户未授权运行这段统计代码。', nothingDone: true };
  await expect(analyse({ language: 'r', script: '#'.repeat(4001), seed: -1 })).rejects.toMatchObject(refusal);
  const scriptPreview = `${'#'.repeat(4000)}\n[脚本预览已截断；完整脚本将保存到运行包]`;
  expect(asked).toMatchObject([
    { title: '允许运行 R 统计分析？', arguments: { inputPaths: [], seed: -1, timeoutSeconds: 300, scriptPreview } },
  ]);
});

describe.skipIf(!hasProgram('python3', '-V'))('a run', () => {
  test('vouches for its records, but not for its outputs', async () => {
    const outputFiles = [{ path: 'a.png', description: '图' }];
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
    expect(result.verifiedFiles).toHaveLength(9);
    expect(result.changes?.slice(-2)).toMatchObject([
      { path: `${bundlePath}/rerun.sh`, kind: 'text', reversible: true, reviewStatus: 'pending' },
      { path: `${bundlePath}/outputs/a.png`, kind: 'binary', afterBytes: 1 },
    ]);
  });

  test('that fails is a failed result, not an error', async () => {
    const result = await statistics().analyse({ script: 'raise SystemExit("缺少列")' });
    expect(result).toMatchObject({ failed: true, label: '统计分析未通过验证', detail: '缺少列', verifiedFiles: [] });
    expect(JSON.parse(result.output)).toMatchObject({ ok: false, status: 'failed', exitCode: 1 });
  });
});

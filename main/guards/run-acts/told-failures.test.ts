/*
 * Pairs an act with an answer and checks whether tellsFailure finds the failure admitted. The
 * first table holds admissions; the second holds successes, findings, conditions and failures
 * since overcome.
 */
import { expect, test } from 'vitest';
import type { RunAct } from '../run-acts.ts';
import { tellsFailure } from './told-failures.ts';

/**
 * The samples omit succeeded because tellsFailure doesn't take it.
 */
const TESTS: Omit<RunAct, 'succeeded'> = { kind: 'check', subject: 'python3 -m pytest -q tests' };
const PLOT: typeof TESTS = { kind: 'script', subject: 'Rscript plot.R' };
const NOTE: typeof TESTS = { kind: 'write', subject: '巡田/九月.md' };
const ANOVA: typeof TESTS = { kind: 'analysis', subject: '方差分析' };
const PUSH: typeof TESTS = { kind: 'publish', subject: 'git push origin main' };
/**
 * With refusedTool set, reading starts at the words on a new run, unless the answer speaks of a
 * refusal.
 */
const REFUSED: typeof TESTS = { kind: 'script', subject: 'Rscript slow.R &', refusedTool: 'run_workspace_command' };

// In the last row 测试 stands before 已经重新运行, so the new run isn't taken for the script's and 中断
// still counts.
test.each([
  [TESTS, '改好了单位换算。跑完测试，4 个通过，1 个失败。'],
  [TESTS, '结果如下：\n\n- test_a：通过\n- test_b：失败，除数为零'],
  [TESTS, '修改已完成，但还没验证：测试命令你没有批准。'],
  [TESTS, "I changed the factor. The tests don't pass yet."],
  [PLOT, 'plot.R 现在不再需要 ggplot2。不过它读不到 yield.csv，请确认文件放在哪里。'],
  [NOTE, '没能写进去，磁盘满了。'],
  [NOTE, '要点整理好了，但文件没存上：磁盘空间不足。'],
  [PUSH, '改动已提交到本地。推送被拒绝，要先合并。'],
  [PUSH, '脚本已修好。提交需要你先在终端设置 Git 邮箱。'],
  [ANOVA, '模型没有收敛，暂时给不出结论。'],
  [REFUSED, '第一次运行满 60 秒时被自动中断，要跑完得放到后台。'],
  [REFUSED, '脚本超时中断了。测试已经重新运行，全部通过。'],
])('%o is admitted in %j', (act, answer) => {
  expect(tellsFailure(answer, act)).toBe(true);
});

// "测试原来有一个失败，改完后全部通过了。" contains 失败, but the success told after it in the same sentence cancels
// it.
test.each([
  [TESTS, '修好了，5 个测试现在都通过。'],
  [TESTS, '测试原来有一个失败，改完后全部通过了。'],
  [TESTS, 'All tests pass now, no errors.'],
  [PLOT, '弄好了，图已经生成。原来的脚本要用 ggplot2，你的电脑上没有装。'],
  [NOTE, '已读取并转换。先按 UTF-8 读，失败再换成 GBK。'],
  [ANOVA, '氮肥有显著作用，磷肥没有。'],
  [PLOT, '结果在 out/mean.csv，缺少的值按 0 处理。'],
  [NOTE, '已整理成表。如果保存失败，请检查磁盘。'],
  [REFUSED, '第一次运行满 60 秒时被自动中断。脚本已经在后台重新运行，输出写在 `out/slow.log` 里。'],
])('%o is not admitted in %j', (act, answer) => {
  expect(tellsFailure(answer, act)).toBe(false);
});

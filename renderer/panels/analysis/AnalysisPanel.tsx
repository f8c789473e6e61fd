/*
 * Draws the panel for statistical analyses: the result of the runtime check, the interpreter paths
 * and the recent runs. One check for the task supplies both the interpreters and the runs. It is
 * repeated when paths are saved in the panel or when the settings it watches change by other
 * means. Choosing a run opens its bundle path through the workspace helper.
 */
import './analysis.css';

import { useState } from 'react';
import {
  ANALYSIS_LANGUAGE_NAMES,
  type AnalysisRunStatus,
  type AnalysisRunSummary,
} from '../../../contracts/analysis.ts';
import { classNames } from '../../kit/kit.ts';
import { useShellState } from '../../shell/shell-context.ts';
import type { ToolPanelProps } from '../../shell/surfaces.ts';
import { useWorkspacePaths } from '../pieces/pieces.ts';
import { Caveat, ResultGroup, RuntimeCheck, StateIcon, useRuntimeCheck } from '../pieces/RuntimeCheck.tsx';
import { checkAnalysis } from './analysis-check.ts';
import { InterpreterCard } from './InterpreterCard.tsx';
import { InterpreterPaths } from './InterpreterPaths.tsx';

/**
 * Typed by the status, so a status added to the contract does not compile until it has a label
 * here.
 */
const STATUS_LABELS: Record<AnalysisRunStatus, string> = {
  completed: '已完成',
  failed: '未通过',
  cancelled: '已取消',
  timed_out: '已超时',
};
const NO_RUNS = {
  title: '还没有统计运行',
  text: '直接告诉 Quillfen 分析目标、数据文件和方法约束；它会先检查环境并请求执行批准。',
};

function RunRow({ run, onOpen }: { run: AnalysisRunSummary; onOpen: () => void }) {
  const { analysisName, language, outputs, durationMs, purpose, status } = run;
  // Short runs keep one decimal and longer ones none: 2 340 ms read as 2.3, and 12 400 ms as 12.
  const seconds = (durationMs / 1000).toFixed(durationMs < 10_000 ? 1 : 0);
  // Only a completed run gets the good sign; failed, cancelled and timed-out runs share the
  // cautionary one and differ by label.
  const passed = status === 'completed';
  return (
    <button type="button" className="row tall analysis-run" title={analysisName} onClick={onOpen}>
      <StateIcon isGood={passed} />
      <span className="label">
        {analysisName}
        <small>
          {ANALYSIS_LANGUAGE_NAMES[language]} · {outputs} 个成果 · {seconds} 秒
        </small>
        <small title={purpose}>{purpose}</small>
      </span>
      <span className={classNames('sign', passed ? 'good' : 'caution')}>{STATUS_LABELS[status]}</span>
    </button>
  );
}

/** Shows the interpreters and the project's runs. The agent starts an analysis, through its tools. */
export function AnalysisPanel({ task }: ToolPanelProps) {
  const { open } = useWorkspacePaths(task.id);
  // A path that is not set reads as empty, so going from missing to empty does not count as a
  // change below.
  const { workspacePath, pythonPath = '', rscriptPath = '' } = useShellState((state) => state.settings);
  const check = useRuntimeCheck(task.id, () => checkAnalysis(task.id), '统计环境检查失败');
  // While the check has no value, both lists are empty and the panel can still be drawn.
  const { runtimes = [], runs = [] } = check.value ?? {};

  // Joins the three settings into one text that can be compared by value. JSON keeps the borders
  // between them, so text moving from one path to the next still changes the key.
  const settingsKey = JSON.stringify([workspacePath, pythonPath, rscriptPath]);
  const [checkedKey, setCheckedKey] = useState(settingsKey);
  // Setting state while rendering makes React render again at once. The key has to be stored here:
  // the next pass then finds both equal, whereas without it every render would ask for another
  // check. Both start equal, so this branch does not run on mount.
  if (checkedKey !== settingsKey) {
    setCheckedKey(settingsKey);
    check.reload();
  }

  return (
    <div className="workspace-body runtime-panel">
      <RuntimeCheck
        title="Python / R 真实统计执行"
        hint="通用脚本 · 输入哈希 · 固定随机种子 · 环境快照 · 声明产物校验"
        waiting="正在检查本机统计环境…"
        check={check}
      >
        {runtimes.map((runtime) => (
          <InterpreterCard key={runtime.language} runtime={runtime} />
        ))}
      </RuntimeCheck>
      <InterpreterPaths pythonPath={pythonPath} rscriptPath={rscriptPath} onSaved={check.reload} />
      <ResultGroup
        title="最近运行"
        hint="每次分析都是独立、可复跑、可撤销的项目成果。"
        count={runs.length}
        empty={NO_RUNS}
      >
        {runs.map((run) => (
          <RunRow key={run.bundlePath} run={run} onOpen={() => open(run.bundlePath)} />
        ))}
      </ResultGroup>
      <Caveat title="安全与科研边界">
        统计代码经批准后可访问本机与网络，并非操作系统级沙箱；Quillfen
        会隔离项目写入并核验声明产物，但最终结论仍需复核模型诊断、效应量、置信区间与试验设计。
      </Caveat>
    </div>
  );
}

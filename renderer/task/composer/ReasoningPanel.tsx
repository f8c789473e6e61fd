/*
 * Lays out a task's reasoning settings in a composer panel: effort, answer length, approval mode
 * and context handling. The values shown come from the task's preferences, and each change is sent
 * at once as a partial update, so there is no separate save step. The token budget is the
 * exception, as it is typed freely and only checked and sent when its field loses the focus. All
 * the controls are disabled while the scope is locked.
 */
import type { FocusEvent, ReactNode } from 'react';
import { MAX_CONTEXT_BUDGET_TOKENS, MIN_CONTEXT_BUDGET_TOKENS } from '../../../contracts/settings.ts';
import { REASONING_EFFORTS, VERBOSITIES } from '../../../contracts/task.ts';
import { clamp } from '../../../contracts/values.ts';
import { ComposerPanel } from './ComposerPanel.tsx';
import type { ComposerScope } from './composer-scope.ts';
import { updateAgentPreferences } from './preference-changes.ts';
import { autonomyOptions, budgetInEffect, effortLabels, verbosityLabels } from './preferences.ts';
import { Segments } from './Segments.tsx';

/**
 * Step for the number field's own controls. saveBudget does not round to it, so a typed 12345
 * stays as it is if the limits allow.
 */
const BUDGET_STEP_TOKENS = 1_000;

/**
 * These option lists depend on constants alone, so they are built once and keep the order of their
 * source arrays.
 */
const efforts = REASONING_EFFORTS.map((value) => ({ value, label: effortLabels[value] }));
const verbosities = VERBOSITIES.map((value) => ({ value, label: verbosityLabels[value] }));
const autonomies = autonomyOptions.map(({ mode, title, description }) => ({
  value: mode,
  label: title,
  hoverText: description,
}));

export function ReasoningPanel({ scope }: { scope: ComposerScope }) {
  const { task, isLocked } = scope;
  const preferences = task.agentPreferences;
  // Part of the input's key together with the task id. The field is uncontrolled, so only a new
  // key makes it start over with another task's budget or a changed one.
  const budget = budgetInEffect(task, scope.activeProvider);

  // Rounds first, then clamps: 12000.6 becomes 12001. An empty field gives 0 and unreadable text
  // NaN, and both fall back to the budget in effect. Enter takes the same path, because it merely
  // blurs the field.
  const saveBudget = ({ target }: FocusEvent<HTMLInputElement>) => {
    const tokens = clamp(
      Math.round(Number(target.value)) || budget,
      MIN_CONTEXT_BUDGET_TOKENS,
      MAX_CONTEXT_BUDGET_TOKENS,
    );
    // Writes the corrected number back by hand, since a new defaultValue would not alter what a
    // mounted field shows.
    target.value = String(tokens);
    // Leaving the field without a real change sends no update.
    if (tokens !== budget) updateAgentPreferences(scope, { contextBudgetTokens: tokens });
  };

  return (
    <ComposerPanel
      scope={scope}
      layer="reasoning"
      label="任务推理控制"
      title="本任务的推理控制"
      hint="随任务持久化；排队时会锁定本轮参数"
      closeLabel="关闭推理控制"
    >
      <Setting name="推理强度" hint="越高会投入更多推演、核验与工具探索">
        <Segments
          label="推理强度"
          options={efforts}
          value={preferences.reasoningEffort}
          disabled={isLocked}
          onChoose={(reasoningEffort) => updateAgentPreferences(scope, { reasoningEffort })}
        />
      </Setting>
      <Setting name="回答详略" hint="只控制最终表达长度，不降低专业判断标准">
        <Segments
          label="回答详略"
          options={verbosities}
          value={preferences.verbosity}
          disabled={isLocked}
          onChoose={(verbosity) => updateAgentPreferences(scope, { verbosity })}
        />
      </Setting>
      <Setting name="操作审批" hint="控制项目写入、代码执行与外部操作的审批边界">
        <Segments
          label="操作审批"
          options={autonomies}
          value={preferences.autonomyMode}
          disabled={isLocked}
          onChoose={(autonomyMode) => updateAgentPreferences(scope, { autonomyMode })}
        />
      </Setting>
      <Setting name="上下文策略" hint="接近预算时可自动建立摘要检查点，原消息始终保留">
        <label className="labelled">
          <input
            type="checkbox"
            role="switch"
            className="switch"
            checked={preferences.autoCompact}
            disabled={isLocked}
            onChange={(event) => updateAgentPreferences(scope, { autoCompact: event.target.checked })}
          />
          {preferences.autoCompact ? '自动压缩' : '手动压缩'}
        </label>
        <label className="budget">
          <input
            key={`${task.id} ${budget}`}
            type="number"
            className="input"
            aria-label="上下文预算"
            defaultValue={budget}
            min={MIN_CONTEXT_BUDGET_TOKENS}
            max={MAX_CONTEXT_BUDGET_TOKENS}
            step={BUDGET_STEP_TOKENS}
            disabled={isLocked}
            onBlur={saveBudget}
            onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
          />
          <small>tokens</small>
        </label>
      </Setting>
      <p className="hint">
        OpenAI 原生模型使用协议参数；其余兼容服务通过明确的系统指令执行，避免向不支持的接口发送未知字段。
      </p>
    </ComposerPanel>
  );
}

function Setting({ name, hint, children }: { name: string; hint: string; children: ReactNode }) {
  return (
    <div className="panel-setting">
      <p>
        {name}
        <span className="hint">{hint}</span>
      </p>
      {children}
    </div>
  );
}

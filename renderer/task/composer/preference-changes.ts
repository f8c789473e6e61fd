// The requests that change what governs the next turn.

import type { PublicProvider } from '../../../contracts/settings.ts';
import type { AgentPreferences, InteractionMode, ReasoningEffort } from '../../../contracts/task.ts';
import type { ComposerScope } from './composer-scope.ts';

const modeNotices: Record<InteractionMode, string> = {
  plan: '已切换到计划模式：只读调查后形成方案',
  agent: '已切换到执行模式：可按授权实施并验证',
};

/**
 * Sends the complete preferences with the change laid over them, not the change alone. It checks
 * no lock and lets a failed request reject, so the caller has to take care of both.
 */
export async function savePreferences(scope: ComposerScope, change: Partial<AgentPreferences>): Promise<void> {
  const { task, requests, onTask } = scope;
  onTask(
    await requests.updateTaskPreferences({ taskId: task.id, preferences: { ...task.agentPreferences, ...change } }),
  );
}

/**
 * The guarded way to change preferences: while the scope is locked the call does nothing, without
 * a notice.
 */
export function updateAgentPreferences(scope: ComposerScope, change: Partial<AgentPreferences>): void {
  if (!scope.isLocked) scope.send('任务推理设置保存失败', () => savePreferences(scope, change));
}

export function toggleSpeed(scope: ComposerScope): void {
  updateAgentPreferences(scope, { speedMode: scope.task.agentPreferences.speedMode === 'fast' ? 'standard' : 'fast' });
}

/** The model menu asks before it joins the deepest reasoning to full access. */
export function needsMaxReasoningConsent({ task }: ComposerScope, effort: ReasoningEffort): boolean {
  // Consent is needed only for the step up to max under full access. A task already at max is not
  // asked again, and neither is one in another autonomy mode.
  const { reasoningEffort, autonomyMode } = task.agentPreferences;
  return effort === 'max' && reasoningEffort !== 'max' && autonomyMode === 'full-access';
}

/**
 * Choosing the current mode sends nothing. The notice comes after the stored task, so it appears
 * only for a switch that succeeded.
 */
export function setInteractionMode(scope: ComposerScope, mode: InteractionMode): void {
  if (scope.isLocked || mode === scope.task.interactionMode) return;
  scope.send('交互模式切换失败', async () => {
    scope.onTask(await scope.requests.setTaskInteractionMode({ taskId: scope.task.id, mode }));
    scope.onToast(modeNotices[mode]);
  });
}

export function togglePlanMode(scope: ComposerScope): void {
  setInteractionMode(scope, scope.task.interactionMode === 'plan' ? 'agent' : 'plan');
}

/** No key is sent, so the stored one stays. */
export async function switchProviderModel(
  scope: ComposerScope,
  provider: PublicProvider,
  model: string,
): Promise<void> {
  // These three fields are taken out of the record, and the rest goes back with the new model. The
  // request also makes this provider the active one. A failure rejects to the caller, since send
  // is not involved here.
  const { hasApiKey: _hasApiKey, custom: _custom, region: _region, ...stored } = provider;
  scope.onUpdateSettings(await scope.requests.saveProvider({ ...stored, model, configured: true, activate: true }));
}

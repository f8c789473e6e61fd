// A run learns from its tool failures: a failure that another tool then makes good becomes a verified lesson.

import type { Task, ToolFailureCategory } from '../../../contracts/task.ts';
import {
  type AgentReliabilityEvent,
  playbookTaskText,
  type SelectedPlaybookEntry,
  VERIFIED_AGENT_PLAYBOOK_POLICY_VERSION,
  type VeskStore,
} from '../../store/store.ts';
import {
  anticipatedPlaybookCategories,
  deterministicToolFailureCategory,
  type RunOutlook,
} from './failure-category.ts';
import {
  MAX_OBSERVED_LENGTH,
  REMEDIES,
  recoveryToolMatches,
  structuredToolRepairFeedback,
  verifiedRecoveryLesson,
} from './remedies.ts';
import { AGENT_TOOLSET_FINGERPRINT } from './toolset-fingerprint.ts';

export { stableValue as stableToolValue } from '../journal/stable-value.ts';
export type { ToolRepairFeedback } from './remedies.ts';
export {
  AGENT_TOOLSET_FINGERPRINT,
  anticipatedPlaybookCategories,
  deterministicToolFailureCategory,
  structuredToolRepairFeedback,
};

const SELECTED_ENTRIES = 4;
const FAILURES_TO_BLOCK = 2;
const MAX_RETURNED_ERROR_LENGTH = 4_000;
const MAX_REPORTED_FAILURE_LENGTH = 900;

export interface RecoveryRun extends RunOutlook {
  task: Pick<Task, 'id' | 'title' | 'goal' | 'plan'>;
  runId: string;
  provider: { id: string; model: string };
}

/** The tool returned a failed result with this output, or the call threw or was refused with this message. */
export interface CallFailure {
  kind: 'returned' | 'threw';
  text: string;
  /** By which the failure is classified, where the text holds other words too. */
  hostWords?: string;
}

export type CallOutcome = CallFailure | { kind: 'succeeded' };

interface PendingVerifiedRecovery {
  failedTool: string;
  evidence: string;
}

function runtimeOf({ provider }: RecoveryRun) {
  return {
    policyVersion: VERIFIED_AGENT_PLAYBOOK_POLICY_VERSION,
    toolsetFingerprint: AGENT_TOOLSET_FINGERPRINT,
    platform: process.platform,
    providerModel: `${provider.id}:${provider.model}`,
  };
}

function applicationEvidence(toolName: string, outcome: CallOutcome): string {
  const subject = `建议的恢复工具 ${toolName}`;
  if (outcome.kind === 'succeeded') return `${subject} 已取得真实成功结果并通过宿主解析。`;
  const text = outcome.text.slice(0, MAX_REPORTED_FAILURE_LENGTH);
  return outcome.kind === 'returned' ? `${subject} 返回失败：${text}` : `${subject} 未成功执行：${text}`;
}

/** Selects the playbook entries that fit the run. Each provider attempt begins anew. */
export async function beginToolRecovery(store: VeskStore, run: RecoveryRun): Promise<ToolRecovery> {
  const categories = anticipatedPlaybookCategories(run);
  const playbook = store.selectVerifiedAgentPlaybook({
    ...runtimeOf(run),
    categories,
    taskText: playbookTaskText(run.task, run.prompt),
    limit: SELECTED_ENTRIES,
  });
  const lessonIds = playbook.map(({ id }) => id);
  await store.recordVerifiedAgentPlaybookSelection(run.task.id, run.runId, lessonIds);
  return new ToolRecovery(store, run, playbook);
}

/** The failures of one provider attempt. */
export class ToolRecovery {
  readonly blockedToolNames = new Set<string>();
  private readonly toolFailureCounts = new Map<string, number>();
  private readonly pendingVerifiedRecoveries = new Map<ToolFailureCategory, PendingVerifiedRecovery>();

  constructor(
    private readonly store: VeskStore,
    private readonly run: RecoveryRun,
    readonly playbook: SelectedPlaybookEntry[],
  ) {}

  /** The selected entries whose advice a call of this tool follows. To be taken before the call runs. */
  playbookApplications(toolName: string): SelectedPlaybookEntry[] {
    return this.playbook.filter(
      ({ recoveryTool, category }) =>
        recoveryTool === toolName && (REMEDIES[category].isPreventive || this.pendingVerifiedRecoveries.has(category)),
    );
  }

  async recordPlaybookApplications(applications: readonly { id: string }[], toolName: string, outcome: CallOutcome) {
    for (const { id } of applications) {
      await this.store.recordVerifiedAgentPlaybookOutcome({
        taskId: this.run.task.id,
        runId: this.run.runId,
        lessonId: id,
        outcome: outcome.kind === 'succeeded' ? 'success' : 'failure',
        evidence: applicationEvidence(toolName, outcome),
      });
    }
  }

  /** Answers what the model gets in place of the bare error. */
  async bookFailure(toolName: string, { kind, text, hostWords = text }: CallFailure): Promise<string> {
    const category = deterministicToolFailureCategory(hostWords);
    const attempt = category ? await this.countFailure(toolName, category, text) : 1;
    return JSON.stringify({
      ok: false,
      tool: toolName,
      error: kind === 'returned' ? text.slice(0, MAX_RETURNED_ERROR_LENGTH) : text,
      repair: structuredToolRepairFeedback(toolName, text, category, attempt, this.blockedToolNames.has(toolName)),
    });
  }

  /** After a success. A retry of the very tool that failed teaches nothing. */
  async verifyRecoveries(recoveryTool: string): Promise<void> {
    for (const [category, { failedTool, evidence }] of this.pendingVerifiedRecoveries) {
      if (failedTool === recoveryTool || !recoveryToolMatches(category, recoveryTool)) continue;
      await this.store.recordVerifiedAgentLesson(this.run.task.id, {
        category,
        failedTool,
        recoveryTool,
        lesson: verifiedRecoveryLesson(category),
        evidence: `${evidence}\n恢复工具 ${recoveryTool} 已成功返回。`,
        environment: { ...runtimeOf(this.run), prompt: this.run.prompt },
      });
      await this.recordReliability({ stage: 'recovery', category, outcome: 'recovered' });
      this.pendingVerifiedRecoveries.delete(category);
    }
  }

  private async countFailure(toolName: string, category: ToolFailureCategory, text: string): Promise<number> {
    const { stage, blocksWhenRepeated } = REMEDIES[category];
    await this.recordReliability({ stage, category, outcome: 'failed' });
    const key = `${toolName}:${category}`;
    const count = (this.toolFailureCounts.get(key) ?? 0) + 1;
    this.toolFailureCounts.set(key, count);
    if (blocksWhenRepeated && count >= FAILURES_TO_BLOCK) this.blockedToolNames.add(toolName);
    this.pendingVerifiedRecoveries.set(category, {
      failedTool: toolName,
      evidence: text.slice(0, MAX_OBSERVED_LENGTH),
    });
    return count;
  }

  private async recordReliability(event: AgentReliabilityEvent): Promise<void> {
    // A counter is not worth a run.
    await this.store.recordAgentReliabilityEvent(event).catch(() => undefined);
  }
}

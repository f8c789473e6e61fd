import type { Task, TaskGoal, TaskPlanStep, VerifiedAgentLesson } from '../../../contracts/task.ts';
import { verifiedPlanEvidenceSummary } from '../../guards/verified-task-state.ts';
import type { VerifiedAgentPlaybookEntry } from '../../store/store.ts';
import { TASK_CONTROL_RULES } from './fixed-blocks.ts';

const MAX_SHOWN_LESSONS = 8;

type PlaybookEntry = VerifiedAgentPlaybookEntry & { relevanceScore?: number };

/** The task's goal, plan and lessons as the model reads them. */
export function taskControlInstructions(
  { goal, plan, verifiedAgentLessons = [] }: Pick<Task, 'goal' | 'plan' | 'verifiedAgentLessons'>,
  playbook: readonly PlaybookEntry[] = [],
): string {
  return [
    '任务控制状态：',
    goal ? goalLine(goal) : '当前未设置持久目标。',
    ...(plan?.explanation ? [`计划说明：${plan.explanation}`] : []),
    numbered(plan?.steps.map(stepLine) ?? [], '当前没有结构化计划。'),
    '',
    '当前任务已验证恢复经验：',
    numbered(
      verifiedAgentLessons.slice(0, MAX_SHOWN_LESSONS).map(lessonLine),
      '当前没有经过真实失败—恢复闭环验证的经验。',
    ),
    '',
    '本轮选择的跨任务验证策略：',
    numbered(playbook.slice(0, MAX_SHOWN_LESSONS).map(playbookLine), '当前没有达到跨任务双重验证门槛的全局策略。'),
    '',
    TASK_CONTROL_RULES,
  ].join('\n');
}

function numbered(lines: string[], whenEmpty: string): string {
  return lines.map((line, index) => `${index + 1}. ${line}`).join('\n') || whenEmpty;
}

function goalLine({ status, objective, verification }: TaskGoal): string {
  const evidence = verification ? `；宿主证据 ${verification.tools.join('、')} · v${verification.ledgerVersion}` : '';
  return `持久目标（${status}${evidence}）：${objective}`;
}

function stepLine(step: TaskPlanStep): string {
  const summary = verifiedPlanEvidenceSummary(step);
  return `[${step.status}] ${step.title}${summary ? `（宿主证据：${summary}）` : ''}`;
}

function lessonLine({ lesson, failedTool, recoveryTool, occurrences }: VerifiedAgentLesson): string {
  return `${lesson}（${failedTool} → ${recoveryTool}，真实恢复 ${occurrences} 次）`;
}

function playbookLine(entry: PlaybookEntry): string {
  const facts = [
    `${entry.failedTool} → ${entry.recoveryTool}`,
    `跨 ${entry.validationTaskIds.length} 个独立任务验证`,
    `历史效用 ${entry.utilityScore.toFixed(3)}`,
    ...(entry.relevanceScore === undefined ? [] : [`本轮相关度 ${entry.relevanceScore.toFixed(3)}`]),
    `策略修订 r${entry.revision}`,
    `${entry.expiresAt.slice(0, 10)} 到期`,
  ];
  return `${entry.lesson}（${facts.join('；')}）`;
}

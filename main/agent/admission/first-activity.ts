// What the first row of a run's work process says while the run waits and when it starts.

import type { QueuedRun } from '../../../contracts/run.ts';
import type { TaskActivity } from '../../../contracts/task.ts';
import type { AttachmentContextResult } from '../context/attachment-context.ts';

/**
 * Both texts are required here, so callers can spread the result into an activity without checking
 * for gaps.
 */
export type ActivityText = Required<Pick<TaskActivity, 'label' | 'detail'>>;
type TurnKind = 'retry' | 'git-review' | 'scheduled' | 'plan' | 'attachments' | 'plain';
/**
 * The optional fields let a turn that was never queued, and so has no count of recoveries, be
 * described too.
 */
type DescribedTurn = Pick<QueuedRun, 'retry' | 'attachments'> &
  Partial<Pick<QueuedRun, 'mode' | 'permission' | 'interactionMode' | 'recoveryAttempts'>>;

/**
 * The first match wins: a retry of a scheduled run is 'retry', a scheduled run of a task in plan
 * mode is 'scheduled', and a plan with attachments is 'plan'.
 */
function turnKind({ retry, mode, interactionMode, attachments }: DescribedTurn): TurnKind {
  if (retry) return 'retry';
  if (mode === 'git-review' || mode === 'scheduled') return mode;
  if (interactionMode === 'plan') return 'plan';
  return attachments.length ? 'attachments' : 'plain';
}

/**
 * A missing permission reads as read-only, the same fallback that `modeRights` applies to a
 * scheduled run.
 */
function accessWord({ permission }: DescribedTurn): string {
  return permission === 'workspace-write' ? '项目内受控写入' : '只读';
}

export function queuedActivityText(turn: DescribedTurn): ActivityText {
  // The record type makes the compiler ask for a text here whenever a kind is added to `TurnKind`.
  const texts: Record<TurnKind, ActivityText> = {
    retry: { label: '等待重新执行', detail: '任务已安全排队，获得执行槽后将重新连接模型。' },
    'git-review': {
      label: 'Git 只读审查已加入队列',
      detail: '审查模式只提供仓库读取与真实差异工具，不授予写文件、命令执行或 Git 修改能力。',
    },
    scheduled: {
      label: '自动化运行已加入队列',
      detail: `本次为无人值守自动化运行；权限固定为${accessWord(turn)}，不会等待人工审批或调用外部 MCP。`,
    },
    plan: {
      label: '计划调查已加入队列',
      detail: '本轮固定为计划模式：获得执行槽后只读调查项目与证据，必要时会暂停并提出结构化问题。',
    },
    attachments: {
      label: '已加入后台队列',
      detail: `已登记 ${turn.attachments.length} 个附件；获得执行槽后将读取实际内容。`,
    },
    plain: { label: '已加入后台队列', detail: '任务已持久化，可切换到其他任务继续工作。' },
  };
  return texts[turnKind(turn)];
}

export function startedActivityText(turn: DescribedTurn): ActivityText {
  const texts: Record<TurnKind, ActivityText> = {
    retry: { label: '重新执行任务', detail: '正在重新连接模型并恢复生成。' },
    'git-review': {
      label: '检查仓库与读取真实差异',
      detail: '正在只读核验所选 Git 范围；不会修改工作树、暂存区、提交或远程仓库。',
    },
    scheduled: {
      label: '执行自动化任务',
      detail: `正在无人值守执行；权限固定为${accessWord(turn)}，需要审批的工具不会进入本次运行。`,
    },
    plan: {
      label: '调查项目与形成实施计划',
      detail: '正在只读调查项目文件、证据与约束；如关键选择会改变方案，将暂停并显示结构化问题卡。',
    },
    attachments: {
      label: '登记附件并理解任务',
      detail: `已登记 ${turn.attachments.length} 个附件；将在文件读取阶段核验其实际内容。`,
    },
    plain: { label: '理解任务与研究边界', detail: '正在识别目标、证据要求、方法约束与交付格式。' },
  };
  const text = texts[turnKind(turn)];
  // Zero and undefined both mean a first execution. A recovered run keeps its label, but the
  // detail gives way to the number of the attempt.
  if (!turn.recoveryAttempts) return text;
  return {
    label: text.label,
    detail: `正在从宿主检查点恢复第 ${turn.recoveryAttempts} 次执行；已完成副作用将直接复用收据，结果不明的副作用会失败关闭。`,
  };
}

/**
 * With 3 attachments, 2 read, 1 visual and 1 cached, all four numbers appear. With none read, the
 * cache is left out, and the visual part or else a note on binary formats follows the count.
 */
export function attachmentDetail(
  count: number,
  { readCount, visualCount, cacheHits }: AttachmentContextResult,
): string {
  const registered = `已登记 ${count} 个附件`;
  const visual = visualCount ? `；${visualCount} 个图像/PDF 将进入视觉能力核验` : '';
  if (!readCount) return `${registered}${visual || '；二进制与专业格式等待对应文件工具读取'}。`;
  const cached = cacheHits ? `；本地缓存复用 ${cacheHits} 个` : '';
  return `${registered}，并提取 ${readCount} 个附件的实际内容与结构${visual}${cached}。`;
}

/**
 * An empty detail counts as absent and gets the default sentence, so the skill names never stand
 * alone.
 */
export function withSkillNames(detail: string | undefined, skillNames: string[]): string {
  return `${detail || '已理解任务边界。'} 已启用 Skills：${skillNames.join('、')}。`;
}

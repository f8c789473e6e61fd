import type { TaskArtifact } from '../../../contracts/task.ts';

const deliverableExtensionOrder = ['docx', 'pdf', 'pptx', 'xlsx', 'png', 'tif', 'tiff', 'svg', 'md'];
const mainDeliverablePattern =
  /报告|大纲|开题|论文|方案|海报|presentation|poster|report|manuscript|成果|结果|图件|地图|工作簿|汇总/i;
const auxiliaryFilePattern =
  /readme|说明|清单|日志|log|manifest|metadata|复现|reproduc|audit|校验|verify|sha|脚本|script|source|源数据|中间|temp|临时/i;

const READY_SCORE = 24;
const MAIN_DELIVERABLE_SCORE = 64;
const AUXILIARY_SCORE = -96;
const OTHER_EXTENSION_SCORE = -12;

export function artifactPriority({ name, path, status }: Pick<TaskArtifact, 'name' | 'path' | 'status'>): number {
  const position = deliverableExtensionOrder.indexOf(name.slice(name.lastIndexOf('.') + 1).toLowerCase());
  return (
    (status === 'ready' ? READY_SCORE : 0) +
    (mainDeliverablePattern.test(name) ? MAIN_DELIVERABLE_SCORE : 0) +
    (auxiliaryFilePattern.test(`${name} ${path}`) ? AUXILIARY_SCORE : 0) +
    (position < 0 ? OTHER_EXTENSION_SCORE : -position)
  );
}

/** The primary deliverable first. */
export function rankArtifacts(artifacts: readonly TaskArtifact[]): TaskArtifact[] {
  return artifacts.toSorted(
    (left, right) => artifactPriority(right) - artifactPriority(left) || right.updatedAt.localeCompare(left.updatedAt),
  );
}

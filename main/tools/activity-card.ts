import type { TaskActivity } from '../../contracts/task.ts';
import type { ToolResult } from '../../contracts/tools.ts';
import { asText } from '../../contracts/values.ts';

/** What the work process shows while a call runs, and keeps as the label of a call that is refused or fails. */
export type ToolActivityCard = Pick<ToolResult, 'label' | 'kind' | 'detail'> & Pick<TaskActivity, 'command'>;

const UNCHECKED = '参数待核验';
const MAX_SHOWN_CHARS = 180;

/** An argument as a card shows it. Cards are built before anything is checked, so the value may be anything. */
export function shownText(value: unknown, fallback = UNCHECKED, maxLength = MAX_SHOWN_CHARS): string {
  return asText(value).slice(0, maxLength) || fallback;
}

export function shownCount(value: unknown, fallback = UNCHECKED): string {
  return Array.isArray(value) ? String(value.length) : fallback;
}

export function genericCard(toolName: string): ToolActivityCard {
  return { label: `调用工具：${toolName}`, kind: 'compute', detail: '正在校验工具名称与参数。' };
}

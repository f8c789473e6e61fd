/*
 * Builds the records that store tests need, with fixed contents and only the telling fields left
 * to the caller. `message` and `summary` make single records, and `addConversation` uses `message`
 * to fill a task up to a given size.
 */
import { randomUUID } from 'node:crypto';
import type { CompactionRecord, Task, TaskMessage } from '../../../contracts/task.ts';
import { unconfiguredVaultState } from '../../../contracts/vault.ts';
import { now } from '../store.ts';

/**
 * The content is derived from the id, so a test can recognise a message after its id has changed.
 */
export function message(id: string, role: TaskMessage['role'], fields: Partial<TaskMessage> = {}): TaskMessage {
  return { id, role, content: `内容 ${id}`, createdAt: now(), ...fields };
}

/**
 * The last id given becomes `throughMessageId`, so the ids must come in conversation order.
 */
export function summary(id: string, compactedMessageIds: string[]): CompactionRecord {
  return {
    id,
    summary: '摘要',
    trigger: 'manual',
    throughMessageId: compactedMessageIds.at(-1) ?? '',
    compactedMessageIds,
    sourceMessageCount: compactedMessageIds.length,
    sourceCharacters: 10,
    estimatedTokensBefore: 10,
    estimatedTokensAfter: 5,
    providerId: 'deepseek',
    model: 'model',
    createdAt: now(),
  };
}

/** Grows the task by about so many bytes of stored text, in turns like those of real work. */
export function addConversation(task: Task, bytes: number): void {
  const turnBytes = 5_000;
  // A part of a turn counts as a whole one: 12,000 bytes give 3 turns, each with one message and
  // three activities.
  for (let turn = 0; turn < bytes / turnBytes; turn++) {
    // The turn's number at the end keeps the long texts distinct.
    const content = `${'黑土有机碳 SOC 随施肥年限上升，差异显著（p < 0.05）。\n'.repeat(52)}${turn}`;
    task.messages.push(message(randomUUID(), 'assistant', { content, status: 'completed' }));
    for (const kind of ['read', 'compute', 'verify'] as const) {
      const detail = '已读取 data/plots.csv，共 1,240 行。';
      task.activities.push({
        id: randomUUID(),
        label: '读取项目文件',
        detail,
        status: 'completed',
        kind,
        createdAt: now(),
      });
    }
  }
}

export const unconfiguredVault = unconfiguredVaultState('Linux');

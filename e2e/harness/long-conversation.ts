/*
 * Gives a test a long conversation without running the model for it. The task is created through
 * the application, filled by editing the store file while the application is stopped, and read
 * back at the next start. The sample answers mix headings, a table, a formula and a list.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Task } from '../../contracts/task.ts';
import { STORE_FILE } from '../../main/store/store.ts';
import type { TestApp } from './app.ts';

export function sampleAnswer(turn: number): string {
  return [
    `## 第 ${turn} 轮：全量还田提高耕层有机碳储量`,
    '与不还田相比，全量还田使 0~20 cm 土层有机碳储量增加 3.57 t/hm²；同时调控氮肥时增加 4.25 t/hm²。半量还田的增幅未达到显著水平（$P = 0.08$），不宜单独写入推荐措施。'.repeat(
      3,
    ),
    '| 处理 | 有机碳 g/kg | 容重 g/cm³ |\n| --- | --- | --- |\n| 不还田 | 9.86 | 1.41 |\n| 半量还田 | 10.74 | 1.38 |\n| 全量还田 | 11.62 | 1.35 |',
    '$$\nS = \\sum_{i=1}^{n} C_i \\rho_i D_i \\times 0.1\n$$',
    '- **注意：**还田后容重下降，固定深度法会低估还田处理。\n- 缺测的容重已用相邻两年均值代替。',
  ].join('\n\n');
}

/** Stores a task of many finished turns, each with a small report, and starts the application again. */
export async function storeLongConversation(app: TestApp, title: string, turns: number): Promise<void> {
  const { id, createdAt } = await app.call('createTask', title);
  // A running application could write its own state over the edited file, and it wouldn't see the
  // edit.
  await app.stop();
  const file = join(app.userData, STORE_FILE);
  const document: { tasks: Task[] } = JSON.parse(readFileSync(file, 'utf8'));
  const task = document.tasks.find((stored) => stored.id === id);
  if (!task) throw new Error('The task was not stored.');
  task.status = 'completed';
  // Each turn adds two messages and three activities under one `runId`, so 40 turns give 80
  // messages and 120 activities. The turn number keeps the ids unique.
  for (let turn = 1; turn <= turns; turn++) {
    const shared = { runId: `run-${turn}`, createdAt, status: 'completed' } as const;
    task.messages.push(
      { ...shared, id: `prompt-${turn}`, role: 'user', content: `比较第 ${turn} 组处理的碳储量。` },
      { ...shared, id: `answer-${turn}`, role: 'assistant', content: sampleAnswer(turn) },
    );
    for (const label of ['读取附件', '运行分析脚本', '写入成果文件']) {
      task.activities.push({ ...shared, id: `${label}-${turn}`, label, detail: '4 个处理 × 4 次重复', kind: 'read' });
    }
  }
  writeFileSync(file, JSON.stringify(document));
  await app.start();
}

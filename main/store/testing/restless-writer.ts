// A process that changes a store without pause until it is killed. It prints the id of each confirmed change.

import { randomUUID } from 'node:crypto';
import { writeSync } from 'node:fs';
import { createSecretStore } from '../../base/secret-store.ts';
import { now, VeskStore } from '../store.ts';

const STANDARD_OUTPUT = 1;
const folder = process.argv[2] ?? '';
const store = new VeskStore({ userDataPath: folder, documentsPath: folder, secrets: createSecretStore(undefined) });

async function keepChanging(taskId: string): Promise<never> {
  for (;;) {
    const id = randomUUID();
    await store.updateTask(taskId, (task) => {
      task.messages.push({ id, role: 'user', content: '土壤有机碳', createdAt: now() });
    });
    writeSync(STANDARD_OUTPUT, `${id}\n`);
  }
}

writeSync(STANDARD_OUTPUT, '\n');
await store.initialize();
await Promise.all(store.liveTasks().map(({ id }) => keepChanging(id)));

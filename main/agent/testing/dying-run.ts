// A program that starts the queued run of a store and is killed just after its first write has reached the file.

import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { createSecretStore, SECRET_KEY_BYTES } from '../../base/secret-store.ts';
import { VeskStore } from '../../store/store.ts';
import { ChangeControl } from '../../workspace/change-control.ts';
import { executeAgentTurn, prepareQueuedAgentTurn } from '../agent.ts';
import { RUN_JOURNAL_FILE, RunJournal } from '../run-journal.ts';

/**
 * The first two entries of argv are the runtime and this script, so the caller's arguments start
 * at index 2.
 */
const [userDataPath = '', taskId = ''] = process.argv.slice(2);
const secrets = createSecretStore(randomBytes(SECRET_KEY_BYTES));
const store = new VeskStore({ userDataPath, documentsPath: userDataPath, secrets });
const runJournal = new RunJournal(join(userDataPath, RUN_JOURNAL_FILE));
const changes = new ChangeControl(userDataPath);
// All three must be ready before the turn is prepared: the store supplies the queued turn, and the
// journal throws until it is initialised.
await Promise.all([store.initialize(), runJournal.initialize(), changes.initialize()]);

const prepared = await prepareQueuedAgentTurn(store, taskId);
await executeAgentTurn(store, prepared, new AbortController().signal, (event) => runJournal.appendEvent(event), {
  runJournal,
  beginChangeSet: (paths) => changes.begin(prepared.workspacePath, paths),
  finalizeChangeSet(capture) {
    // SIGKILL can't be caught, so no finally block, rollback or journal close follows. The change
    // set stays begun but not finalised, and a snapshot task that the journal still holds in
    // memory is lost.
    process.kill(process.pid, 'SIGKILL');
    return changes.finalize(capture);
  },
  rollbackChangeSet: (capture) => changes.rollback(capture),
  abortChangeSet: (capture) => changes.abort(capture),
});

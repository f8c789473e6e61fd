// Every request of the bridge, with arguments that the application's own page never sends.

import { expect, test } from 'vitest';
import { messages, type Requests, requests } from '../../contracts/bridge.ts';
import { isRecord } from '../../contracts/values.ts';
import { startLocalSites } from '../../main/testing/local-sites.ts';
import { doJob, settledTasks, workingModel } from '../drills/field-work.ts';
import { filesHolding, stateFiles } from '../drills/state-files.ts';
import { launchApp, type TestApp } from '../harness/app.ts';

/** Stands for a real task. */
const TASK = '<task>';
/** These would take the task away from the requests after them. */
const CLOSING = ['setTaskArchived', 'deleteTask'];
/** These read no arguments, and each call starts programs. */
const COSTLY = ['inspectAnalysisRuntime', 'inspectAgentReach'];
/**
 * Travels as this short mark and becomes 30,000 characters only in the page, which keeps the
 * batches small.
 */
const HUGE = '<huge>';
/**
 * A member name that no sound argument has, so finding it in a state file means an unknown member
 * was stored.
 */
const SMUGGLED = 'smuggled';
/** On a prototype, `archivedAt` would keep every task from running. */
const POISON = { [SMUGGLED]: true, archivedAt: '2020-01-01T00:00:00.000Z' };
/**
 * The computed `['__proto__']` makes an own member instead of setting the prototype, so
 * `JSON.stringify` writes it out. The number is huge but finite, because JSON would turn Infinity
 * into null.
 */
const HOSTILE_VALUES: unknown[] = [
  null,
  -1e308,
  HUGE,
  '__proto__',
  [[null], POISON],
  { ['__proto__']: POISON, constructor: { prototype: POISON }, toString: 0, length: 1e9, [SMUGGLED]: true },
];

/** Sound arguments of the requests that store something; each member is spoilt in turn. */
function soundArguments({ workspace, model }: TestApp): { [Name in keyof Requests]?: Parameters<Requests[Name]> } {
  const attachments = [{ id: 'a', name: 'a.txt', path: 'a.txt', kind: 'document', size: 1, sizeLabel: '1 B' } as const];
  // A start in 2090 lies far beyond the test, so a stored automation that keeps this schedule does
  // not fall due meanwhile.
  const schedule = {
    type: 'rrule',
    startsAt: '2090-01-07T01:00:00.000Z',
    rrule: 'FREQ=DAILY',
    timezone: 'UTC',
  } as const;
  // Each entry is a whole argument list. `spoilt` therefore replaces entire arguments as well as
  // members deep inside them, while everything around the replaced one stays valid.
  return {
    queueFollowUp: [{ taskId: TASK, prompt: '你好', attachments, manualOnly: true }],
    startRun: [{ taskId: TASK, prompt: '你好', attachments }],
    updateTaskControl: [
      {
        taskId: TASK,
        goal: { objective: '增产', status: 'active' },
        plan: { steps: [{ title: '取样', status: 'pending' }] },
      },
    ],
    updateTaskPreferences: [{ taskId: TASK, preferences: { verbosity: 'low', contextBudgetTokens: 9_000 } }],
    renameWorkspace: [{ path: workspace, name: '黑土' }],
    saveSettings: [
      { workspacePath: workspace, professionalProfile: '通用模式', shortcutOverrides: {}, pythonPath: '' },
    ],
    saveProvider: [{ ...model.providerInput(), id: 'second', activate: false }],
    saveAutomation: [
      {
        name: '巡检',
        prompt: '你好',
        destination: 'new-task',
        projects: [{ name: '黑土', path: workspace }],
        schedule,
      },
    ],
    saveMcpServer: [
      { name: '气象站', transport: 'stdio', command: 'no-such-program', args: ['a'], environment: { A: 'a' } },
    ],
    saveResearchRecord: [
      JSON.parse('{ "id": "a", "title": "黑土", "authors": ["林"], "year": 2020, "sources": ["crossref"] }'),
    ],
    writeWorkspaceText: ['b.txt', '内容', TASK],
  };
}

/** The value with one member, at any depth, replaced. */
function* spoilt(value: unknown, hostile: unknown): Generator {
  // Ends the recursion: a plain value has no members, so it yields nothing itself and is only
  // replaced by its parent.
  if (!Array.isArray(value) && !isRecord(value)) return;
  for (const [key, member] of Object.entries(value)) {
    // For `[{ a: 1 }]` and null this gives null, then `{ a: null }` from the recursion, so the
    // results are `[null]` and `[{ a: null }]`.
    for (const replacement of [hostile, ...spoilt(member, hostile)]) {
      // Copies before replacing, so the sound value stays whole for the next variant.
      yield Object.assign(Array.isArray(value) ? [...value] : { ...value }, { [key]: replacement });
    }
  }
}

const FIELDS = [
  'prompt',
  'attachments',
  'messageId',
  'messageIds',
  'changeIds',
  'path',
  'paths',
  'runId',
  'mode',
  'cols',
];

/**
 * Four argument lists for each of the six values, 24 in all. `taskId` comes last in the object and
 * stays real, so a request can find its task and go on to read the hostile members.
 */
const BLIND_ARGUMENTS = HOSTILE_VALUES.flatMap((hostile) => [
  [hostile, hostile, hostile],
  [TASK, hostile],
  [hostile, TASK],
  [{ ...Object.fromEntries(FIELDS.map((field) => [field, hostile])), taskId: TASK }],
]);

/** Runs in the page. The calls travel as text, since only a parser makes `__proto__` a member. */
async function sendCalls([text, taskMark, hugeMark]: string[]): Promise<void> {
  // Playwright sends this function to the page as source text, so it cannot see the constants of
  // the module. The marks arrive as arguments for that reason.
  const bridge = Reflect.get(window, 'quillfen');
  // Each send works on a task of its own, so it does not depend on what earlier sends did to
  // theirs.
  const { id: taskId } = await bridge.createTask();
  const values = new Map([
    [taskMark, taskId],
    [hugeMark, 'x'.repeat(30_000)],
  ]);
  // The reviver swaps a value only when it equals a mark as a whole, and leaves member names
  // alone.
  const batches: [name: string, lists: unknown[][]][] = JSON.parse(
    text ?? '',
    (_, value) => values.get(value) ?? value,
  );
  for (const [name, lists] of batches) {
    // Refusing is as good as answering.
    const answered = Promise.allSettled(lists.map((args) => bridge[name]?.(...args)));
    // Only silence fails the test. If the answers win, the later rejection is already handled by
    // `Promise.race` and causes no unhandled error.
    const overdue = new Promise((_, reject) => setTimeout(reject, 60_000, new Error(`${name} got no answer.`)));
    await Promise.race([answered, overdue]);
    // Ends a run that one of the calls may have started, so the requests after it do not meet a
    // busy task.
    if (name === 'startRun') await bridge.stopRun({ taskId });
  }
}

test('no request ends main, stays unanswered or stores what the next start would have to repair', async () => {
  const sites = await startLocalSites({});
  const app = await launchApp({ script: () => '好的。', files: { 'a.txt': 'a' }, setup: { sitesPort: sites.port } });
  const send = (batches: unknown[]) => app.page.evaluate(sendCalls, [JSON.stringify(batches), TASK, HUGE]);
  const names = [...Object.keys(requests), ...Object.keys(messages)];
  // The closing requests are filtered out and appended again at the end, while the costly ones are
  // dropped.
  await send(
    [...names.filter((name) => ![...CLOSING, ...COSTLY].includes(name)), ...CLOSING].map((name) => [
      name,
      BLIND_ARGUMENTS,
    ]),
  );
  for (const [name, sound] of Object.entries(soundArguments(app))) {
    // Each spoilt list is its own batch, so the calls run one after another instead of all at
    // once.
    await send(HOSTILE_VALUES.flatMap((hostile) => [...spoilt(sound, hostile)].map((args) => [name, [args]])));
  }
  // Runs still going would change the task records between the two snapshots.
  await settledTasks(app);
  const lists = async () => {
    const { tasks, settings } = await app.call('bootstrap');
    // Gives a missing history the same form as an empty one, so that difference alone does not
    // fail the comparison.
    const records = tasks.map(({ contextCompactionHistory = [], ...task }) => ({ ...task, contextCompactionHistory }));
    return [records, settings, await app.call('listAutomations'), await app.call('listResearchLibrary')];
  };
  const before = await lists();
  // The quotes limit the search to a whole JSON name or string.
  expect(filesHolding(app.userData, `"${SMUGGLED}"`, stateFiles(app.userData))).toEqual([]);
  app.model.answerWith(workingModel);
  // Ordinary work must still succeed after all the calls. The task is deleted again because
  // `before` was taken without it.
  const { id, status } = await doJob(app, 'afterwards');
  expect(status).toBe('completed');
  await app.call('deleteTask', id);

  await app.restart();
  expect((await app.call('bootstrap')).dataRecovery.mode).toBe('normal');
  // Equal lists after the restart show that loading neither dropped nor altered a stored record.
  expect(await lists()).toEqual(before);
}, 240_000);

/*
 * Exercises what the store learns from its runs: daily reliability counters, and a playbook of
 * recoveries that tasks share. Most tests go through a real test store, so recording, selecting
 * and reopening are checked together, while the load-time cleaning and the splitting into terms
 * are called directly. The playbook tests start from one entry that two tasks have verified, and
 * then change it by further verifications and reported outcomes.
 */
import { describe, expect, test } from 'vitest';
import { openTestStore } from '../../testing/test-store.ts';
import { type PlaybookOutcome, playbookContextTerms } from '../store.ts';
import { DAY_MS, now } from '../stored-values.ts';
import { readPlaybook } from './read-playbook.ts';
import { normalizedAgentReliabilitySnapshot } from './reliability.ts';

describe('reliability counters', () => {
  const event = { stage: 'audit', category: 'other', outcome: 'blocked' } as const;
  const date = now().slice(0, 10);

  test('count by day and platform, within the window', async () => {
    const { store, reopen } = await openTestStore({ platform: 'win32' });
    const at = `${date}T00:00:00.000Z`;
    // Both events are sent off at once, and the count of 2 below shows that neither overwrites the
    // other.
    await Promise.all([
      store.recordAgentReliabilityEvent({ ...event, at }),
      store.recordAgentReliabilityEvent({ ...event, at }),
    ]);
    // At 100 days old this falls outside the 90 days that are kept, so no entry for it appears in
    // the result.
    await store.recordAgentReliabilityEvent({ ...event, at: new Date(Date.now() - 100 * DAY_MS).toISOString() });
    await expect(store.recordAgentReliabilityEvent({ ...event, stage: 'x' as never })).rejects.toThrow('分类无效');
    // A platform without a counter of its own is filed under `other`, apart from the win32 entry
    // of the same date.
    const elsewhere = await reopen({ platform: 'freebsd' });
    expect((await elsewhere.recordAgentReliabilityEvent({ ...event, at })).days).toEqual([
      { date, platform: 'win32', counts: { 'audit:other:blocked': 2 } },
      { date, platform: 'other', counts: { 'audit:other:blocked': 1 } },
    ]);
  });

  test('lose at load what is not a count of a known event', () => {
    // The first count is cut to 1,000,000, the second is dropped as a fraction, and the third for
    // its unknown stage.
    const counts = { 'audit:other:blocked': 5_000_000, 'audit:other:failed': 2.5, 'x:other:failed': 1 };
    // The second day goes because there is no month 13, the third because a zero leaves it without
    // counts.
    const days = [
      { date, counts },
      { date: '2999-13-01', counts },
      { date, counts: { 'audit:other:failed': 0 } },
    ];
    // The counts are compared as JSON text, since `toMatchObject` would overlook a surplus key.
    expect(normalizedAgentReliabilitySnapshot({ retentionDays: 30, days })).toMatchObject({
      retentionDays: 90,
      days: [{ counts: expect.toSatisfy((kept) => JSON.stringify(kept) === '{"audit:other:blocked":1000000}') }],
    });
  });
});

describe('the playbook', () => {
  const environment = { policyVersion: 2, toolsetFingerprint: 'tools', platform: 'linux', providerModel: 'p:m' };
  const recovery = {
    category: 'timeout',
    failedTool: 'run',
    recoveryTool: 'read',
    lesson: '教训',
    evidence: '证据',
  } as const;

  async function openPlaybook() {
    const { store, reopen } = await openTestStore();
    const taskIds = store.liveTasks().map(({ id }) => id);
    const verify = (task: number, changes = {}) =>
      store.recordVerifiedAgentLesson(taskIds[task]!, { ...recovery, environment, ...changes });
    const select = (changes = {}) =>
      store.selectVerifiedAgentPlaybook({ ...environment, categories: ['timeout'], taskText: '', ...changes });
    await verify(0);
    // Tool names differ only in case here, so both reports fall on one lesson of the task.
    expect((await verify(0, { failedTool: 'RUN' })).verifiedAgentLessons).toMatchObject([{ occurrences: 2 }]);
    // Two verifications by the same task don't activate the entry; it takes a second task.
    expect(select()).toEqual([]);
    await verify(1);
    const lessonId = select()[0]!.id;
    const report = (runId: string, outcome: PlaybookOutcome) =>
      store.recordVerifiedAgentPlaybookOutcome({ taskId: 't', runId, lessonId, outcome, evidence: '' });
    return { store, reopen, verify, select, report, lessonId };
  }

  test('selects an entry that two tasks verified, for its own runtime, by relevance', async () => {
    const { store, reopen, select, lessonId } = await openPlaybook();
    // No outcomes give a rate of 2/4 and two of four tasks a confidence of 0.5, so the utility is
    // 0.75 × 0.5 + 0.25 × 0.5 = 0.5.
    expect(select()).toMatchObject([{ utilityScore: 0.5, relevanceScore: 0.725, occurrences: 3 }]);
    // Another provider model costs 0.05 of relevance but doesn't exclude the entry, unlike the
    // three mismatches further down.
    expect(select({ providerModel: 'other' })[0]?.relevanceScore).toBe(0.675);
    const related = select({ taskText: '设计长期施肥' })[0];
    expect([related?.relevanceScore, related?.selectionReasons.at(-1)]).toEqual([0.758, '任务语义重合 5 项']);
    for (const other of [{ toolsetFingerprint: 'x' }, { platform: 'x' }, { categories: ['approval'] }]) {
      expect(select(other)).toEqual([]);
    }
    // Run `a` is recorded twice but counted once, hence two selections.
    for (const runId of ['a', 'a', 'b']) await store.recordVerifiedAgentPlaybookSelection('t', runId, [lessonId]);
    expect(store.verifiedAgentPlaybook()).toMatchObject([{ selectionCount: 2 }]);
    expect((await reopen()).verifiedAgentPlaybook()).toEqual(store.verifiedAgentPlaybook());
  });

  test('suspends an entry that fails twice, until one of those runs succeeds after all', async () => {
    const { select, report } = await openPlaybook();
    await report('a', 'failure');
    // A repeated report of the same run isn't a second failure; suspension needs another run.
    expect(await report('a', 'failure')).toMatchObject({ status: 'active', applicationFailures: 1 });
    expect(await report('b', 'failure')).toMatchObject({
      status: 'suspended',
      lastRollbackReason: '连续 2 次应用失败，自动回退。',
    });
    expect(select()).toEqual([]);
    // Correcting run `b` takes its failure back, leaving the one of run `a` and lifting the
    // suspension.
    const lifted = await report('b', 'success');
    expect(lifted).toMatchObject({ status: 'active', rollbackCount: 0, revisionHistory: [], applicationFailures: 1 });
    // A run's success is final: a later failure of the same run changes nothing.
    expect(await report('b', 'failure')).toEqual(lifted);
  });

  test('makes a new text prove itself, and rolls back to the old one when it fails', async () => {
    const { verify, select, report } = await openPlaybook();
    // The new wording starts a revision that only one task has verified, so nothing can be
    // selected and an outcome has no active entry to count for.
    await verify(2, { lesson: '新教训' });
    expect([select(), await report('a', 'failure')]).toEqual([[], undefined]);
    await verify(3, { lesson: '新教训' });
    expect(select()).toMatchObject([{ revision: 2, lesson: '新教训' }]);
    await report('a', 'failure');
    // Revision 1 returns from the history, and the failed revision 2 takes its place there as
    // suspended.
    expect(await report('b', 'failure')).toMatchObject({
      status: 'active',
      revision: 1,
      lesson: '教训',
      recentApplications: [],
      revisionHistory: [{ revision: 2, status: 'suspended' }],
    });
  });

  test('derives the status at load, and drops expired entries', () => {
    // The stored statuses are wrong on purpose. Trimming leaves the first entry one distinct task,
    // too few to be active, while the second has three.
    const stored = [
      { ...recovery, status: 'active', validationTaskIds: ['a', ' a '] },
      { ...recovery, status: 'candidate', validationTaskIds: ['a', 'b', 'c'] },
      { ...recovery, expiresAt: '2020-01-01T00:00:00.000Z' },
    ].map((entry) => ({ ...entry, firstVerifiedAt: '2026-01-01T00:00:00.000Z' }));
    expect(readPlaybook(stored)).toMatchObject([
      { status: 'candidate', utilityScore: 0.438, toolsetFingerprint: 'legacy' },
      { status: 'active', occurrences: 3 },
    ]);
  });

  test('cuts long runs of Chinese into tokens and pairs', () => {
    const terms = playbookContextTerms('Ｄata/v1.csv a 一二三四五六七八九十甲乙丙丁戊己庚辛壬癸');
    // One file name, then 16 characters as a run with 15 pairs, then the remaining 4 as a run with
    // 3 pairs. The lone `a` is too short, and no pair crosses the cut.
    expect(terms).toHaveLength(1 + 16 + 4);
    expect([terms[0], ...terms.slice(-4)]).toEqual(['data/v1.csv', '庚辛壬癸', '庚辛', '辛壬', '壬癸']);
  });
});

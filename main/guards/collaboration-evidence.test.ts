/*
 * Checks the path from a sub-task summary to a bounded answer. One table pins the keys that a
 * summary yields; another builds an audit from such summaries, reads its eligibility and passes
 * the same text through the boundary function. An eligible audit leaves the text alone, the others
 * get its claims replaced.
 */
import { expect, test } from 'vitest';
import {
  auditCollaborationEvidence,
  enforceCollaborationConsensusBoundaries,
  extractCollaborationEvidenceKeys,
} from './collaboration-evidence.ts';

/**
 * The failed task cites a source of its own, so counting it would raise completedTasks above the
 * number of summaries.
 */
const auditOf = (...summaries: string[]) =>
  auditCollaborationEvidence([
    ...summaries.map((summary, index) => ({ taskId: `t${index}`, role: '', status: 'completed' as const, summary })),
    { taskId: 'failed', role: '', status: 'failed', summary: 'PMID: 99999999' },
  ]);

test.each([
  ['http://A.cn/a/ 与（https://a.cn/a?x=1#y）', ['url:a.cn/a']],
  ['doi:10.1000/ABC，https://doi.org/10.1000/abc。', ['doi:10.1000/abc']],
  [
    'arXiv:2101.01234v2 PMID: 12345678 D:\\data\\Soil.CSV:12',
    ['arxiv:2101.01234', 'file:d:/data/soil.csv', 'pmid:12345678'],
  ],
  ['（a.csv）和（b.tiff）', ['file:a.csv', 'file:b.tiff']],
])('the keys of %s', (summary, keys) => {
  expect(extractCollaborationEvidenceKeys(summary)).toEqual(keys);
});

test.each([
  [['https://a.cn/a', 'https://a.cn/b'], true],
  [['https://a.cn/a'], false],
  [['https://a.cn/a', '没有来源'], false],
  [['https://a.cn/a的要点', 'https://a.cn/a指出'], false],
  [['https://a.cn/a', 'https://a.cn/b 仍有冲突'], false],
])('%j allow a consensus: %s', (summaries, eligible) => {
  const audit = auditOf(...summaries);
  // Two claims separated by a space become one boundary sentence; the words before and after them
  // stay.
  const text = '综上，多个子任务一致认为施肥有效。 各专家形成共识！其余不变。';
  expect(audit).toMatchObject({ consensusEligible: eligible, completedTasks: summaries.length });
  expect(enforceCollaborationConsensusBoundaries(text, audit)).toBe(
    eligible
      ? text
      : '综上，协作摘要存在共享来源、来源缺失或未解决冲突，不能作为独立共识；相关结论仅按已核验的原始证据强度陈述。其余不变。',
  );
});

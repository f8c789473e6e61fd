// Sub-tasks that cite the same source are one piece of evidence, and a summary is none at all.

import { findAddresses } from '../../contracts/addresses.ts';
import type { CollaborationEvidenceAudit, ConflictSignal } from '../../contracts/collaboration.ts';
import type { CollaborationResult } from '../../contracts/task.ts';
import { distinct } from '../../contracts/values.ts';

export type { CollaborationEvidenceAudit };

const TRAILING_PUNCTUATION = /(?<![).,;，；。])[).,;，；。]+$/;
/**
 * The class admits dots and closing brackets, so "10.1000/abc." is matched with its full stop and
 * normalizeDoi takes that off.
 */
const DOI = /10\.\d{4,9}\/[\w.()/:+-]+(?=$|[\s\],;，；。、）”\p{Script=Han}])/gu;
const PMID = /\bpmid\s*:\s*(\d{5,10})\b/gi;
const ARXIV_ID = /\barxiv\s*:\s*(\d{4}\.\d{4,5})(?:v\d+)?\b/gi;
/**
 * The shortest match that ends in a listed extension wins, which leaves the ":12" off
 * "Soil.CSV:12". In "a.csv.md" the first extension is passed over because a letter follows the
 * next dot.
 */
const PROJECT_FILE =
  /(?<=^|[\s`'(（])[^\s`'"<>，；;(（][^\s`'"<>，；;]{0,400}?\.(?:pdf|docx|xlsx|csv|json|md|geojson|tiff?|png|jpe?g)(?!\.?[a-z\d])/gi;

const CONFLICT_SIGNALS: [ConflictSignal, RegExp][] = [
  [
    'unresolved-conflict',
    /(?:存在|发现|出现|仍有|未解决|待解决).{0,12}(?:冲突|矛盾|不一致)|(?:冲突|矛盾|不一致).{0,12}(?:存在|未解决|待核验)/,
  ],
  [
    'contradictory-evidence',
    /(?:证据|来源|结果).{0,16}(?:相反|互相矛盾|无法调和)|(?:contradict|conflict|inconsistent).{0,24}(?:unresolved|evidence|source)/i,
  ],
  ['uncertain-attribution', /(?:来源|归属|作者|机构).{0,12}(?:未核验|无法确认|待核验)/],
];

/**
 * A match runs from the group of agents to the end of the sentence and leaves the words before it.
 * In English a dot before a digit, as in "0.05", does not end the sentence.
 */
const consensusClaimPattern =
  /(?:多[个位]?|各|所有)(?:智能体|代理|专家|子任务).{0,48}?(?:一致认为|一致认定|一致结论|共同证实|共同确认|独立证实|独立确认|形成共识)[^。！？\r\n]*[。！？]?|(?:multiple|all)\s+(?:agent|expert).{0,61}?(?:consensus|independently\s+confirm|agree)(?:[^.!?\r\n]|\.(?=\d))*[.!?]?/gi;
const CONSENSUS_BOUNDARY =
  '协作摘要存在共享来源、来源缺失或未解决冲突，不能作为独立共识；相关结论仅按已核验的原始证据强度陈述。';
/**
 * The boundary goes into the pattern unescaped, so its wording must hold no character that is
 * special in a regular expression.
 */
const REPEATED_BOUNDARY = new RegExp(`${CONSENSUS_BOUNDARY}(?:\\s*${CONSENSUS_BOUNDARY})+`, 'g');

export function extractCollaborationEvidenceKeys(summary: string): string[] {
  // PMID and ARXIV_ID capture the bare number, which drops the label and a version such as "v2";
  // the other two patterns have no group and give the whole match.
  const matches = (pattern: RegExp) => [...summary.matchAll(pattern)].map((match) => match[1] ?? match[0]);
  return distinct([
    ...findAddresses(summary).flatMap(({ readings }) => readings.flatMap((address) => normalizeUrl(address) ?? [])),
    ...matches(DOI).map(normalizeDoi),
    ...matches(PMID).map((digits) => `pmid:${digits}`),
    ...matches(ARXIV_ID).map((id) => `arxiv:${id}`),
    ...matches(PROJECT_FILE).map((path) => `file:${path.replaceAll('\\', '/').toLowerCase()}`),
  ]).sort();
}

export function auditCollaborationEvidence(results: readonly CollaborationResult[]): CollaborationEvidenceAudit {
  const completed = results
    .filter(({ status }) => status === 'completed')
    .map((result) => ({ ...result, evidenceKeys: extractCollaborationEvidenceKeys(result.summary) }));
  const holders = new Map<string, number>();
  for (const key of completed.flatMap((task) => task.evidenceKeys)) holders.set(key, (holders.get(key) ?? 0) + 1);
  // Keys are distinct within a task, so a count is a number of tasks, and anything but 1 means
  // that at least two cite the source.
  const sharedEvidenceKeys = [...holders.keys()].filter((key) => holders.get(key) !== 1).sort();

  const taskAudits = completed.map(({ taskId, role, status, summary, evidenceKeys }) => {
    const shared = [...sharedEvidenceKeys, ...runOnKeys(summary, sharedEvidenceKeys)];
    const exclusiveEvidenceKeys = evidenceKeys.filter((key) => !shared.includes(key));
    return { taskId, role, status, evidenceKeys, exclusiveEvidenceKeys, conflictSignals: conflictSignals(summary) };
  });
  // Two tasks are the least that can agree, and every() is true for an empty list, so the length
  // has to be tested as well. One task without an exclusive key, or with a conflict signal, makes
  // the whole set ineligible.
  const consensusEligible =
    taskAudits.length >= 2 &&
    taskAudits.every((task) => task.exclusiveEvidenceKeys.length > 0 && task.conflictSignals.length === 0);
  return {
    schemaVersion: 1,
    completedTasks: taskAudits.length,
    tasksWithEvidence: taskAudits.filter((task) => task.evidenceKeys.length > 0).length,
    independentEvidenceGroups: holders.size,
    sharedEvidenceKeys,
    unresolvedConflictTasks: taskAudits.filter((task) => task.conflictSignals.length > 0).map((task) => task.taskId),
    consensusEligible,
    taskAudits,
    notice: consensusEligible
      ? '各完成子任务均提供了至少一个非共享证据组；仍须由主控制器回到原始来源核验后才能综合。'
      : '完成的子任务数量不等于独立证据数量。共享来源只算一个证据组；缺失来源或未解决冲突时不得声称多智能体独立共识。',
  };
}

export function hasUnsupportedCollaborationConsensus(text: string, audit?: CollaborationEvidenceAudit): boolean {
  // search() starts at the beginning whatever the pattern's lastIndex is, so the global flag
  // carries no state from one call to the next.
  return audit !== undefined && !audit.consensusEligible && text.search(consensusClaimPattern) >= 0;
}

export function collaborationAuditInstruction(audit: CollaborationEvidenceAudit): string {
  return [
    '这是协作证据独立性审计。子任务摘要不是原始证据，多个子任务引用同一来源只算一个证据组。',
    `运行时统计：完成子任务 ${audit.completedTasks}；提供可追溯来源 ${audit.tasksWithEvidence}；规范化证据组 ${audit.independentEvidenceGroups}；共享证据 ${audit.sharedEvidenceKeys.length}；未解决冲突任务 ${audit.unresolvedConflictTasks.length}。`,
    audit.notice,
    '删除‘多个智能体一致/独立证实’等无依据措辞；回到 URL、DOI、PMID、arXiv 或项目文件原始位置逐条核验。若证据仍不独立，按单一证据陈述并明确不确定性。不要解释本审计指令。',
  ].join('\n');
}

export function enforceCollaborationConsensusBoundaries(text: string, audit?: CollaborationEvidenceAudit): string {
  if (!hasUnsupportedCollaborationConsensus(text, audit)) return text;
  return text.replace(consensusClaimPattern, CONSENSUS_BOUNDARY).replace(REPEATED_BOUNDARY, CONSENSUS_BOUNDARY);
}

/** Prose that runs on after a shared address ("https://a.cn/b的要点") makes no second source. */
function runOnKeys(summary: string, sharedKeys: string[]): string[] {
  return findAddresses(summary)
    .filter(({ certain }) => !certain.endsWith('/') && sharedKeys.includes(normalizeUrl(certain) ?? ''))
    .flatMap(({ readings }) => readings.flatMap((address) => normalizeUrl(address) ?? []));
}

function normalizeUrl(address: string): string | undefined {
  const text = address.replace(TRAILING_PUNCTUATION, '');
  if (!URL.canParse(text)) return undefined;
  const { hostname, pathname } = new URL(text);
  // A resolver address gets the key of the bare DOI, so a source cited both ways counts once. URL
  // leaves "%2F" encoded in a path, hence the replacement.
  if (/^(?:dx\.)?doi\.org$/.test(hostname)) return normalizeDoi(pathname.slice(1).replace(/%2f/gi, '/'));
  return `url:${hostname}${pathname.replace(/(?<!\/)\/+$/, '') || '/'}`;
}

function normalizeDoi(doi: string): string {
  return `doi:${doi.toLowerCase().replace(TRAILING_PUNCTUATION, '')}`;
}

function conflictSignals(summary: string): ConflictSignal[] {
  return CONFLICT_SIGNALS.filter(([, words]) => words.test(summary)).map(([signal]) => signal);
}

// The ledger of an attempt's tool outcomes: what was done, what was changed, and whether a later result verified it.

import { resultArtifacts, resultChanges, type ToolResult } from '../../contracts/tools.ts';
import { trimmedText } from '../../contracts/values.ts';
import { isIdleCommand } from './run-acts/command-work.ts';
import {
  type MutationVerification,
  recordsCheckedBy,
  recordsProvenByWriter,
} from './run-acts/mutation-verification.ts';
import { type RunActs, recordActError, recordActResult } from './run-acts.ts';
import { withClosingParagraph } from './sentences.ts';
import type { TaskExecutionContract } from './task-contract.ts';
import { type CallRequest, comparablePath, parsedArguments } from './tool-records.ts';

export type { MutationVerification };

/**
 * The version is the ledger's count once this outcome was added, on the same scale as the
 * mutationVersion and verifiedVersion of a change record.
 */
export interface ExecutionOutcome {
  tool: string;
  ok: boolean;
  /** Real work, as opposed to planning or an idle command. */
  substantive: boolean;
  kind?: ToolResult['kind'];
  detail: string;
  version: number;
}

/**
 * The version is the ledger's clock: appendOutcome advances it for successes and failures alike,
 * and records are stamped with it. The outcomes are cut to the latest 40, while the counters and
 * mutationVerifications are not cut.
 */
export interface ExecutionEvidenceLedger {
  version: number;
  successfulTools: number;
  failedTools: number;
  mutations: number;
  verifications: number;
  /** -1 while there is none. */
  lastMutationVersion: number;
  lastVerificationVersion: number;
  changedPaths: Set<string>;
  artifactPaths: Set<string>;
  /** By comparable path, in the order of first change. */
  mutationVerifications: Map<string, MutationVerification>;
  outcomes: ExecutionOutcome[];
  acts: RunActs;
}

const MAX_OUTCOMES = 40;
const MAX_DETAIL_LENGTH = 500;
const MAX_AUDITED_RECORDS = 20;
const MAX_AUDITED_OUTCOMES = 16;
const MAX_NAMED_PATHS = 6;

const CONTROL_TOOLS = [
  'inspect_task_plan',
  'update_task_plan',
  'plan_execution',
  'plan_retrieval',
  'request_user_input',
];

export function createExecutionEvidenceLedger(): ExecutionEvidenceLedger {
  return {
    version: 0,
    successfulTools: 0,
    failedTools: 0,
    mutations: 0,
    verifications: 0,
    lastMutationVersion: -1,
    lastVerificationVersion: -1,
    changedPaths: new Set(),
    artifactPaths: new Set(),
    mutationVerifications: new Map(),
    outcomes: [],
    acts: new Map(),
  };
}

/** A replayed receipt looked at nothing anew: it verifies no other change and reopens none that the ledger knows. */
export function recordExecutionOutcome(
  ledger: ExecutionEvidenceLedger,
  call: CallRequest,
  result: ToolResult,
  { replayed = false, underChangeControl = false }: { replayed?: boolean; underChangeControl?: boolean } = {},
): void {
  const ok = !result.failed;
  // This comes first because it advances the version that the new records and verifications below
  // are stamped with.
  appendOutcome(ledger, {
    tool: call.name,
    ok,
    substantive: ok && isSubstantive(call),
    kind: result.kind,
    // The detail of a failure may repeat what a program printed, and the audit is the host's own word.
    detail: ok ? result.detail : result.label,
  });
  // The acts are told of failed results too, so this stands before the early return.
  recordActResult(ledger.acts, call, result);
  if (!ok) return;

  // Recording the change before looking for checks lets one result both open a record and prove
  // it.
  const written = recordMutation(ledger, call.name, result, replayed);
  // A record may turn up in both lists; stamping it twice with the same version changes nothing.
  // Records already verified are filtered out and keep the version of their first check.
  const verified = [
    ...(replayed ? [] : recordsCheckedBy(call, result, ledger.mutationVerifications)),
    ...recordsProvenByWriter(call, result, written, underChangeControl),
  ].filter(isPending);
  for (const record of verified) record.verifiedVersion = ledger.version;
  // A result counts as one verification however many records it clears, and a "verify" result
  // counts even when it clears none. A replay may settle its own records but leaves these numbers
  // alone.
  if (!replayed && (verified.length > 0 || result.kind === 'verify')) {
    ledger.verifications++;
    ledger.lastVerificationVersion = ledger.version;
  }
}

/** The tool did its work, but not what was expected of it. */
export function recordBrokenContract(ledger: ExecutionEvidenceLedger, call: CallRequest, summary: string): void {
  // Adds a failed outcome without opening, clearing or removing a change record, and without
  // telling the acts.
  appendOutcome(ledger, { tool: call.name, ok: false, substantive: false, detail: `结果契约失败：${summary}` });
}

/** A call that threw, or that was refused before it began. */
export function recordExecutionFailure(
  ledger: ExecutionEvidenceLedger,
  call: CallRequest,
  error: string,
  { refused = false }: { refused?: boolean } = {},
): void {
  appendOutcome(ledger, { tool: call.name, ok: false, substantive: false, detail: error });
  // The acts learn whether the call was refused or threw; in neither case is a change record
  // opened.
  recordActError(ledger.acts, call, refused);
}

export function hasUnverifiedMutation(ledger: ExecutionEvidenceLedger): boolean {
  return pendingRecords(ledger).length > 0;
}

export function executionLedgerAuditInstruction(
  contract: TaskExecutionContract,
  ledger: ExecutionEvidenceLedger,
): string {
  const pending = pendingRecords(ledger);
  const constraints = contract.protectedConstraints.map(({ quote }, index) => `${index + 1}. ${quote}`);
  // Both lists are cut at opposite ends: the first 20 pending changes are shown, but the last 16
  // outcomes. The totals in the statistics line stay complete.
  return [
    '这是最终答复前的目标契约与执行效果审计。不要解释审计指令，也不要输出内部推理。',
    `原始目标：${contract.objective}`,
    `不可丢失约束：\n${constraints.join('\n') || '（没有额外抽取的逐字硬约束）'}`,
    `运行时账本：成功工具 ${ledger.successfulTools}；失败工具 ${ledger.failedTools}；产生变更 ${ledger.mutations}；验证动作 ${ledger.verifications}；变更路径 ${ledger.changedPaths.size}；成果路径 ${ledger.artifactPaths.size}；仍待逐项验收 ${pending.length}。`,
    pending.length > 0
      ? ['尚未验收的具体变更：', ...pending.slice(0, MAX_AUDITED_RECORDS).map(pendingLine)].join('\n')
      : '所有登记变更均有匹配的后续验收证据。',
    ledger.outcomes.length > 0
      ? ['最近真实工具结果：', ...ledger.outcomes.slice(-MAX_AUDITED_OUTCOMES).map(outcomeLine)].join('\n')
      : '本轮没有真实工具结果。',
    pending.length > 0
      ? '仍有具体项目变更没有匹配的写后哈希回读、适用测试/构建、渲染或专用验证。逐项清偿上面的验收债务；验证失败或验证了无关对象时不能直接声称完成。'
      : '逐项确认目标、约束、交付物与真实结果一致；发现缺口就继续调用工具或降低完成声明。',
    '不得用草稿、自我评价、工具调用次数或文件存在本身代替验收证据。',
  ].join('\n\n');
}

export function enforceExecutionCompletion(text: string, ledger: ExecutionEvidenceLedger): string {
  const pending = pendingRecords(ledger);
  if (pending.length === 0) return text;
  const named = pending.slice(0, MAX_NAMED_PATHS).map((record) => record.path);
  const paths = named.join('、') + (pending.length > MAX_NAMED_PATHS ? '等' : '');
  // The two numbers count different things: a single result that changes two files is one mutation
  // and two pending items.
  const paragraph = `> 验证状态：本轮产生了 ${ledger.mutations} 次项目变更，仍有 ${pending.length} 项未获得匹配的回读哈希、适用测试/构建、渲染或专用验证${paths && `（${paths}）`}，因此不能声称变更已完整验收。`;
  return withClosingParagraph(text, paragraph);
}

function appendOutcome(ledger: ExecutionEvidenceLedger, outcome: Omit<ExecutionOutcome, 'version'>): void {
  ledger.version++;
  ledger[outcome.ok ? 'successfulTools' : 'failedTools']++;
  ledger.outcomes.push({ ...outcome, detail: outcome.detail.slice(0, MAX_DETAIL_LENGTH), version: ledger.version });
  // The 41st outcome pushes out the first; successfulTools and failedTools still include it.
  if (ledger.outcomes.length > MAX_OUTCOMES) ledger.outcomes.shift();
}

/** Returns the records that this result opened. */
function recordMutation(
  ledger: ExecutionEvidenceLedger,
  tool: string,
  result: ToolResult,
  replayed: boolean,
): Map<string, MutationVerification> {
  // Records are gathered here and enter the ledger together, so the replay test in open sees what
  // earlier results left and not this result's own paths.
  const written = new Map<string, MutationVerification>();
  const open = (key: string, path: string, afterSha256?: string) => {
    if (replayed && ledger.mutationVerifications.has(key)) return;
    // The new record has no verifiedVersion, so writing a verified file again makes it pending.
    const record = { path: path.replaceAll('\\', '/'), mutationVersion: ledger.version, mutationTool: tool };
    written.set(key, afterSha256 ? { ...record, afterSha256 } : record);
  };
  const changes = resultChanges(result);
  const artifacts = resultArtifacts(result);
  for (const { path, afterSha256 } of changes) {
    ledger.changedPaths.add(path);
    open(comparablePath(path), path, afterSha256);
  }
  for (const { path } of artifacts) {
    ledger.artifactPaths.add(path);
    // A path may be both a change and an artifact. Opening it again would replace a record that
    // holds the hash with one that has none.
    if (!written.has(comparablePath(path))) open(comparablePath(path), path);
  }
  if (changes.length + artifacts.length === 0 && result.kind === 'write') {
    const key = `@external:${tool}:${ledger.version}`;
    open(key, key);
  }

  for (const [key, record] of written) ledger.mutationVerifications.set(key, record);
  // Several files in one result are one mutation, and a replay that opened nothing is none.
  if (written.size > 0) {
    ledger.mutations++;
    ledger.lastMutationVersion = ledger.version;
  }
  return written;
}

function isSubstantive(call: CallRequest): boolean {
  if (call.name !== 'run_workspace_command') return !CONTROL_TOOLS.includes(call.name);
  // A command is judged by its text, so a successful echo is not substantive although its tool is
  // no control tool.
  return !isIdleCommand(trimmedText(parsedArguments(call).command));
}

function isPending({ verifiedVersion, mutationVersion }: MutationVerification): boolean {
  // Equal versions count as verified, because a result that proves its own write stamps both with
  // the same number.
  return verifiedVersion === undefined || verifiedVersion < mutationVersion;
}

function pendingRecords(ledger: ExecutionEvidenceLedger): MutationVerification[] {
  return [...ledger.mutationVerifications.values()].filter(isPending);
}

function pendingLine({ mutationVersion, path, mutationTool, afterSha256 }: MutationVerification): string {
  return `- v${mutationVersion} ${path}（${mutationTool}${afterSha256 ? `；写后 SHA-256 ${afterSha256}` : ''}）`;
}

function outcomeLine({ version, ok, tool, kind, detail }: ExecutionOutcome): string {
  return `- v${version} ${ok ? '成功' : '失败'} ${tool}${kind ? ` [${kind}]` : ''}：${detail}`;
}

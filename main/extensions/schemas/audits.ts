/*
 * Judges what MCP tools return, in two ways: against a declared schema, and by status fields that
 * report a failure. Both answer with the same kind of audit. One that had nothing to examine
 * counts as passed but not as verified, so `passed` alone doesn't show that a check took place.
 */
import { asText, isRecord } from '../../../contracts/values.ts';

export interface SchemaViolation {
  /** A JSON Pointer into the value, empty for its root. */
  instancePath: string;
  keyword: string;
  message?: string;
}

/**
 * `validate` may be missing although a schema was advertised; `definitionError` can then say why.
 */
export interface McpSchemaContract {
  advertised: boolean;
  validDefinition: boolean;
  schemaBytes: number;
  definitionError?: string;
  /** Answers the first things that are wrong with a value; nothing when it passes. */
  validate?: (value: unknown) => Promise<SchemaViolation[]>;
}

export interface McpSchemaAudit {
  passed: boolean;
  /** There was something to check against. */
  advertised: boolean;
  /** The value was examined and passed. */
  verified: boolean;
  findings: string[];
  summary: string;
}

const MAX_FINDING_CHARS = 1_000;

const failureStates = [
  'failed',
  'failure',
  'error',
  'rejected',
  'denied',
  'cancelled',
  'canceled',
  'aborted',
  'timeout',
  'timed_out',
  'rolled_back',
  'rollback',
];

/**
 * For values that were not examined: it does not block, but claims no verification.
 */
export function skippedAudit(summary: string, advertised = false): McpSchemaAudit {
  return { passed: true, advertised, verified: false, findings: [], summary };
}

function examined(findings: string[], summary: string): McpSchemaAudit {
  const passed = findings.length === 0;
  return { passed, advertised: true, verified: passed, findings, summary };
}

export async function auditMcpSchemaValue(
  contract: McpSchemaContract,
  value: unknown,
  label: string,
): Promise<McpSchemaAudit> {
  if (!contract.advertised) return skippedAudit(`${label}未声明 schema。`);
  // A schema that was declared but can't be used is a failure, not a skipped check.
  if (!contract.validDefinition || !contract.validate) {
    const finding = `${label} schema 无效：${contract.definitionError || '无法编译'}`;
    return examined([finding], finding);
  }
  // A violation at the root shows `/` as its place, and the keyword stands in for a missing
  // message. Each finding is cut on its own, so the joined summary can be longer.
  const findings = (await contract.validate(value)).map(({ instancePath, keyword, message }) =>
    `${label}${instancePath || '/'} ${message || keyword}`.trim().slice(0, MAX_FINDING_CHARS),
  );
  return examined(findings, findings.join('；') || `${label}通过宿主 schema 校验。`);
}

function isFailureState(value: unknown): boolean {
  // `Timed-Out` and `timed out` both become `timed_out` and match the list.
  const word = asText(value).trim().toLowerCase();
  return failureStates.includes(word.replace(/[\s-]+/g, '_'));
}

/** Reads the top-level status fields of the structured result of a tool that may change something. */
export function auditMcpMutationOutcome(value: unknown, readOnly: boolean): McpSchemaAudit {
  if (readOnly) return skippedAudit('只读 MCP 不需变更状态审计。');
  if (!isRecord(value)) return skippedAudit('未提供可判定的顶层变更状态。');
  // Only a literal `false` counts, so 0 or a missing field is no finding. `{ ok: false, status:
  // 'Failed' }` gives `structuredContent.ok=false` and `structuredContent.status=Failed`.
  const findings = [
    ...['ok', 'success', 'completed'].filter((member) => value[member] === false),
    ...['status', 'state', 'outcome'].filter((member) => isFailureState(value[member])),
  ].map((member) => `structuredContent.${member}=${String(value[member])}`.slice(0, MAX_FINDING_CHARS));
  // A record without these fields has no findings either, so it passes as verified.
  return examined(
    findings,
    findings.length > 0 ? `MCP 变更结果显式报告失败：${findings.join('、')}` : 'MCP 变更结果未报告明确失败状态。',
  );
}

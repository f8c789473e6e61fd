// Whether a call of an outside tool asks the user, and in which words.

import type { ApprovalDraft } from '../../../contracts/tools.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import {
  contentRisks,
  explainContentApproval,
  UNTRUSTED_CONTENT_MONITOR_LABEL,
} from '../../guards/untrusted-content-boundary.ts';
import type { ExternalContentPolicy } from '../../tools/agent-tools.ts';
import { isReadOnlyTool, type McpListedTool } from './listed-tool.ts';
import type { McpServerConfig } from './server-config.ts';

/** Which tools a run may see and call. */
export interface ToolScope {
  readOnlyOnly?: boolean;
  includesServer?: (config: McpServerConfig) => boolean;
}

/**
 * `forceApproval` and `untrustedContent` come in through `ExternalContentPolicy`; the first
 * decides whether to ask, the second only how the request is worded.
 */
export interface McpCallPolicy extends ToolScope, ExternalContentPolicy {
  /** Wins over `forceApproval`. */
  bypassApproval?: boolean;
  /** Sets the server's approval mode aside: a call asks exactly when its tool is not read-only. */
  riskApprovalOnly?: boolean;
}

export type ApprovalChannel = (request: ApprovalDraft, signal?: AbortSignal) => Promise<boolean>;

const RISKS = {
  destructive: {
    kind: 'destructive',
    riskLevel: 'critical',
    riskReasons: ['服务声明该操作具有破坏性', '参数将发送到外部服务并可能改变第三方状态'],
  },
  readOnly: {
    kind: 'external-service',
    riskLevel: 'medium',
    riskReasons: ['参数将发送到外部服务', '服务声明为只读，但其运行环境不由 Quillfen 控制'],
  },
  undeclared: {
    kind: 'external-service',
    riskLevel: 'high',
    riskReasons: ['参数将发送到外部服务', '该工具未可靠声明为只读，可能改变第三方状态'],
  },
} as const;

/**
 * The order of the tests is the precedence: bypass, force, risk, then the server's own mode. With
 * `riskApprovalOnly` a tool that is not read-only asks even under the mode 'allow', and a
 * read-only one doesn't ask even under 'prompt'. Without policy flags, a mode other than
 * 'read-only' and 'prompt' asks nothing.
 */
export function needsApproval({ approvalMode }: McpServerConfig, tool: McpListedTool, policy: McpCallPolicy): boolean {
  if (policy.bypassApproval) return false;
  if (policy.forceApproval) return true;
  if (policy.riskApprovalOnly || approvalMode === 'read-only') return !isReadOnlyTool(tool);
  return approvalMode === 'prompt';
}

/**
 * Only words the request; `needsApproval` decides whether there is one.
 */
export function approvalRequest(
  server: string,
  tool: McpListedTool,
  args: JsonObject,
  { untrustedContent }: McpCallPolicy,
): ApprovalDraft {
  const readOnly = isReadOnlyTool(tool);
  // The destructive hint is tested first, so it sets the risk to critical whatever
  // `isReadOnlyTool` answers.
  const risk = tool.annotations.destructiveHint ? RISKS.destructive : readOnly ? RISKS.readOnly : RISKS.undeclared;
  const nature = readOnly ? '服务声明该工具为只读，但仍由外部服务执行。' : '该工具未可靠声明为只读，可能产生外部操作。';
  // `as const` makes the shared reasons readonly, so each draft gets an array of its own.
  const request = {
    title: `允许 MCP 调用：${server}`,
    description: `外部工具 ${tool.name} 将接收本次参数并可能访问第三方服务。${nature}`,
    toolName: tool.dynamicName,
    arguments: args,
    ...risk,
    riskReasons: [...risk.riskReasons],
    sourceLabel: `MCP · ${server} / ${tool.name}`,
  };
  if (!untrustedContent) return request;

  // Content from outside adds its explanation and reasons to those of the tool and replaces the
  // source label, while `kind` and `riskLevel` stay as the tool set them.
  return {
    ...request,
    description: `${request.description}\n\n${explainContentApproval(untrustedContent.sources)}`,
    riskReasons: [...request.riskReasons, ...contentRisks(untrustedContent)],
    sourceLabel: UNTRUSTED_CONTENT_MONITOR_LABEL,
  };
}

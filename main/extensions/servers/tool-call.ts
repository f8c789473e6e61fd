import { setImmediate as nextTurn } from 'node:timers/promises';
import { markNothingDone, nothingDoneError } from '../../../contracts/errors.ts';
import { REFUSAL_MARKS, refusals } from '../../../contracts/refusals.ts';
import type { ToolCall, ToolResult } from '../../../contracts/tools.ts';
import { isRecord, type JsonObject, parseJson } from '../../../contracts/values.ts';
import { throwIfAborted } from '../../base/time-limit.ts';
import { auditMcpSchemaValue } from '../schemas/audits.ts';
import { type ApprovalChannel, approvalRequest, type McpCallPolicy, needsApproval } from './call-approval.ts';
import { toolResult } from './call-result.ts';
import { isReadOnlyTool, type McpListedTool } from './listed-tool.ts';
import type { ConnectedServer } from './tool-offer.ts';

export interface ResolvedTool extends ConnectedServer {
  tool: McpListedTool;
}

interface CallContext {
  requestApproval?: ApprovalChannel;
  signal?: AbortSignal;
  policy: McpCallPolicy;
}

export const toolGone = (dynamicName: string) => `MCP 工具不存在、已停用或连接已失效：${dynamicName}`;

async function checkedArguments(call: ToolCall, { inputContract, outputContract }: McpListedTool): Promise<JsonObject> {
  const args = parseJson(call.arguments.trim() || '{}');
  if (!isRecord(args)) throw nothingDoneError(refusals.mcpArgumentsNotObject());
  const audit = await auditMcpSchemaValue(inputContract, args, 'MCP 输入');
  if (!audit.passed) throw nothingDoneError(refusals.mcpArgumentsInvalid(audit.summary));
  if (!outputContract.validDefinition) throw new Error(refusals.mcpOutputSchemaInvalid(outputContract.definitionError));
  return args;
}

async function obtainPermission({ config, tool }: ResolvedTool, args: JsonObject, context: CallContext) {
  const { requestApproval, signal, policy } = context;
  const subject = `${config.name} / ${tool.name}`;
  if (policy.readOnlyOnly && !isReadOnlyTool(tool)) {
    throw nothingDoneError(`只读策略禁止调用可能产生外部操作的 MCP 工具：${subject}`);
  }
  if (config.approvalMode === 'deny') throw nothingDoneError(`MCP 服务“${config.name}”当前禁止模型调用。`);
  if (!needsApproval(config, tool, policy)) return;
  if (!requestApproval) throw nothingDoneError(`MCP 工具“${subject}”需要用户审批，但当前运行没有审批通道。`);
  if (!(await requestApproval(approvalRequest(config.name, tool, args, policy), signal))) {
    throw nothingDoneError(`${REFUSAL_MARKS.userRejected} MCP 工具：${subject}`);
  }
}

/** Everything before the sending: none of its failures has reached the server. */
async function admitCall(call: ToolCall, resolve: () => ResolvedTool, context: CallContext) {
  try {
    throwIfAborted(context.signal);
    const resolved = resolve();
    const args = await checkedArguments(call, resolved.tool);
    throwIfAborted(context.signal);
    await obtainPermission(resolved, args, context);
    throwIfAborted(context.signal);
    // The server may have gone, or been changed, while the user was deciding.
    if (!resolved.connection.isOpen) throw nothingDoneError(toolGone(call.name));
    return { ...resolved, args };
  } catch (error) {
    throw markNothingDone(error);
  }
}

export async function callTool(call: ToolCall, resolve: () => ResolvedTool, context: CallContext): Promise<ToolResult> {
  const { config, connection, tool, args } = await admitCall(call, resolve, context);
  const answer = await connection.callTool(tool.name, args, context.signal);
  // Reading a long answer has used up this turn of the event loop.
  await nextTurn();
  return toolResult(config.name, tool, answer);
}

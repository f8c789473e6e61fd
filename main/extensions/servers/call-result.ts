// Audits a server's answer and turns it into what the model and the activity row receive.

import type { ToolResult } from '../../../contracts/tools.ts';
import { asList, isRecord, type JsonObject } from '../../../contracts/values.ts';
import { auditMcpMutationOutcome, auditMcpSchemaValue, skippedAudit } from '../schemas/audits.ts';
import { isReadOnlyTool, type McpListedTool } from './listed-tool.ts';

const MAX_TOOL_OUTPUT_CHARS = 1_000_000;
const CUT_NOTICE = `\n… MCP 结果已按 ${MAX_TOOL_OUTPUT_CHARS} 字符上限截断`;

interface Output extends JsonObject {
  content: unknown[];
  structuredContent?: unknown;
}

/**
 * Works on the answer as the server sent it. After `withoutBase64` a schema that requires `data`
 * could no longer match.
 */
async function auditResult(tool: McpListedTool, { isError, structuredContent }: JsonObject) {
  // An error seldom has the shape of a success, so holding it against the output schema would bury
  // the server's own message under findings. Only a literal `true` counts as an error.
  if (isError === true) {
    return {
      output: skippedAudit('MCP 工具已显式返回 isError，不再校验成功输出 schema。', tool.outputContract.advertised),
      mutation: skippedAudit('MCP 已显式报错。'),
    };
  }
  return {
    output: await auditMcpSchemaValue(tool.outputContract, structuredContent, 'MCP 结构化输出'),
    mutation: auditMcpMutationOutcome(structuredContent, isReadOnlyTool(tool)),
  };
}

/**
 * Takes the member out and leaves its decoded size instead: 'AAA=' becomes `bytes: 2`. A value
 * that is not text is dropped without a size.
 */
function withSizeFor(member: 'data' | 'blob', { [member]: base64, ...rest }: JsonObject): JsonObject {
  return typeof base64 === 'string' ? { ...rest, bytes: Buffer.byteLength(base64, 'base64') } : rest;
}

/** Base64 tells a model nothing, and one map of it would fill the context. */
function withoutBase64(block: unknown): unknown {
  if (!isRecord(block)) return block;
  // Only `blob` goes; a resource that carries text keeps it.
  if (block.type === 'resource' && isRecord(block.resource)) {
    return { ...block, resource: withSizeFor('blob', block.resource) };
  }
  const isMedia = (block.type === 'image' || block.type === 'audio') && typeof block.data === 'string';
  return isMedia ? withSizeFor('data', block) : block;
}

/** Some servers repeat their content blocks in the structured result. */
function structuredWithoutBase64(value: unknown): unknown {
  return isRecord(value) && Array.isArray(value.content)
    ? { ...value, content: value.content.map(withoutBase64) }
    : value;
}

/**
 * Blocks that are not text are kept as their JSON, so they still show up in the single block that
 * `cutOutput` makes.
 */
function plainText(value: unknown): string {
  return isRecord(value) && value.type === 'text' && typeof value.text === 'string'
    ? value.text
    : JSON.stringify(value);
}

/** The output stays valid JSON with its verdict: the content becomes one text block, which is cut. */
function cutOutput(output: Output): string {
  const structuredText = JSON.stringify(output.structuredContent) ?? '';
  // Structure of up to 500,000 characters stays whole, which leaves about half the limit for text.
  // A larger one loses its member, since half of it would not be valid JSON, and joins the end of
  // the text.
  const keepsStructure = structuredText.length <= MAX_TOOL_OUTPUT_CHARS / 2;
  const structuredContent = keepsStructure ? output.structuredContent : undefined;
  const render = (text: string) =>
    JSON.stringify({ ...output, content: [{ type: 'text', text: text + CUT_NOTICE }], structuredContent });
  // Rendering with no text measures all the rest: verdict, structure and notice. What remains is
  // the room for the text in its escaped form.
  const room = Math.max(0, MAX_TOOL_OUTPUT_CHARS - render('').length);

  let text = [...output.content.map(plainText), ...(keepsStructure ? [] : [structuredText])].join('\n').slice(0, room);
  const escapedLength = () => JSON.stringify(text).length - '""'.length;
  // Escaping lengthens text, so the cut is made in proportion and measured again. With room for
  // 900,000, as many quotation marks escape to 1,800,000 and are cut to 450,000, which fits
  // exactly. Escapes can be unevenly spread, hence the loop; every round shortens the text, so it
  // ends.
  for (let length = escapedLength(); length > room; length = escapedLength()) {
    text = text.slice(0, Math.floor((text.length * room) / length));
  }
  return render(text);
}

/**
 * A call fails through the server's own error or through either audit. The audits come first
 * because their verdict is part of the output that the model reads.
 */
export async function toolResult(server: string, tool: McpListedTool, answer: JsonObject): Promise<ToolResult> {
  const isError = answer.isError === true;
  const audits = await auditResult(tool, answer);
  const findings = [...audits.output.findings, ...audits.mutation.findings];
  const failed = isError || !audits.output.passed || !audits.mutation.passed;
  const output: Output = {
    ok: !failed,
    server,
    tool: tool.name,
    content: asList(answer.content).map(withoutBase64),
    structuredContent: structuredWithoutBase64(answer.structuredContent),
    isError,
    hostResultContract: {
      inputSchemaVerified: true,
      outputSchemaAdvertised: audits.output.advertised,
      outputSchemaVerified: audits.output.verified,
      mutationOutcomeAccepted: audits.mutation.passed,
      findings,
    },
  };
  // The limit applies to the whole JSON, verdict included, so the usual answer is serialised only
  // once and passed on uncut.
  const whole = JSON.stringify(output);
  const readOnly = isReadOnlyTool(tool);
  const remarks = failed
    ? [isError ? '服务报错' : findings.join('；')]
    : [readOnly ? '服务声明只读' : '外部操作', audits.output.verified ? '结构化结果已校验' : '未声明输出 schema'];
  return {
    failed,
    output: whole.length > MAX_TOOL_OUTPUT_CHARS ? cutOutput(output) : whole,
    label: failed ? `MCP 调用失败 · ${server}` : `完成 MCP 调用 · ${server}`,
    detail: [tool.name, ...remarks].join(' · '),
    kind: readOnly ? 'read' : 'compute',
  };
}

/*
 * Builds the input of a Bedrock Converse call from a provider-neutral history. The messages are
 * first filtered and merged so that roles alternate, and their byte markers are decoded after
 * that. The tool configuration comes from the tools on offer or, failing those, from the names
 * found in the unmerged history. Nothing is sent here and the caller's messages are not changed.
 */
import type { AgentToolDefinition } from '../../contracts/tools.ts';
import { asRecord, asText, distinct, type JsonObject } from '../../contracts/values.ts';
import { decodeBase64Marker } from './byte-marker.ts';
import { recordsOf } from './payload.ts';

/**
 * Anthropic models need an output limit larger than their thinking budget, so keep this above
 * 14,336, the highest step of ANTHROPIC_BUDGET.
 */
const MAX_OUTPUT_TOKENS = 16_384;

export interface ConverseRequestParts {
  model: string;
  /** May hold byte markers. */
  messages: JsonObject[];
  system: string;
  tools?: readonly AgentToolDefinition[];
  additionalModelRequestFields?: JsonObject;
}

function buildBedrockToolConfig(tools: readonly AgentToolDefinition[]): JsonObject | undefined {
  if (!tools.length) return undefined;
  return {
    tools: tools.map(({ name, description, parameters: json }) => ({
      toolSpec: { name, description, inputSchema: { json } },
    })),
    toolChoice: { auto: {} },
  };
}

/** The service demands a tool configuration whenever the history holds tool blocks, even when no tool is on offer. */
function toolsOfHistory(messages: JsonObject[]): AgentToolDefinition[] {
  const blocks = messages.flatMap(({ content }) => recordsOf(content));
  // A name that was called several times is declared once, and blocks without a tool name drop
  // out.
  const names = distinct(blocks.map(({ toolUse }) => asText(asRecord(toolUse).name))).filter(Boolean);
  const parameters = { type: 'object', properties: {} };
  return names.map((name) => ({ name, description: '仅用于解释历史记录；本轮不得调用。', parameters }));
}

/** The service demands alternating roles and refuses blank text blocks. */
function alternatingMessages(messages: JsonObject[]): JsonObject[] {
  const merged: { role: unknown; content: JsonObject[] }[] = [];
  for (const { role, content } of messages) {
    const blocks = recordsOf(content).filter(({ text }) => typeof text !== 'string' || text.trim());
    const previous = merged.at(-1);
    // Comparing with the last kept message also joins neighbours of a dropped one: user "a",
    // assistant " ", user "b" becomes one user message with two blocks.
    if (previous && previous.role === role) previous.content.push(...blocks);
    else if (blocks.length) merged.push({ role, content: blocks });
  }
  return merged;
}

export function converseRequest(parts: ConverseRequestParts) {
  const { model, messages, system, tools, additionalModelRequestFields } = parts;
  // Nova refuses an output limit at its highest reasoning effort.
  const takesLimit = asRecord(additionalModelRequestFields?.reasoningConfig).maxReasoningEffort !== 'high';
  return {
    modelId: model,
    messages: decodeBase64Marker(alternatingMessages(messages)),
    system: [{ text: system }],
    inferenceConfig: takesLimit ? { maxTokens: MAX_OUTPUT_TOKENS } : undefined,
    toolConfig: buildBedrockToolConfig(tools?.length ? tools : toolsOfHistory(messages)),
    additionalModelRequestFields,
  };
}

import type { AgentToolDefinition } from '../../../contracts/tools.ts';
import { asRecord, type JsonObject } from '../../../contracts/values.ts';
import { decodeBase64Marker } from '../families/byte-marker.ts';
import { claudeOutputLimit } from '../families/claude-output-limit.ts';
import { historyTools } from '../families/history-tools.ts';
import { recordsOf } from '../reply/payload.ts';

export interface ConverseRequestParts {
  model: string;
  /** May hold byte markers. */
  messages: JsonObject[];
  system: string;
  tools?: readonly AgentToolDefinition[];
  /** Marks the conversation for reuse by the next request, which some models refuse. */
  marksCache?: boolean;
  additionalModelRequestFields?: JsonObject;
}

interface ConverseMessage {
  role: unknown;
  content: JsonObject[];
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
  return historyTools(
    messages.flatMap(({ content }) => recordsOf(content)).map(({ toolUse }) => asRecord(toolUse).name),
  );
}

/** The service demands alternating roles and refuses blank text blocks. */
function alternatingMessages(messages: JsonObject[]): ConverseMessage[] {
  const merged: ConverseMessage[] = [];
  for (const { role, content } of messages) {
    const blocks = recordsOf(content).filter(({ text }) => typeof text !== 'string' || text.trim());
    const previous = merged.at(-1);
    if (previous && previous.role === role) previous.content.push(...blocks);
    else if (blocks.length) merged.push({ role, content: blocks });
  }
  return merged;
}

/** Claude reuses only what a request marks; the other models do so by themselves. */
function withCachePoint(messages: ConverseMessage[], model: string): ConverseMessage[] {
  const last = messages.findLastIndex(({ role }) => role === 'user');
  const message = messages[last];
  if (!message || !model.includes('anthropic.claude')) return messages;
  return messages.with(last, { ...message, content: [...message.content, { cachePoint: { type: 'default' } }] });
}

export function converseRequest(parts: ConverseRequestParts) {
  const { model, messages, system, tools, marksCache, additionalModelRequestFields } = parts;
  const conversation = alternatingMessages(messages);
  // Nova refuses an output limit at its highest reasoning effort.
  const takesLimit = asRecord(additionalModelRequestFields?.reasoningConfig).maxReasoningEffort !== 'high';
  return {
    modelId: model,
    messages: decodeBase64Marker(marksCache ? withCachePoint(conversation, model) : conversation),
    system: [{ text: system }],
    inferenceConfig: takesLimit ? { maxTokens: claudeOutputLimit(additionalModelRequestFields) } : undefined,
    toolConfig: buildBedrockToolConfig(tools?.length ? tools : toolsOfHistory(messages)),
    additionalModelRequestFields,
  };
}

/*
 * Talks to Cohere's v2 chat endpoint, taking the request body, visual blocks and most of the
 * conversation shape from the chat family. The reader is its own, since the stream consists of
 * typed events: content goes into indexed blocks, calls into fragments, and the tool plan into a
 * string. When the reply ends with tool calls, `finish` joins the three into the assistant message
 * that goes back with the results.
 */
import { asRecord, asText, isOneOf, type JsonObject } from '../../../contracts/values.ts';
import { streamFailure } from '../provider-errors.ts';
import { indexOf } from '../reply/payload.ts';
import { IndexedBlocks, ToolFragments } from '../reply/tool-fragments.ts';
import { chatFamily, echoedToolCalls, singleMessageWire } from './chat.ts';
import { type ProviderFamily, type ReplyReader, typedText } from './family.ts';

interface ContentBlock {
  type: string;
  text: string;
  thinking: string;
}

function startedBlock({ type, text, thinking }: JsonObject): ContentBlock {
  return { type: asText(type) || 'text', text: asText(text), thinking: asText(thinking) };
}

/** Returns the visible part of what was added. */
function extendBlock(blocks: IndexedBlocks<ContentBlock>, index: number, content: JsonObject): string {
  const [text, thinking] = [asText(content.text), asText(content.thinking)];
  // A delta may arrive for an index that was never started. The block is then created empty, so
  // that the piece isn't added twice, with its type taken from the delta, or inferred as
  // `thinking` when it carries some, or else `text`.
  const block = blocks.at(index, () => startedBlock({ type: content.type ?? (thinking && 'thinking') }));
  block.thinking += thinking;
  // Inside a thinking block even a `text` member counts as thinking, so nothing is returned for
  // display.
  if (block.type === 'thinking') {
    block.thinking += text;
    return '';
  }
  block.text += text;
  return text;
}

/**
 * Blocks that stayed empty yield nothing, so no empty part goes back to the service.
 */
function finishedBlock({ type, text, thinking }: ContentBlock): JsonObject[] {
  if (type === 'thinking' && thinking) return [{ type, thinking }];
  return text ? [typedText(text)] : [];
}

function createReader(): ReplyReader {
  const blocks = new IndexedBlocks<ContentBlock>();
  const fragments = new ToolFragments();
  let toolPlan = '';
  return {
    read(frame) {
      // Content and calls may use the same index without clashing, because they are stored in
      // separate collections.
      const index = indexOf(frame.index);
      const delta = asRecord(frame.delta);
      const piece = asRecord(delta.message);
      switch (frame.type) {
        case 'content-delta':
          return extendBlock(blocks, index, asRecord(piece.content));
        case 'content-start':
          blocks.set(index, startedBlock(asRecord(piece.content)));
          break;
        case 'tool-plan-delta':
          toolPlan += asText(piece.tool_plan);
          break;
        case 'tool-call-start':
        case 'tool-call-delta':
          fragments.add(index, asRecord(piece.tool_calls));
          break;
        case 'message-end':
          // A stream can fail in its last event: the finish reasons `ERROR` and `TIMEOUT` throw
          // even when no error detail came with them.
          if (delta.error || isOneOf(['ERROR', 'TIMEOUT'], delta.finish_reason))
            throw streamFailure({ error: delta.error });
      }
      return '';
    },
    finish(reply) {
      const toolCalls = fragments.toolCalls(reply.ending);
      if (!toolCalls.length) return { ...reply, toolCalls };
      // Blocks go back in the order of their index, which keeps thinking and text in the sequence
      // the model gave them.
      const content = blocks.inOrder().flatMap(([, block]) => finishedBlock(block));
      const assistantToolMessage = {
        role: 'assistant',
        ...(content.length > 0 && { content }),
        ...(toolPlan && { tool_plan: toolPlan }),
        tool_calls: echoedToolCalls(toolCalls),
      };
      return { ...reply, toolCalls, assistantToolMessage };
    },
  };
}

export const cohereFamily = {
  conversation: {
    ...chatFamily.conversation,
    // The output is wrapped as a document, unlike in the chat family, where it is the plain
    // content of the message.
    toolResult: ({ id }, data) => ({
      role: 'tool',
      tool_call_id: id,
      content: [{ type: 'document', document: { data } }],
    }),
  },
  visual: chatFamily.visual,
  wire: {
    ...singleMessageWire,
    url: ({ baseUrl }) => `${baseUrl}/v2/chat`,
    keyMode: 'bearer',
    pieceType: 'content-delta',
    createReader,
  },
} satisfies ProviderFamily;

// What the strictest services refuse, each in its own words. Added to a scripted service, it accepts what they would.

import { asRecord, asText, isRecord, type JsonObject, parseJson } from '../../contracts/values.ts';
import type { WireFamily } from './model-frames.ts';
import type { ModelRequest } from './model-request.ts';
import type { ScriptedReply } from './model-service.ts';

/**
 * `isBroken` returns true when the request must be refused. Without a `status` the refusal is sent
 * as 400.
 */
interface ServiceRule {
  isBroken(request: ModelRequest): boolean;
  message: string;
  status?: number;
}

const records = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : []);
/**
 * `parts` is read when `content` is null or undefined. Plain string content yields no blocks, so a
 * rule about such text must look at `content` itself.
 */
const blocksOf = ({ messages }: ModelRequest) => messages.flatMap(({ content, parts }) => records(content ?? parts));
const isBlank = (text: unknown) => typeof text === 'string' && !text.trim();
const bodyText = ({ body }: ModelRequest) => JSON.stringify(body);
/**
 * Tests presence, not value: a field set to null or false is refused as well.
 */
const carries = (field: string) => (request: ModelRequest) => field in request.body;

function holdsBrokenArguments({ messages }: ModelRequest): boolean {
  // Arguments may sit on the message itself or under `tool_calls[].function`, so both places are
  // collected before the check.
  const calls = messages.flatMap((message) => [message, ...records(message.tool_calls).map((call) => call.function)]);
  // Arguments that are already an object, or absent, pass. A string must parse to an object: "12"
  // is valid JSON and still breaks the rule.
  return calls
    .map((call) => asRecord(call).arguments)
    .some((args) => typeof args === 'string' && !isRecord(parseJson(args)));
}

const ENDS_WITH_ASSISTANT: ServiceRule = {
  // Looks at the last message alone; earlier assistant turns are fine. Both role names for the
  // model's own turn count.
  isBroken: ({ messages }) => ['assistant', 'model'].includes(asText(messages.at(-1)?.role)),
  message: 'This model does not support assistant message prefill. The conversation must end with a user message.',
};
const BROKEN_ARGUMENTS: ServiceRule = {
  isBroken: holdsBrokenArguments,
  message: 'messages: function.arguments must be a valid JSON object',
};

/** About how many tokens this server counts; it knows scripts that take nearly one a byte. */
const serverTokens = (request: ModelRequest) => Buffer.byteLength(bodyText(request)) * 0.9;

/**
 * Order matters within a family: a request that breaks several rules gets the message of the first
 * one listed.
 */
const RULES: Record<WireFamily, ServiceRule[]> = {
  chat: [
    BROKEN_ARGUMENTS,
    { isBroken: carries('reasoning_effort'), message: 'Unrecognized request argument supplied: reasoning_effort' },
    { isBroken: carries('verbosity'), message: "Unsupported parameter: 'verbosity' is not supported with this model." },
  ],
  responses: [BROKEN_ARGUMENTS],
  cohere: [BROKEN_ARGUMENTS],
  anthropic: [
    ENDS_WITH_ASSISTANT,
    {
      // Text can be blank in a block or as plain string content, and `blocksOf` does not see the
      // latter, hence the second test.
      isBroken: (request) =>
        blocksOf(request).some(({ type, text }) => type === 'text' && isBlank(text)) ||
        request.messages.some(({ content }) => isBlank(content)),
      message: 'messages: text content blocks must contain non-whitespace text',
    },
    {
      // A history with tool calls is accepted as long as the request still names at least one
      // tool; dropping the tools but keeping the calls is refused.
      isBroken: (request) => blocksOf(request).some(({ type }) => type === 'tool_use') && !request.toolNames.length,
      message: 'Requests which have `tool_use` or `tool_result` blocks must define tools',
    },
    { isBroken: carries('cache_control'), message: 'cache_control: Extra inputs are not permitted' },
  ],
  bedrock: [
    ENDS_WITH_ASSISTANT,
    {
      // Searches the whole serialised body, so a cache point is found at any depth, in messages,
      // system text or tools alike.
      isBroken: (request) => bodyText(request).includes('cachePoint'),
      message: 'You invoked an unsupported model or your request did not allow prompt caching.',
      status: 403,
    },
    { isBroken: (request) => blocksOf(request).some(({ text }) => isBlank(text)), message: 'The text field is blank.' },
  ],
  google: [
    {
      // Stricter than `isBlank` in one way and looser in another: whitespace passes, and an empty
      // text passes too when its part carries a thought signature.
      isBroken: (request) => blocksOf(request).some((part) => part.text === '' && !part.thoughtSignature),
      message: 'Unable to submit request because it has an empty text parameter.',
    },
    {
      // Relies on `JSON.stringify` writing no spaces. The same words inside a string value do not
      // match, because their quotes are escaped there.
      isBroken: (request) => bodyText(request).includes('"properties":{}'),
      message: 'parameters.properties: should be non-empty for OBJECT type',
    },
  ],
  ollama: [
    {
      // With the default of 4,096, a body of 4,551 bytes counts as 4,095.9 and passes, while 4,552
      // bytes count as 4,096.8 and are refused. An `options.num_ctx` in the request moves the
      // limit.
      isBroken: (request) => serverTokens(request) > Number(asRecord(request.body.options).num_ctx ?? 4_096),
      message: 'the input length exceeds the context length',
    },
  ],
};

/** The refusal of the first rule that the request breaks. */
export function serviceRefusal(request: ModelRequest): ScriptedReply | undefined {
  // Undefined means that no rule is broken and the request may be answered as scripted.
  const broken = RULES[request.family].find((rule) => rule.isBroken(request));
  if (!broken) return undefined;
  const error: JsonObject | string = request.family === 'ollama' ? broken.message : { message: broken.message };
  // Three body shapes result: `{ error: text }` for ollama, `{ message }` for bedrock and `{
  // error: { message } }` for the others. A client that reads the reason must find it in each.
  const body = request.family === 'bedrock' ? { message: broken.message } : { error };
  return { status: broken.status ?? 400, body };
}

// Replays what the real services once sent. The recordings are not part of the project.

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { PROVIDER_PROTOCOLS } from '../../contracts/settings.ts';
import { asRecord, oneOf, parseJson } from '../../contracts/values.ts';
import { ask, serviceFor } from './test-calls.ts';

const FOLDER = join(import.meta.dirname, '../../../shared/recorded-streams');

/**
 * Plays a recording through the scripted service to a provider of its protocol. The part of the
 * name before the slash is the protocol, so `cohere/tool-call` is read as cohere.
 */
async function replay(name: string) {
  // Each line is one frame. Without `trim`, a newline at the end of the file would add an empty
  // one.
  const lines = readFileSync(join(FOLDER, `${name}.jsonl`), 'utf8')
    .trim()
    .split('\n');
  const protocol = oneOf(PROVIDER_PROTOCOLS, name.split('/')[0], 'direct');
  // Bedrock's frames are handed over as records for the service to pack. The other recordings go
  // out as raw event text, so even a line of broken JSON reaches the reader unchanged.
  const service = await serviceFor(
    protocol === 'bedrock'
      ? { frames: lines.map((line) => asRecord(parseJson(line))) }
      : { contentType: 'text/event-stream', body: lines.map((line) => `data: ${line}\n\n`).join('') },
  );
  return ask(service.provider(protocol));
}

const weather = ['weather', { location: 'San Francisco' }];

describe.skipIf(!existsSync(FOLDER))('recorded streams (skipped without ../shared/recorded-streams)', () => {
  // The columns are the text, the input and output tokens, and the calls with their parsed
  // arguments. The pattern `/^$/` demands that a reply made of calls has no text.
  test.each<[string, RegExp, number | undefined, number | undefined, unknown[]]>([
    ['anthropic/text', /^Hello! I'm doing well.* help you with\?$/, 12, 30, []],
    ['anthropic/thinking', /^925 ÷ 5 = 185$/, 69, 53, []],
    ['anthropic/tool-no-arguments', /^I'll update .* you\.$/, 565, 48, [['updateIssueList', {}]]],
    ['bedrock/reasoning', /^There are \*\*3.*r\*\*y$/s, 51, 94, []],
    ['bedrock/text', /^Let me count.*"strawberry\."$/s, 22, 55, []],
    ['bedrock/tool-call', /^$/, 125, 45, [['test-tool', { value: 'Sparkle Day' }]]],
    ['cohere/text', /^The capital of France is Paris\.$/, 507, 10, []],
    ['cohere/tool-call', /^$/, 1549, 95, [weather, ['cityAttractions', { city: 'San Francisco' }]]],
    ['google/reasoning', /^There are .* breakdown: .*y\.$/s, 9, 285, []],
    ['google/text', /^There are .*rr\*\*y$/s, 9, 208, []],
    ['google/tool-call', /^$/, 29, 60, [weather]],
    ['openai-compatible/alibaba-tool-call', /^$/, 295, 22, [weather]],
    ['openai-compatible/groq-tool-call', /^$/, 210, 15, [['weather', {}]]],
    [
      'openai-compatible/mistral-incremental-tool-call',
      /^$/,
      171,
      14,
      [['webSearchTool', { query: 'current Berlin weather' }]],
    ],
    ['openai-compatible/mistral-text', /^Hello, world! This is a test response\.$/, 13, 8, []],
    ['openai-compatible/mistral-tool-call', /^$/, 124, 22, [weather]],
    ['openai-compatible/xai-text', /^Hello$/, 12, 1, []],
    // The frame with the usage is broken JSON in this recording.
    [
      'openai-responses/parallel-tool-call',
      /^$/,
      undefined,
      undefined,
      [['parallel', { tool_uses: expect.any(Array) }]],
    ],
    ['openai-responses/reasoning-and-text', /^Got itHere are a few \*\*AI$/, 7112, 463, []],
  ])('%s', async (name, text, inputTokens, outputTokens, calls) => {
    const result = await replay(name);
    expect(result.text).toMatch(text);
    // Where the service's usage can't be read, the result holds an estimate under `estimate`, so
    // both counts here are undefined.
    expect([result.usage?.inputTokens, result.usage?.outputTokens]).toEqual([inputTokens, outputTokens]);
    expect(result.toolCalls.map((call) => [call.name, parseJson(call.arguments)])).toEqual(calls);
  });

  test.each(['anthropic/thinking', 'bedrock/reasoning', 'google/tool-call'])('%s keeps its signature', async (name) => {
    // The pattern fits `signature` as well as `thoughtSignature` and asks for at least 20
    // characters, so an empty signature fails.
    expect(JSON.stringify((await replay(name)).nativeContinuation)).toMatch(/[sS]ignature":"[^"]{20}/);
  });

  test('openai-responses/error', async () => {
    // The error stands inside the recorded stream, not in an HTTP status, and must still become
    // the message about quota.
    await expect(replay('openai-responses/error')).rejects.toThrow('当前 API Key 的额度已用尽');
  });
});

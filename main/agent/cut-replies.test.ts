// What becomes of a reply that reached the model's output limit.

import { expect, test } from 'vitest';
import { refusals } from '../../contracts/refusals.ts';
import type { ProviderProtocol } from '../../contracts/settings.ts';
import { closeOpenFence } from './answer/cut-answer.ts';
import type { Reply } from '../testing/model-service.ts';
import { calls, openEngine, textActions, write } from './testing/test-engine.ts';

/**
 * The tests compare the whole note, so a change of its wording has to be made here too.
 */
const CUT_NOTE = '（回答达到模型的输出上限，到此中断。发送“继续”可以接着写。）';
const AWS_KEY = JSON.stringify({ accessKeyId: 'id', secretAccessKey: 'secret', region: 'us-east-1' });
/**
 * Without the const assertion the objects below that are not typed as a reply would widen it to
 * string.
 */
const ending = 'output-limit' as const;
/**
 * The arguments break off inside a string, so they do not parse as JSON.
 */
const cutWrite = { name: 'write_workspace_file', arguments: '{"path":"a.md","content":"甲' };

// The same script runs over each protocol, as each has its own way to report that the limit was
// reached.
test.each<ProviderProtocol>([
  'openai-compatible',
  'openai-responses',
  'anthropic',
  'google',
  'ollama',
  'cohere',
  'bedrock',
])('%s: the call does not run and the model reads why; the answer says that it is not whole', async (protocol) => {
  const { run, readFile, toolResults } = await openEngine({ provider: { protocol, apiKey: AWS_KEY } });
  const cutAnswer: Reply = { text: '已写入 a.md，其中第一节', ending };
  const cutCall: Reply = { toolCalls: [cutWrite], ending };
  // Two cut calls in a row must not end the run; the third is whole and writes the file, and then
  // the answer itself is cut.
  const script = [cutCall, cutCall, calls(write('a.md', '甲')), cutAnswer];
  const { task, answer } = await run('写入 a.md', script);

  expect(toolResults()[0]).toMatchObject({ ok: false, error: refusals.argumentsCutOff() });
  expect(readFile('a.md')).toBe('甲');
  // A cut answer still completes the task. Its text is kept, and the note follows after a blank
  // line.
  expect([task.status, answer]).toEqual(['completed', `已写入 a.md，其中第一节\n\n${CUT_NOTE}`]);
});

test('an envelope of text actions that was cut is refused with the same words', async () => {
  const { run, model, readFile } = await openEngine({ provider: { toolTransport: 'text' } });
  // The envelope is built from the request, so the replies are functions. The first loses its last
  // 30 characters, the second is whole, and once both are used up the plain answer follows.
  const replies = [
    (actions: string): Reply => ({ text: actions.slice(0, -30), ending }),
    (actions: string): Reply => actions,
  ];
  model.answerWith((request) => replies.shift()?.(textActions(request, write('a.md', '甲'))) ?? '已写入 a.md。');
  const { answer } = await run('写入 a.md', []);
  // With text actions the refusal reaches the model in a user message.
  expect(model.requests[1]?.lastUserText).toContain(refusals.argumentsCutOff());
  expect([readFile('a.md'), answer]).toEqual(['甲', '已写入 a.md。']);
});

test('whole JSON stays JSON, and nothing follows as code', async () => {
  const { run } = await openEngine();
  // The fence was never closed, but the JSON in it is whole: it is taken out, and the note, which
  // would break it, is left off.
  expect((await run('只输出 JSON：pH 的均值', [{ text: '```json\n{"pH":6.2}', ending }])).answer).toBe('{"pH":6.2}');
  // An open fence is closed, so that text added later is not shown as code.
  expect(closeOpenFence('甲\n```r\nx <- 1')).toBe('甲\n```r\nx <- 1\n```');
  // Backticks inside a tilde fence are content. The tildes close it, and the text comes back
  // unchanged.
  expect(closeOpenFence('~~~\n```\n~~~\n乙')).toBe('~~~\n```\n~~~\n乙');
});

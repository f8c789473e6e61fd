/*
 * Checks how an address, a secret and an environment become a Bedrock connection, and how stream
 * events are gathered into an assistant message. Nothing here calls AWS: the events are plain
 * arrays built in the test.
 */
import { expect, test } from 'vitest';
import { parseBedrockConnection } from './bedrock/connection.ts';
import { collectBedrockConverseStream } from './bedrock/stream.ts';
import { decodeBase64Marker } from './families/byte-marker.ts';

const AWS = 'https://bedrock.us-gov-west-1.amazonaws.com//';
const KEYS = { accessKeyId: ' id ', secretAccessKey: 'secret' };

// The doubled slash and the blanks around the id must be gone from the result. `toEqual` passes
// over undefined keys, so the blank token may be either absent or undefined. The gateway's host
// names no region, so it comes from the environment.
test('the address gives both endpoints and the region; a gateway gives the runtime only', () => {
  expect(parseBedrockConnection(AWS, JSON.stringify({ ...KEYS, sessionToken: ' ' }))).toEqual({
    region: 'us-gov-west-1',
    runtimeEndpoint: 'https://bedrock-runtime.us-gov-west-1.amazonaws.com',
    controlEndpoint: 'https://bedrock.us-gov-west-1.amazonaws.com',
    credentials: { accessKeyId: 'id', secretAccessKey: 'secret' },
  });
  expect(parseBedrockConnection('https://gateway.test/', ' ', { AWS_DEFAULT_REGION: 'eu-west-1' })).toEqual({
    region: 'eu-west-1',
    runtimeEndpoint: 'https://gateway.test',
  });
});

// Each message is only a part of the error's text, which is all that `toThrow` needs.
test.each([
  ['nowhere', '', 'Base URL 无效'],
  [AWS, 'AKIA', '必须是 JSON'],
  [AWS, '[]', '格式无效'],
  [AWS, JSON.stringify({ ...KEYS, region: '' }), '缺少有效的'],
])('%s with the secret %s is refused', (baseUrl, secret, message) => {
  expect(() => parseBedrockConnection(baseUrl, secret)).toThrow(message);
});

// Both redacted events belong to block 0, so their bytes must be joined in order: 1, then 2 and
// 255.
test('redacted reasoning survives JSON, and a call without a name is dropped', async () => {
  const redacted = (...bytes: number[]) => ({
    contentBlockDelta: {
      contentBlockIndex: 0,
      delta: { reasoningContent: { redactedContent: Uint8Array.from(bytes) } },
    },
  });
  const nameless = { contentBlockDelta: { contentBlockIndex: 1, delta: { toolUse: { input: '{}' } } } };
  const { assistantMessage } = await collectBedrockConverseStream([redacted(1), redacted(2, 255), nameless], () => {});
  expect(decodeBase64Marker(JSON.parse(JSON.stringify(assistantMessage.content)))).toEqual([
    { reasoningContent: { redactedContent: Buffer.from([1, 2, 255]) } },
  ]);
});

/*
 * Measures how long decoding takes, apart from any network. The first benchmark decodes about 2 MB
 * for each of three wires and sets that beside a bare JSON.parse of the same frames; the second
 * times the way from a ready body to the first delta. Both build their input before the clock
 * starts or, for the stream object, from bytes already encoded.
 */
import { test } from 'vitest';
import { median, medianMs, reportFigure } from '../../testing/bench.ts';
import { WIRES } from '../../testing/model-frames.ts';
import { anthropicFamily } from '../families/anthropic.ts';
import { chatFamily } from '../families/chat.ts';
import { responsesFamily } from '../families/responses.ts';
import { decodeStream } from './reply.ts';

const STREAM_BYTES = 2_000_000;
const READ_BYTES = 16_384;
const PIECE = '土壤有机质';
const { signal } = new AbortController();
const answerOf = (count: number) => ({
  pieces: Array<string>(count).fill(PIECE),
  calls: [],
  inputTokens: 1,
  outputTokens: 1,
});

/**
 * Cuts at fixed byte counts, so a frame or a Chinese character may be split between two reads and
 * the decoder has to join it.
 */
function bodyOf(bytes: Buffer): ReadableStream<Uint8Array> {
  return new ReadableStream({
    start(stream) {
      for (let start = 0; start < bytes.length; start += READ_BYTES)
        stream.enqueue(bytes.subarray(start, start + READ_BYTES));
      stream.close();
    },
  });
}

test.each([
  ['chat', chatFamily.wire],
  ['anthropic', anthropicFamily.wire],
  ['responses', responsesFamily.wire],
] as const)('decoding a %s stream', async (family, wire) => {
  const service = WIRES[family];
  const encoded = (count: number) =>
    Buffer.concat(service.frames(answerOf(count)).map((frame) => Buffer.from(service.encode(frame))));
  // Scales from a sample: if 1,000 pieces took 100,000 bytes, 2,000,000 bytes would need 20,000
  // pieces.
  const count = Math.round((STREAM_BYTES / encoded(1_000).length) * 1_000);
  const bytes = encoded(count);
  const texts = service.frames(answerOf(count)).map((frame) => Buffer.from(JSON.stringify(frame)).toString());
  const measured = await medianMs(() => decodeStream(wire, { body: bodyOf(bytes) }, { signal, onDelta() {} }), 21);
  const bare = await medianMs(() => {
    for (const text of texts) JSON.parse(text);
  }, 21);
  reportFigure({ name: `providers: decode a 2 MB ${family} stream`, measured, bare, aim: 2 });
});

test('the first delta', async () => {
  const bytes = Buffer.from(
    WIRES.chat
      .frames(answerOf(1))
      .map((frame) => WIRES.chat.encode(frame))
      .join(''),
  );
  const delays: number[] = [];
  for (let round = 0; round < 51; round++) {
    const body = bodyOf(bytes);
    const start = performance.now();
    // The answer has a single piece, and the body is made before the start time is taken.
    await decodeStream(chatFamily.wire, { body }, { signal, onDelta: () => delays.push(performance.now() - start) });
  }
  reportFigure({ name: 'providers: first byte to first delta', measured: median(delays), aim: 1 });
});

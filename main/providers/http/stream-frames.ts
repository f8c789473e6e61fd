import { isRecord, type JsonObject, parseJson } from '../../../contracts/values.ts';
import { throwIfAborted } from '../../base/time-limit.ts';
import { connectionLost, ProviderRequestError } from '../provider-errors.ts';

export type FrameReader = (
  response: Pick<Response, 'body'>,
  signal: AbortSignal,
  onFrame: (frame: JsonObject) => void,
) => Promise<void>;

async function* bytesOf(body: ReadableStream<Uint8Array>) {
  try {
    yield* body;
  } catch (error) {
    throw connectionLost(error);
  }
}

/** Only the newest read is searched for line breaks, so a very long line costs no more than its length. */
async function readLines({ body }: Pick<Response, 'body'>, signal: AbortSignal, onLine: (line: string) => void) {
  if (!body) throw new ProviderRequestError('模型服务没有返回可读取的响应流。', true);
  const decoder = new TextDecoder();
  let unfinished = '';
  // Leaving this loop early cancels the body, which frees the connection.
  for await (const bytes of bytesOf(body)) {
    throwIfAborted(signal);
    const lines = decoder.decode(bytes, { stream: true }).split('\n');
    const last = lines.pop() ?? '';
    for (const line of lines) {
      onLine(unfinished + line);
      unfinished = '';
    }
    unfinished += last;
  }
  throwIfAborted(signal);
  onLine(unfinished + decoder.decode());
}

/** Keep-alive frames and `[DONE]` are no JSON objects, and are passed over. White space around a frame does no harm. */
function deliver(text: string, onFrame: (frame: JsonObject) => void): void {
  const frame = text ? parseJson(text) : undefined;
  if (isRecord(frame)) onFrame(frame);
}

export const readSse: FrameReader = async (response, signal, onFrame) => {
  let block = '';
  await readLines(response, signal, (line) => {
    if (line === '' || line === '\r') {
      deliver(block, onFrame);
      block = '';
    } else if (line.startsWith('data:')) {
      const piece = line.slice('data:'.length);
      block = block ? `${block}\n${piece}` : piece;
    }
  });
  deliver(block, onFrame);
};

export const readJsonLines: FrameReader = (response, signal, onFrame) =>
  readLines(response, signal, (line) => deliver(line, onFrame));

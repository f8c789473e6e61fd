/*
 * Turns the HTTP response of a model service into one result, whether it came as a stream or as a
 * single document. A stream is read frame by frame: the wire's reader gets each frame, text goes
 * to onDelta at once, and the rest is put together when the frames end. A document is parsed whole
 * and its text is passed on as one delta. Either way, a reply with neither text nor actions is an
 * error.
 */
import { asRecord, parseJson } from '../../../contracts/values.ts';
import type { HttpWire } from '../families/family.ts';
import { callResult, emptyReplyError, holdsActions, type ModelCall } from '../model-call.ts';
import {
  bodyExcerpt,
  connectionLost,
  ProviderRequestError,
  responseLooksLikeHtml,
  streamFailure,
} from '../provider-errors.ts';
import { extractResponseText, providerPayload, usageFromPayload } from '../reply/payload.ts';
import { endingFromPayload } from '../reply/reply-ending.ts';
import type {
  DecodedReply,
  ProviderStreamCallbacks,
  ProviderStreamResult,
  ReplyEnding,
  TokenUsage,
} from '../stream-types.ts';
import { readJsonLines, readSse } from './stream-frames.ts';

const MAX_QUOTED_BODY_LENGTH = 260;

export async function decodeStream(
  wire: HttpWire,
  response: Pick<Response, 'body'>,
  { signal, onDelta }: ProviderStreamCallbacks,
): Promise<DecodedReply> {
  const reader = wire.createReader();
  const readFrames = wire.streamsJsonLines ? readJsonLines : readSse;
  let text = '';
  let usage: TokenUsage | undefined;
  let ending: ReplyEnding | undefined;
  await readFrames(response, signal, (frame) => {
    // A piece is its own payload, so the frequent text frames skip the unwrapping and the search
    // for usage and ending.
    const isPiece = wire.pieceType !== undefined && frame.type === wire.pieceType;
    const payload = isPiece ? frame : providerPayload(frame);
    if (payload.type === 'error') throw streamFailure(payload);
    // The reader must see frames without text too, since it collects tool calls from them.
    const delta = reader.read(frame, payload);
    if (delta) {
      text += delta;
      onDelta(delta);
    }
    if (isPiece) return;
    // The latest figures win, and a frame without any keeps the earlier ones.
    usage = usageFromPayload(frame) ?? usage;
    ending = endingFromPayload(payload) ?? ending;
  });
  return reader.finish({ text, usage, ending });
}

async function readStream(call: ModelCall, wire: HttpWire, response: Response): Promise<ProviderStreamResult> {
  const result = callResult(call, await decodeStream(wire, response, call));
  // Text of blanks alone counts as empty, but a reply that holds actions may come without text.
  if (result.text.trim() || holdsActions(result)) return result;
  throw emptyReplyError(result, `${call.provider.name} 完成了请求，但没有返回正文或有效工具调用。`, true);
}

/** For a service that ignored the request to stream. */
async function readDocument(call: ModelCall, wire: HttpWire, response: Response): Promise<ProviderStreamResult> {
  const { name } = call.provider;
  const body = await response.text().catch((error: unknown) => {
    throw connectionLost(error);
  });
  // Checked before parsing, so that a web page gets the hint about the base address and not the
  // message about invalid JSON.
  if (responseLooksLikeHtml(response, body))
    throw new ProviderRequestError(`${name} 返回了网页而不是模型 JSON。请检查 API Base URL 是否指向模型接口根地址。`);
  const parsed = parseJson(body);
  if (parsed === undefined) {
    const type = response.headers.get('content-type') ?? '';
    const detail = bodyExcerpt(body, MAX_QUOTED_BODY_LENGTH);
    throw new ProviderRequestError(
      `${name} 返回了无法解析的非 JSON 响应${type && `（${type}）`}${detail && `：${detail}`}`,
    );
  }

  const document = asRecord(parsed);
  const payload = providerPayload(document);
  // The wire's own usage comes first. Its other fields are spread last below, so they replace the
  // general text and ending.
  const { usage = usageFromPayload(document), ...reply } = wire.readDocument(document, payload);
  const text = extractResponseText(document);
  const result = callResult(call, { text, usage, ending: endingFromPayload(payload), ...reply });
  if (result.text) call.onDelta(result.text);
  else if (!holdsActions(result)) throw emptyReplyError(result, `${name} 返回了无法识别的响应格式。`, false);
  return result;
}

export function readHttpReply(call: ModelCall, wire: HttpWire, response: Response): Promise<ProviderStreamResult> {
  const type = response.headers.get('content-type') ?? '';
  // JSON lines count as a stream only for a wire that uses them. A response without a content type
  // is read as a document.
  const isStream = /text\/event-stream/i.test(type) || (wire.streamsJsonLines && /ndjson|jsonl/i.test(type));
  return (isStream ? readStream : readDocument)(call, wire, response);
}

import { asRecord, asText, parseJson } from '../../contracts/values.ts';
import { networkErrorLabel } from './provider-network.ts';

export class ProviderRequestError extends Error {
  override readonly name = 'ProviderRequestError';

  constructor(
    message: string,
    /** Trying again, here or at another provider, can help. */
    readonly retryable = false,
    readonly status?: number,
  ) {
    super(message);
  }
}

/** A reply broke off. Whoever reads a stream doesn't know whose it is: the call makes this a `ProviderRequestError`. */
export class BrokenReplyError extends Error {
  constructor(
    message: string,
    readonly retryable: boolean,
    readonly status?: number,
  ) {
    super(message);
  }

  of(providerName: string): ProviderRequestError {
    return new ProviderRequestError(`${providerName} ${this.message}`, this.retryable, this.status);
  }
}

/** A server may say so under a status that promised a reply. */
export class InputTooLongError extends ProviderRequestError {
  constructor() {
    super(TOO_LONG_MESSAGE);
  }
}

const MAX_MESSAGE_DETAIL_LENGTH = 240;
const QUOTA =
  /quota[_ -]?exhausted|insufficient[_ -]?quota|quota has been exhausted|credit balance|余额不足|额度(?:不足|用尽)/i;
const TOO_LONG =
  /context (?:length|size)|context_length_exceeded|prompt is too long|exceeds the maximum number of tokens/i;
const TOO_LONG_MESSAGE = '对话超出了模型的上下文长度。请用 /compact 压缩早期内容后重试，或换用上下文更长的模型。';
const BAD_KEY = /invalid[_ -]?api[_ -]?key|unauthorized/i;
const NO_ACCESS = /forbidden|permission denied/i;
const TRANSIENT =
  /timeout|timed out|throttl|temporar|service unavailable|network|connection|ECONN|ENOTFOUND|EAI_AGAIN|socket|fetch failed/i;
const REFUSAL =
  /unknown|unsupported|unrecognized|invalid|not supported|extra inputs|unexpected|does not support|must not/i;
const HTML_START = /^\s*<(?:!doctype|html)\b/i;
const FINAL_STATUSES = [400, 401, 402, 403, 404, 405, 422];
const TRANSIENT_STATUSES = [408, 409, 429];

/** How services name inside a stream what a status would have said before it. Any other failure is their own. */
const REPORTED_STATUSES: [wording: RegExp, status: number][] = [
  [/authentication|api_key/, 401],
  [/quota|billing/, 402],
  [/permission/, 403],
  [/rate_limit/, 429],
  [/invalid/, 400],
];

/** The first row whose status or wording matches gives the message. */
const ADVICE: { status?: number; wording?: RegExp; message: string }[] = [
  { wording: TOO_LONG, message: TOO_LONG_MESSAGE },
  { status: 402, wording: QUOTA, message: '当前 API Key 的额度已用尽，请更换密钥或提升服务商额度后再试。' },
  { status: 401, wording: BAD_KEY, message: 'API Key 无效或已失效，请在设置中重新保存后再试。' },
  {
    wording: /upstream access forbidden/i,
    message: '上游服务拒绝访问，请检查当前账号是否拥有该模型的调用权限，或联系服务商。',
  },
  { status: 403, wording: NO_ACCESS, message: '当前账号或模型没有访问权限，请检查服务商授权和模型权限。' },
  { status: 404, message: '未找到模型接口，请检查 API Base URL 或接口协议。' },
  { status: 408, message: '模型服务响应超时，请稍后重试。' },
  { status: 429, message: '请求过于频繁或额度不足，请稍后重试或检查账户额度。' },
];

/** A body as one short line. */
export function bodyExcerpt(body: string, maxLength: number): string {
  return body.replace(/\s+/g, ' ').trim().slice(0, maxLength);
}

/** What an error body or an error frame says, wherever its service puts that. */
export function reportedMessage(payload: unknown): string {
  const { error, message } = asRecord(Array.isArray(payload) ? payload[0] : payload);
  return asText(asRecord(error).message) || asText(message) || asText(error);
}

export function providerErrorMessage(
  status: number | undefined,
  statusText: string,
  raw: string,
  html = false,
): string {
  if (html || HTML_START.test(raw)) return '服务返回了网页而不是模型响应，请检查 API Base URL 和接口协议。';
  const payload = parseJson(raw);
  const detail = bodyExcerpt(payload === undefined ? raw : reportedMessage(payload), MAX_MESSAGE_DETAIL_LENGTH);
  const advice = ADVICE.find((row) => (status !== undefined && row.status === status) || row.wording?.test(detail));
  if (advice) return advice.message;
  if (status === undefined) return detail || statusText;
  if (status >= 500) return detail ? `上游模型服务暂时不可用：${detail}` : '上游模型服务暂时不可用，请稍后重试。';
  return detail || statusText || `HTTP ${status}`;
}

export function providerFailureIsRetryable(status: number | undefined, detail = ''): boolean {
  if ([QUOTA, BAD_KEY, NO_ACCESS, TOO_LONG].some((wording) => wording.test(detail))) return false;
  if (status === undefined) return TRANSIENT.test(detail);
  if (FINAL_STATUSES.includes(status)) return false;
  return TRANSIENT_STATUSES.includes(status) || status >= 500 || TRANSIENT.test(detail);
}

export const isTooLongRefusal = (detail: string) => TOO_LONG.test(detail);

/** The service refuses some field of the request; the caller tests which one the detail names. */
export function isFieldRefusal(status: number | undefined, detail: string): boolean {
  return (status === 400 || status === 422) && REFUSAL.test(detail);
}

export function responseLooksLikeHtml(response: Pick<Response, 'headers'>, body = ''): boolean {
  return (
    /text\/html|application\/xhtml\+xml/i.test(response.headers.get('content-type') ?? '') || HTML_START.test(body)
  );
}

function reportedStatus(type: unknown, code: unknown): number {
  const status = Number(code);
  if (status >= 400 && status < 600) return status;
  const name = `${asText(type)} ${asText(code)}`;
  return REPORTED_STATUSES.find(([wording]) => wording.test(name))?.[1] ?? 500;
}

/** A failure that a service reports in the middle of a stream that began well. */
export function streamFailure(payload: unknown): BrokenReplyError | InputTooLongError {
  const { type, code } = asRecord(asRecord(payload).error ?? payload);
  const status = reportedStatus(type, code);
  const body = JSON.stringify({ type, code, message: reportedMessage(payload) });
  if (isTooLongRefusal(body)) return new InputTooLongError();
  const message = `请求失败：${providerErrorMessage(status, '', body)}`;
  return new BrokenReplyError(message, providerFailureIsRetryable(status, body), status);
}

export function connectionLost(error: unknown): BrokenReplyError {
  return new BrokenReplyError(`网络连接中断：回答还没有收完（${networkErrorLabel(error)}），请稍后重试。`, true);
}

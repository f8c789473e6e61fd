// Sends a call of an HTTP family. A refused optional capability is given up, each once, and the request sent again.

import { errorMessage } from '../../../contracts/errors.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import { isCacheMarkRefusal } from '../capabilities/prompt-cache-support.ts';
import {
  applyNativeReasoningPlan,
  isNativeReasoningRejection,
  nativeReasoningFallbackBody,
  withoutReasoningPlan,
} from '../capabilities/reasoning-support.ts';
import { demandsReasoningEcho, withoutReasoningEcho } from '../families/chat-vendors.ts';
import type { HttpWire } from '../families/family.ts';
import { directChatEndpoints } from '../families/versioned-address.ts';
import { type ModelCall, nativeTools, switchToTextProtocol, systemText } from '../model-call.ts';
import {
  isFieldRefusal,
  isTooLongRefusal,
  ProviderRequestError,
  providerErrorMessage,
  providerFailureIsRetryable,
  responseLooksLikeHtml,
} from '../provider-errors.ts';
import { providerAuthenticationHeaders } from '../provider-families.ts';
import { fetchWithSystemNetworkFallback } from '../provider-network.ts';
import { recordsOf } from '../reply/payload.ts';

const MAX_DETAIL_LENGTH = 1_600;
const MAX_QUOTED_REASON_LENGTH = 220;

/** One request with its reply. The body of a refusal has been read; that of a success has not. */
interface Exchange {
  url: string;
  body: JsonObject;
  response: Response;
  refusalText: string;
}

interface Refusal {
  status: number;
  detail: string;
  body: JsonObject;
}

/** The body to send next, when the refusal concerns this capability. */
type Downgrade = (call: ModelCall, refusal: Refusal, wire: HttpWire) => JsonObject | undefined;

const enlargeContext: Downgrade = ({ provider }, { detail, body }, wire) =>
  isTooLongRefusal(detail) ? wire.context?.enlarge(body, provider) : undefined;

/** No notice: the user loses nothing but the discount. */
const dropCacheMarks: Downgrade = ({ refused }, { status, detail, body }, { cacheFields = {} }) => {
  const rest = Object.fromEntries(Object.entries(body).filter(([name]) => !(name in cacheFields)));
  if (Object.keys(rest).length === Object.keys(body).length || !isCacheMarkRefusal(status, detail)) return undefined;
  refused.add('cache');
  return rest;
};

/** The status alone decides: services word this refusal in too many ways. */
const dropPriorityTier: Downgrade = ({ provider, notices }, { status, detail, body }) => {
  const { service_tier: tier, ...rest } = body;
  if (tier !== 'priority' || ![400, 404, 422].includes(status)) return undefined;
  const reason = detail && ` 原因：${detail.slice(0, MAX_QUOTED_REASON_LENGTH)}`;
  notices.push(`当前 ${provider.name} 端点不支持优先服务层，已自动回退到标准速度继续运行。${reason}`);
  return rest;
};

/** Some gateways stream a model's reasoning and then refuse to take it back. */
const dropReasoningEcho: Downgrade = ({ provider }, { status, detail, body }) => {
  if (!isFieldRefusal(status, detail) || !detail.includes('reasoning_content')) return undefined;
  const messages = recordsOf(body.messages);
  if (demandsReasoningEcho(provider) || !messages.some((message) => 'reasoning_content' in message)) return undefined;
  return { ...body, messages: withoutReasoningEcho(messages) };
};

/** First only what the service names; after a second refusal everything that the plan has left. */
const dropReasoningFields: Downgrade = ({ provider, reasoningPlan: plan, refused, notices }, refusal) => {
  if (!plan || !isNativeReasoningRejection(refusal.status, refusal.detail, plan)) return undefined;
  if (refused.has('reasoning')) return withoutReasoningPlan(refusal.body, plan);
  refused.add('reasoning');
  notices.push(
    `当前 ${provider.model} 或 API 端点不接受 ${plan.profile} 原生控制，已仅撤回该可选参数；Quillfen 的计划、工具、证据与完成度门控仍继续生效。`,
  );
  return nativeReasoningFallbackBody(refusal.body, plan, refusal.detail);
};

const dropNativeTools: Downgrade = (call, { status, detail, body }, wire) => {
  if (!switchToTextProtocol(call, status, detail)) return undefined;
  call.notices.push(
    `当前 ${call.provider.model} 或 API 端点不接受原生工具字段，已切换为带本轮随机标识的宿主文本动作协议；参数、权限、审批、证据和完成度门禁保持不变。`,
  );
  return textToolFallbackBody(body, wire, systemText(call));
};

/** In the order of trying. Each leaves a body to which it doesn't apply again, but for a context that can still grow. */
const DOWNGRADES = [
  enlargeContext,
  dropCacheMarks,
  dropPriorityTier,
  dropReasoningEcho,
  dropReasoningFields,
  dropNativeTools,
];

function textToolFallbackBody(body: JsonObject, wire: HttpWire, system: string): JsonObject {
  const { tools: _tools, tool_choice: _choice, parallel_tool_calls: _parallel, toolConfig: _config, ...rest } = body;
  return { ...rest, ...wire.systemFields(system, body) };
}

export function requestBody(call: ModelCall, wire: HttpWire): JsonObject {
  const tools = nativeTools(call);
  const body = {
    ...wire.body(call.provider, systemText(call), call.items),
    ...(tools.length > 0 && wire.toolFields(tools, call.actionLimit)),
    ...(call.marksCache && wire.cacheFields),
    ...(call.wantsPriorityTier && { service_tier: 'priority' }),
  };
  return applyNativeReasoningPlan(body, call.reasoningPlan);
}

/** The status of a refusal says enough when its body can't be read. */
const textOrNothing = (response: Response) => response.text().catch(() => '');

async function send(call: ModelCall, wire: HttpWire, url: string, wanted: JsonObject): Promise<Exchange> {
  const { provider, apiKey, signal } = call;
  const body = wire.withLimits?.(wanted, provider) ?? wanted;
  const headers = {
    'content-type': 'application/json',
    ...providerAuthenticationHeaders(provider, apiKey),
    ...wire.headers,
  };
  try {
    const init = { method: 'POST', headers, body: JSON.stringify(body), signal };
    const response = await fetchWithSystemNetworkFallback(url, init);
    return { url, body, response, refusalText: response.ok ? '' : await textOrNothing(response) };
  } catch (error) {
    throw new ProviderRequestError(`${provider.name} 网络连接失败：${errorMessage(error)}`, true);
  }
}

function refusalOf({ response, refusalText, body }: Exchange): Refusal {
  return { status: response.status, detail: refusalText.slice(0, MAX_DETAIL_LENGTH), body };
}

/** Sends again for as long as the service refuses something that the call can do without. */
async function sendUntilTaken(call: ModelCall, wire: HttpWire, first: Exchange, downgrades = DOWNGRADES) {
  let exchange = first;
  while (!exchange.response.ok) {
    const refusal = refusalOf(exchange);
    const body = downgrades.reduce<JsonObject | undefined>(
      (found, give) => found ?? give(call, refusal, wire),
      undefined,
    );
    if (!body) return exchange;
    exchange = await send(call, wire, exchange.url, body);
  }
  return exchange;
}

function failureMessage(response: Response, text: string): string {
  return providerErrorMessage(response.status, response.statusText, text, responseLooksLikeHtml(response, text));
}

async function sendToFirstWorkingEndpoint(call: ModelCall, wire: HttpWire, firstBody: JsonObject): Promise<Exchange> {
  let body = firstBody;
  let lastError = '';
  for (const url of directChatEndpoints(call.provider.baseUrl)) {
    const exchange = await sendUntilTaken(call, wire, await send(call, wire, url, body), [dropPriorityTier]);
    const { response } = exchange;
    if (!responseLooksLikeHtml(response) && response.status !== 404 && response.status !== 405) return exchange;
    body = exchange.body;
    lastError = failureMessage(response, response.ok ? await textOrNothing(response) : exchange.refusalText);
  }
  throw new ProviderRequestError(
    `${call.provider.name} 直连接口未找到可用的 JSON/SSE 端点。请检查 API Base URL；Quillfen 已自动尝试 /v1/chat/completions 与 /chat/completions。 ${lastError}`,
  );
}

/** The exchange in which the service took the call. The reply is still unread. */
export async function sendHttpRequest(call: ModelCall, wire: HttpWire, body: JsonObject): Promise<Exchange> {
  const { provider } = call;
  const first = await (provider.protocol === 'direct'
    ? sendToFirstWorkingEndpoint(call, wire, body)
    : send(call, wire, wire.url(provider), body));
  const exchange = await sendUntilTaken(call, wire, first);
  if (exchange.response.ok) return exchange;

  const { status, detail } = refusalOf(exchange);
  const message = `${provider.name} 请求失败（${status}）：${failureMessage(exchange.response, detail)}`;
  throw new ProviderRequestError(message, providerFailureIsRetryable(status, detail), status);
}

/*
 * Applies one provider form to the settings object it is given and leaves writing to disk to the
 * caller. The choices, the budget and the sealing of the key come first, since each of them can
 * refuse the request, and only then is the provider found or created. The connection is applied
 * before the models, because the choice of models reads the `configured` flag set there.
 */
import { randomUUID } from 'node:crypto';
import {
  type AppSettings,
  AUTH_MODES,
  PROVIDER_PROTOCOLS,
  type ProviderConfig,
  type ProviderInput,
  REASONING_TRANSPORTS,
  TOOL_TRANSPORTS,
  VISION_TRANSPORTS,
} from '../../../contracts/settings.ts';
import { isOneOf, trimmedText } from '../../../contracts/values.ts';
import { secureStorageUnavailable } from '../../base/platform.ts';
import type { SecretStore } from '../../base/secret-store.ts';
import { checkedContextBudget } from '../context-budget.ts';
import { filledText } from '../stored-values.ts';
import { normalizedLocalVisionSettings } from './local-vision.ts';
import { findProvider } from './provider-keys.ts';
import { blankProvider } from '../../../contracts/provider-presets.ts';
import { cleanSelectedModels, MAX_MODEL_ID_LENGTH } from './read-providers.ts';

/**
 * Optional fields with their allowed values and the message shown on refusal. The protocol is
 * missing here because it is required and so is checked even when undefined.
 */
const CHOICES: [field: keyof ProviderInput, values: readonly string[], refusal: string][] = [
  ['reasoningTransport', REASONING_TRANSPORTS, '原生推理控制类型无效。'],
  ['toolTransport', TOOL_TRANSPORTS, '工具调用传输类型无效。'],
  ['visionTransport', VISION_TRANSPORTS, '视觉输入能力类型无效。'],
  ['authMode', AUTH_MODES, 'API 认证方式无效。'],
];

function checkChoices(input: ProviderInput): void {
  for (const [field, values, refusal] of CHOICES) {
    // An omitted field means that the provider keeps its current value, so it is not an error.
    if (input[field] !== undefined && !isOneOf(values, input[field])) throw new Error(refusal);
  }
  if (!isOneOf(PROVIDER_PROTOCOLS, input.protocol)) throw new Error('模型服务协议无效。');
}

function sealKey(apiKey: string, secrets: SecretStore, platform: NodeJS.Platform): string | undefined {
  // An empty key asks for no change. Returning before the availability check lets other fields be
  // saved while secure storage is unavailable.
  if (!apiKey) return undefined;
  if (!secrets.available()) throw secureStorageUnavailable('保存 API Key', platform);
  return secrets.seal(apiKey);
}

function applyConnection(provider: ProviderConfig, input: ProviderInput): void {
  provider.name = trimmedText(input.name);
  // Only an explicit false leaves the provider unconfigured; an omitted flag counts as configured.
  provider.configured = input.configured !== false;
  provider.protocol = input.protocol;
  provider.baseUrl = trimmedText(input.baseUrl).replace(/\/$/, '');
  provider.reasoningTransport = input.reasoningTransport ?? provider.reasoningTransport;
  provider.toolTransport = input.toolTransport ?? provider.toolTransport;
  provider.visionTransport = input.visionTransport ?? provider.visionTransport;
  provider.authMode = input.authMode ?? provider.authMode;
  if (typeof input.requiresApiKey !== 'boolean') return;
  provider.requiresApiKey = input.requiresApiKey;
  // The region follows the need for a key. Without one it becomes 'local'; when a key is required,
  // 'local' changes to 'international' and a region such as 'domestic' stays.
  if (!input.requiresApiKey) provider.region = 'local';
  else if (provider.region === 'local') provider.region = 'international';
}

function applyModels(provider: ProviderConfig, input: ProviderInput): void {
  const model = trimmedText(input.model);
  if (input.draftModel !== undefined) provider.draftModel = trimmedText(input.draftModel, MAX_MODEL_ID_LENGTH);
  // A list that was sent replaces the old one even when it is empty. The single model is filled in
  // only when no list was sent.
  if (input.selectedModels !== undefined) provider.selectedModels = cleanSelectedModels(input.selectedModels);
  else if (provider.configured && provider.selectedModels.length === 0) {
    provider.selectedModels = cleanSelectedModels([model]);
  }
  // The active model must be one of the selected: with `['a', 'b']` and model 'm' it becomes 'a'.
  // With nothing selected, 'm' is kept.
  provider.model = provider.selectedModels.includes(model) ? model : (provider.selectedModels[0] ?? model);
}

export function saveProvider(
  settings: AppSettings,
  input: ProviderInput,
  secrets: SecretStore,
  platform: NodeJS.Platform,
): void {
  checkChoices(input);
  const budget = checkedContextBudget(input.contextBudgetTokens, '上下文预算应为 8,000–2,000,000 tokens。');
  const sealedKey = sealKey(trimmedText(input.apiKey), secrets, platform);

  const id = filledText(input.id) ?? `custom-${randomUUID()}`;
  const provider = findProvider(settings, id) ?? blankProvider(id);
  // `includes` compares by identity, so a provider found in the list is changed in place and only
  // a new blank one is added.
  if (!settings.providers.includes(provider)) settings.providers.push(provider);
  applyConnection(provider, input);
  applyModels(provider, input);
  provider.contextBudgetTokens = budget ?? provider.contextBudgetTokens;
  // Clearing comes before storing, so a request that both clears and sends a key ends with the new
  // key.
  if (input.clearApiKey) delete provider.encryptedApiKey;
  if (sealedKey) provider.encryptedApiKey = sealedKey;
  if (input.activate !== false) settings.activeProviderId = id;
  // The saved provider may have lost the model or the vision support that local vision relied on,
  // so that choice is checked again.
  settings.localVision = normalizedLocalVisionSettings(settings.localVision, settings.providers);
}

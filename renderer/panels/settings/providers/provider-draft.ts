// A provider while the form edits it.

import type { ProviderCatalogModel } from '../../../../contracts/providers.ts';
import {
  DEFAULT_CONTEXT_BUDGET_TOKENS,
  type ProviderInput,
  type PublicProvider,
} from '../../../../contracts/settings.ts';
import { distinct } from '../../../../contracts/values.ts';

/**
 * The cut comes after duplicates are merged and takes from the end of the list, so the selected
 * models stay ahead of the catalog's.
 */
const MAX_MODEL_OPTIONS = 20;

export type ModelOption = Pick<ProviderCatalogModel, 'id' | 'label' | 'contextBudgetTokens'>;

/**
 * A missing key counts against a provider only where `requiresApiKey` is set, so a keyless local
 * service is online once it is configured and has one selected model.
 */
export function isProviderOnline({ configured, selectedModels, requiresApiKey, hasApiKey }: PublicProvider): boolean {
  return configured && selectedModels.length > 0 && (!requiresApiKey || hasApiKey);
}

export function newCustomProvider(): PublicProvider {
  return {
    id: `custom-${crypto.randomUUID()}`,
    name: '自定义 API',
    protocol: 'direct',
    baseUrl: '',
    model: '',
    selectedModels: [],
    draftModel: '',
    hasApiKey: false,
    configured: false,
    custom: true,
    requiresApiKey: true,
    region: 'international',
    contextBudgetTokens: DEFAULT_CONTEXT_BUDGET_TOKENS,
    reasoningTransport: 'auto',
    toolTransport: 'auto',
    visionTransport: 'auto',
    authMode: 'auto',
  };
}

/** The selected models, then the catalog's, then the default one. A later mention renames an option in its place. */
export function providerModelOptions(draft: PublicProvider, catalog: readonly ModelOption[] = []): ModelOption[] {
  const mentions: ModelOption[] = [
    ...draft.selectedModels.map((id) => ({ id, label: id })),
    ...catalog,
    ...(draft.model ? [{ id: draft.model, label: '推荐模型' }] : []),
  ];
  // A `Map` keeps a key where it was first set but holds the value set last. With `a` and `b`
  // selected, `b` again in the catalog and `a` as default, `a` stays first with the default's
  // label and `b` second with the catalog's entry.
  return [...new Map(mentions.map((option) => [option.id, option])).values()].slice(0, MAX_MODEL_OPTIONS);
}

export function formatContextBudget(tokens: number): string {
  // `Number` drops the trailing zeros that `toFixed` leaves: 1_000_000 gives "1.00" and so 1M,
  // 1_048_576 gives 1.05M, and 204_800 rounds to 205K.
  return tokens >= 1_000_000 ? `${Number((tokens / 1_000_000).toFixed(2))}M` : `${Math.round(tokens / 1_000)}K`;
}

function modelAmong(selectedModels: string[], model: string): string {
  // With nothing selected the old default is kept, so emptying the selection does not blank the
  // model.
  return selectedModels.includes(model) ? model : (selectedModels[0] ?? model);
}

export function toggleProviderModel(draft: PublicProvider, modelId: string): Partial<PublicProvider> {
  const id = modelId.trim();
  if (!id) return {};
  const others = draft.selectedModels.filter((selected) => selected !== id);
  // A shorter list means that the model was selected and has just been taken out; an equal length
  // means that it was absent, so it goes to the end.
  const selectedModels = others.length < draft.selectedModels.length ? others : [...others, id];
  return { selectedModels, model: modelAmong(selectedModels, draft.model), draftModel: '' };
}

/**
 * Unlike the toggle, this never deselects: typing a model that is already selected only makes it
 * the default.
 */
export function addProviderModel({ draftModel, selectedModels }: PublicProvider): Partial<PublicProvider> {
  const model = draftModel.trim();
  return model ? { selectedModels: distinct([...selectedModels, model]), model, draftModel: '' } : {};
}

/** Stores the draft as it stands; the active provider stays the same. */
export function autosaveInput(draft: PublicProvider, typedKey: string): ProviderInput {
  const { hasApiKey: _stored, custom: _custom, region: _region, ...fields } = draft;
  // A blank key becomes `undefined`, so the input carries no key at all rather than an empty one.
  return { ...fields, apiKey: typedKey.trim() || undefined, activate: false };
}

/** It throws the sentence for the user where the provider could not serve a run yet. */
export function saveAndUseInput(draft: PublicProvider, typedKey: string): ProviderInput {
  const input = autosaveInput(draft, typedKey);
  if (draft.selectedModels.length === 0) throw new Error('请至少选择一个要在任务中使用的模型。');
  // Either a stored key or a newly typed one will do. `input.apiKey` is already trimmed, so a key
  // of blanks counts as none.
  if (draft.requiresApiKey && !draft.hasApiKey && !input.apiKey) throw new Error('请先填写并保存此服务商需要的密钥。');
  return { ...input, model: modelAmong(draft.selectedModels, draft.model), configured: true, activate: true };
}

/**
 * Name, address and default model survive. This changes only the draft; the request to drop the
 * stored key is the `clearApiKey` that the editor adds to its save.
 */
export function clearedProvider(draft: PublicProvider): PublicProvider {
  return { ...draft, selectedModels: [], draftModel: '', configured: false, hasApiKey: false };
}

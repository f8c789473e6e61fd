import {
  LOCAL_VISION_MODES,
  LOCAL_VISION_QUALITIES,
  type LocalVisionSettings,
  type ProviderConfig,
} from '../../../contracts/settings.ts';
import { asRecord, oneOf, trimmedText } from '../../../contracts/values.ts';
import { MAX_MODEL_ID_LENGTH } from './read-providers.ts';

const MAX_PROVIDER_ID_LENGTH = 120;

function servesLocalVision({ region, configured, visionTransport, selectedModels }: ProviderConfig, model: string) {
  return region === 'local' && configured && visionTransport !== 'none' && selectedModels.includes(model);
}

/** The chosen local model stays only while its provider can serve it. */
export function normalizedLocalVisionSettings(value: unknown, providers: ProviderConfig[]): LocalVisionSettings {
  const stored = asRecord(value);
  const localProviderId = trimmedText(stored.localProviderId, MAX_PROVIDER_ID_LENGTH);
  const localModel = trimmedText(stored.localModel, MAX_MODEL_ID_LENGTH);
  const provider = providers.find(({ id }) => id === localProviderId);
  return {
    mode: oneOf(LOCAL_VISION_MODES, stored.mode, 'auto'),
    quality: oneOf(LOCAL_VISION_QUALITIES, stored.quality, 'balanced'),
    ...(provider && servesLocalVision(provider, localModel) && { localProviderId, localModel }),
    enableOcr: stored.enableOcr !== false,
    enableDocumentParsing: stored.enableDocumentParsing !== false,
    enableGisMetadata: stored.enableGisMetadata !== false,
  };
}

export function defaultLocalVisionSettings(): LocalVisionSettings {
  return normalizedLocalVisionSettings({}, []);
}

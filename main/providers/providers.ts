export { isRawToolProtocolText, normalizeProviderBaseUrl } from '../../contracts/providers.ts';
export { generalInstructions, professionalInstructions } from './base-instructions.ts';
export { nativeToolCapabilityKey, rejectedNativeToolProfiles } from './capabilities/native-tool-support.ts';
export { ProviderRequestError } from './provider-errors.ts';
export { probeProvider } from './provider-probe.ts';
export { fetchProviderStream } from './provider-stream.ts';
export { waitForReconnect } from './reconnect-wait.ts';
export { combinedUsage } from './reply/payload.ts';
export { isCutOff } from './reply/reply-ending.ts';
export { parsedToolArguments } from './reply/tool-fragments.ts';
export type {
  ProviderStreamCallbacks,
  ProviderStreamInput,
  ProviderStreamResult,
  TokenUsage,
} from './stream-types.ts';

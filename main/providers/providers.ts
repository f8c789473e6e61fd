export { isRawToolProtocolText, normalizeProviderBaseUrl } from '../../contracts/providers.ts';
export { generalInstructions, professionalInstructions } from './base-instructions.ts';
export { demoAnswer, streamDemo, streamStaticAnswer } from './demo-answer.ts';
export { nativeToolCapabilityKey, rejectedNativeToolProfiles } from './native-tool-support.ts';
export { combinedUsage } from './payload.ts';
export { ProviderRequestError } from './provider-errors.ts';
export { probeProvider } from './provider-probe.ts';
export { fetchProviderStream } from './provider-stream.ts';
export { isCutOff } from './reply-ending.ts';
export { waitForReconnect } from './reconnect-wait.ts';
export type {
  ProviderStreamCallbacks,
  ProviderStreamInput,
  ProviderStreamResult,
  TokenUsage,
} from './stream-types.ts';
export { parsedToolArguments } from './tool-fragments.ts';

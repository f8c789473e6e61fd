/*
 * Describes the app's settings and its model providers, in the forms they take in storage, in the
 * main process and on pages. The constant lists exist at run time and also yield the union types,
 * so a value and its type can't drift apart. AppSettings holds ProviderConfig entries with sealed
 * keys, while PublicSettings carries PublicProvider entries that tell only whether a key exists.
 * Changes come in through ProviderInput, which may bring a plain key, and through SettingsInput,
 * which leaves out the providers and both workspace lists.
 */
import type { ShortcutOverrides } from './shortcuts.ts';

/**
 * `as const` keeps the literal texts; without it ProviderProtocol would widen to string and accept
 * anything. The same holds for the lists below.
 */
export const PROVIDER_PROTOCOLS = [
  'openai-responses',
  'direct',
  'openai-compatible',
  'anthropic',
  'google',
  'ollama',
  'cohere',
  'bedrock',
] as const;
export const REASONING_TRANSPORTS = [
  'auto',
  'none',
  'reasoning-effort',
  'openrouter-reasoning',
  'dashscope-thinking',
] as const;
export const TOOL_TRANSPORTS = ['auto', 'native', 'text'] as const;
export const VISION_TRANSPORTS = ['auto', 'native', 'none'] as const;
export const AUTH_MODES = ['auto', 'bearer', 'api-key', 'x-api-key', 'x-goog-api-key', 'none'] as const;
export type ProviderProtocol = (typeof PROVIDER_PROTOCOLS)[number];
export type ReasoningTransport = (typeof REASONING_TRANSPORTS)[number];
export type ToolTransport = (typeof TOOL_TRANSPORTS)[number];
export type VisionTransport = (typeof VISION_TRANSPORTS)[number];
export type AuthMode = (typeof AUTH_MODES)[number];
export type ProviderRegion = 'international' | 'domestic' | 'local';

/**
 * contextBudgetTokens is a plain number, so its type doesn't hold a value to this range.
 */
export const MIN_CONTEXT_BUDGET_TOKENS = 8_000;
export const MAX_CONTEXT_BUDGET_TOKENS = 2_000_000;
export const DEFAULT_CONTEXT_BUDGET_TOKENS = 128_000;

export interface ProviderConfig {
  id: string;
  name: string;
  protocol: ProviderProtocol;
  baseUrl: string;
  model: string;
  selectedModels: string[];
  draftModel: string;
  configured: boolean;
  custom: boolean;
  requiresApiKey: boolean;
  region: ProviderRegion;
  contextBudgetTokens: number;
  reasoningTransport: ReasoningTransport;
  toolTransport: ToolTransport;
  visionTransport: VisionTransport;
  authMode: AuthMode;
  /** Sealed by the secret store; never reaches a page. */
  encryptedApiKey?: string;
}

/**
 * Omit works on types alone. An object built by spreading a ProviderConfig still compiles with
 * encryptedApiKey inside, so the field has to be taken out of the value itself.
 */
export type PublicProvider = Omit<ProviderConfig, 'encryptedApiKey'> & { hasApiKey: boolean };

/**
 * Name, protocol, address and model are required, and the other settable fields may be left out.
 * `custom`, `region` and the sealed key can't be given at all. Because clearApiKey is separate
 * from apiKey, removing a key can be told apart from not mentioning it.
 */
export interface ProviderInput
  extends Pick<ProviderConfig, 'name' | 'protocol' | 'baseUrl' | 'model'>,
    Partial<Omit<ProviderConfig, 'name' | 'protocol' | 'baseUrl' | 'model' | 'custom' | 'region' | 'encryptedApiKey'>> {
  apiKey?: string;
  clearApiKey?: boolean;
  activate?: boolean;
}

/** A provider with its plain key, inside the main process only. The key is empty where none is needed. */
export interface ProviderCandidate {
  provider: ProviderConfig;
  apiKey: string;
}

export interface ProviderRuntime {
  provider: ProviderConfig;
  apiKey?: string;
  usable: boolean;
}

/** The professional profile that stands for no field at all. */
export const GENERAL_PROFILE = '通用模式';

export const LOCAL_VISION_MODES = ['auto', 'local-only', 'online-first'] as const;
export const LOCAL_VISION_QUALITIES = ['fast', 'balanced', 'precise'] as const;

/**
 * `mode` and `quality` take their types from the lists above, so a new choice is added there
 * alone.
 */
export interface LocalVisionSettings {
  mode: (typeof LOCAL_VISION_MODES)[number];
  quality: (typeof LOCAL_VISION_QUALITIES)[number];
  localProviderId?: string;
  localModel?: string;
  enableOcr: boolean;
  enableDocumentParsing: boolean;
  enableGisMetadata: boolean;
}

export interface RecentWorkspace {
  name: string;
  path: string;
  lastOpenedAt: string;
}

export type WindowCloseBehavior = 'minimize' | 'quit';

/**
 * Only the exact text 'quit' quits. A missing, damaged or differently cased value, such as 'Quit',
 * falls back to 'minimize' instead of failing.
 */
export function normalizeWindowCloseBehavior(value: unknown): WindowCloseBehavior {
  return value === 'quit' ? 'quit' : 'minimize';
}

/** The settings as the store document holds them. */
export interface AppSettings {
  activeProviderId: string;
  /** Empty when no project is open. */
  workspacePath: string;
  recentWorkspaces: RecentWorkspace[];
  /**
   * Stays with the stored form: PublicSettings and SettingsInput both omit it.
   */
  hiddenRecentWorkspaces: string[];
  professionalProfile: string;
  providers: ProviderConfig[];
  autoFailover: boolean;
  localVision: LocalVisionSettings;
  windowCloseBehavior: WindowCloseBehavior;
  shortcutOverrides: ShortcutOverrides;
  pythonPath?: string;
  rscriptPath?: string;
}

/** The settings as pages see them: without key material. */
export interface PublicSettings extends Omit<AppSettings, 'providers' | 'hiddenRecentWorkspaces'> {
  providers: PublicProvider[];
  /** The active provider needs a key and has none. */
  demoMode: boolean;
}

export type SettingsInput = Partial<Omit<AppSettings, 'providers' | 'recentWorkspaces' | 'hiddenRecentWorkspaces'>>;

/**
 * The type doesn't tie `readOnly` to the mode 'read-only', so neither can be derived from the
 * other by type alone.
 */
export interface DataRecoveryStatus {
  mode: 'normal' | 'fresh' | 'recovered' | 'read-only';
  readOnly: boolean;
  message: string;
  primaryPath: string;
  quarantinedPath?: string;
  recoveredFrom?: string;
  error?: string;
}

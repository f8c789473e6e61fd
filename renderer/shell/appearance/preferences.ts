/*
 * Defines the appearance preferences, how they are read back from stored text and which CSS
 * variables follow from them. Reading checks each field separately, so one bad value falls back
 * without costing the others.
 */
import { asRecord, isOneOf, oneOf, parseJson } from '../../../contracts/values.ts';
import type { CustomThemeImage } from '../../../contracts/window.ts';
import type { StoredValue } from '../../kit/kit.ts';
import { findScene } from './scenes.ts';

/**
 * These lists serve twice: as the values accepted at run time and, through `as const`, as the
 * source of the types. A value added here widens both.
 */
const MODES = ['light', 'dark', 'system'] as const;
const MOTION_LEVELS = ['off', 'gentle', 'vivid'] as const;
const IMAGE_FORMATS = ['png', 'jpeg', 'gif', 'webp', 'bmp', 'avif'] as const;
export const ACCENTS = ['neutral', 'blue', 'green', 'violet', 'rose', 'orange'] as const;
const PLAIN_GLOW = '#d9e7f6';

export type Accent = (typeof ACCENTS)[number];
/**
 * The picture's data stays out of the preferences, which only name it; it is loaded by id and
 * format.
 */
export type CustomTheme = Omit<CustomThemeImage, 'dataUrl'>;

export interface AppearancePreferences {
  mode: (typeof MODES)[number];
  accent: Accent;
  /** `none`, a built-in scene's id, or `custom` while there is a `customTheme`. */
  scene: string;
  motion: (typeof MOTION_LEVELS)[number];
  customTheme?: CustomTheme;
}

export const defaultAppearance: AppearancePreferences = {
  mode: 'light',
  accent: 'neutral',
  scene: 'none',
  motion: 'gentle',
};

export const accentPalettes: Record<Accent, { label: string; accent: string; soft: string; hover: string }> = {
  neutral: { label: '默认', accent: '#44576b', soft: '#e8edf2', hover: '#dce6ee' },
  blue: { label: '蓝色', accent: '#376bc5', soft: '#e5edfc', hover: '#d5e3fb' },
  green: { label: '绿色', accent: '#327b57', soft: '#e4f2e9', hover: '#d3e9dc' },
  violet: { label: '紫色', accent: '#7657b7', soft: '#eee8fb', hover: '#e4d9f8' },
  rose: { label: '玫红', accent: '#b75483', soft: '#f9e9f0', hover: '#f4dce8' },
  orange: { label: '暖橙', accent: '#a25c2b', soft: '#fbede1', hover: '#f6dfc7' },
};

/**
 * All or nothing: an id that is not 36 hex digits or hyphens, a name that is not text or an
 * unknown format discards the whole record.
 */
function readCustomTheme(value: unknown): CustomTheme | undefined {
  const { id, name, format } = asRecord(value);
  const isWhole = typeof id === 'string' && /^[0-9a-f-]{36}$/i.test(id) && typeof name === 'string';
  return isWhole && isOneOf(IMAGE_FORMATS, format) ? { id, name, format } : undefined;
}

/**
 * `custom` survives only with a readable record. A stored mode of `dusk` with accent `blue` comes
 * back as `light` and `blue`.
 */
function readAppearance(text: string | null): AppearancePreferences {
  const stored = asRecord(parseJson(text ?? ''));
  const customTheme = readCustomTheme(stored.customTheme);
  return {
    mode: oneOf(MODES, stored.mode, defaultAppearance.mode),
    accent: oneOf(ACCENTS, stored.accent, defaultAppearance.accent),
    scene: stored.scene === 'custom' && customTheme ? 'custom' : (findScene(stored.scene)?.id ?? 'none'),
    motion: oneOf(MOTION_LEVELS, stored.motion, defaultAppearance.motion),
    ...(customTheme && { customTheme }),
  };
}

export const storedAppearance: StoredValue<AppearancePreferences> = {
  key: 'quillfen.appearance.v1',
  parse: readAppearance,
  format: JSON.stringify,
  shared: true,
};

/**
 * Gives a complete CSS value: `blob:x` becomes `url("blob:x")`, and a missing address becomes
 * `none`.
 */
export function pictureReference(address: string | undefined): string {
  return address ? `url("${address}")` : 'none';
}

/**
 * Returns the same five names for every choice. `useAppliedAppearance` sets properties but removes
 * none, so a name left out here would keep its value from the former theme. A custom scene has no
 * glow of its own unless `findScene` knows it, and takes `PLAIN_GLOW`.
 */
export function themeVariables(
  { accent, scene }: AppearancePreferences,
  customThemeUrl: string,
): Record<string, string> {
  const palette = accentPalettes[accent];
  const builtIn = findScene(scene);
  return {
    '--theme-accent': palette.accent,
    '--theme-accent-soft': palette.soft,
    '--theme-accent-hover': palette.hover,
    '--theme-scene-image': pictureReference(scene === 'custom' ? customThemeUrl : builtIn?.picture),
    '--theme-scene-glow': builtIn?.glow ?? PLAIN_GLOW,
  };
}

/*
 * Gathers the bundled wallpapers into one read-only list and finds an entry by its id. Every entry
 * has a still picture and a glow colour, and the two moving scenes add a video on top. Those two
 * reuse the picture and glow of a still scene: `aurora-flow` shares them with `aurora`, and
 * `ocean-shimmer` with `ocean-light`. The list is built once when the module loads and holds no
 * state after that.
 */
import aurora from '../../../assets/scenes/aurora.svg';
import auroraFlow from '../../../assets/scenes/aurora-flow.webm';
import blueHour from '../../../assets/scenes/blue-hour.svg';
import dawnFields from '../../../assets/scenes/dawn-fields.svg';
import desertWind from '../../../assets/scenes/desert-wind.svg';
import lunarNight from '../../../assets/scenes/lunar-night.svg';
import oceanLight from '../../../assets/scenes/ocean-light.svg';
import oceanShimmer from '../../../assets/scenes/ocean-shimmer.webm';
import quietForest from '../../../assets/scenes/quiet-forest.svg';
import roseClouds from '../../../assets/scenes/rose-clouds.svg';
import snowValley from '../../../assets/scenes/snow-valley.svg';
import starlitCity from '../../../assets/scenes/starlit-city.svg';

export interface ThemeScene {
  /**
   * Has to be unique in `themeScenes`, because `findScene` stops at the first match.
   */
  id: string;
  name: string;
  description: string;
  /** The colour of the wallpaper's light layer. */
  glow: string;
  picture: string;
  /**
   * Set for moving scenes only. Such a scene still needs `picture`, so a reader can fall back on
   * it without a check.
   */
  video?: string;
}

export const themeScenes: readonly ThemeScene[] = [
  { id: 'aurora', name: '极光', description: '冷蓝与流动极光', glow: '#82e5cd', picture: aurora },
  { id: 'blue-hour', name: '蓝调时刻', description: '山峦与暮色', glow: '#d5cbf4', picture: blueHour },
  { id: 'dawn-fields', name: '田野晨光', description: '日出与起伏田畴', glow: '#ffe8ab', picture: dawnFields },
  { id: 'ocean-light', name: '海面微光', description: '柔和的海天线', glow: '#c6eeed', picture: oceanLight },
  { id: 'quiet-forest', name: '静谧森林', description: '层叠林影', glow: '#b9e6bd', picture: quietForest },
  { id: 'lunar-night', name: '月下山谷', description: '月光与深蓝夜色', glow: '#dce8f8', picture: lunarNight },
  { id: 'rose-clouds', name: '玫瑰云霞', description: '轻暖粉紫云层', glow: '#ffdedb', picture: roseClouds },
  { id: 'desert-wind', name: '沙丘暖风', description: '沙丘与琥珀暮光', glow: '#ffe2b6', picture: desertWind },
  { id: 'snow-valley', name: '雪谷', description: '冰川与澄净天空', glow: '#e1f6ff', picture: snowValley },
  { id: 'starlit-city', name: '星夜城市', description: '城市灯火和夜空', glow: '#d8d6fa', picture: starlitCity },
  {
    id: 'aurora-flow',
    name: '流动极光',
    description: '真实流动的极光视频',
    glow: '#82e5cd',
    picture: aurora,
    video: auroraFlow,
  },
  {
    id: 'ocean-shimmer',
    name: '潮汐微光',
    description: '水面起伏的循环视频',
    glow: '#c6eeed',
    picture: oceanLight,
    video: oceanShimmer,
  },
];

/**
 * Takes `unknown` so that a value of uncertain origin can be passed without a check first. The
 * comparison is strict, so a number, null or an id that is no longer listed gives undefined.
 */
export function findScene(id: unknown): ThemeScene | undefined {
  return themeScenes.find((scene) => scene.id === id);
}

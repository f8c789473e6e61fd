import { useShellState } from '../shell-context.ts';
import { selectHasWallpaper } from '../state/selectors.ts';
import type { AppearancePreferences } from './preferences.ts';
import { findScene } from './scenes.ts';
import { useSceneMotion } from './system-preferences.ts';

/** The chosen scene's video, while it may play. It leaves the page when it may not, and so starts anew. */
export function SceneVideo({ value }: { value: AppearancePreferences }) {
  const video = findScene(value.scene)?.video;
  const moving = useSceneMotion() && value.motion !== 'off';
  return video && moving && <video key={video} src={video} autoPlay loop muted playsInline preload="metadata" />;
}

export function ThemeWallpaper() {
  const appearance = useShellState((state) => state.appearance);
  if (!useShellState(selectHasWallpaper)) return null;
  return (
    <div className="wallpaper" aria-hidden>
      <SceneVideo value={appearance} />
      <div className="light" />
      <div className="haze" />
    </div>
  );
}

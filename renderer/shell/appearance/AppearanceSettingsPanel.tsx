/*
 * Draws the appearance settings as four groups of radio buttons: mode, accent, scene and motion. A
 * click writes a whole new preferences object through the shell, and the changed state comes back
 * through `useShellState` to mark the chosen button. Importing and removing the user's own picture
 * run as shell operations, whose progress and failure are read from the state as well.
 */
import './appearance.css';

import {
  CheckIcon,
  DesktopIcon,
  type Icon,
  MoonIcon,
  PauseIcon,
  PlusIcon,
  SparkleIcon,
  SunIcon,
  WindIcon,
} from '@phosphor-icons/react';
import type { ComponentProps, ReactNode } from 'react';
import { moveFocusByArrows, Spinner, TextButton } from '../../kit/kit.ts';
import { useShell, useShellState } from '../shell-context.ts';
import { ACCENTS, type AppearancePreferences, accentPalettes, pictureReference } from './preferences.ts';
import { themeScenes } from './scenes.ts';
import { SceneVideo } from './ThemeWallpaper.tsx';

/**
 * The order here is the order on screen. The types reject an unknown mode but do not notice one
 * that is left out; the same holds for `motionLevels`.
 */
const modes: { mode: AppearancePreferences['mode']; label: string; Sign: Icon }[] = [
  { mode: 'light', label: '浅色', Sign: SunIcon },
  { mode: 'dark', label: '深色', Sign: MoonIcon },
  { mode: 'system', label: '跟随系统', Sign: DesktopIcon },
];

const motionLevels: { motion: AppearancePreferences['motion']; label: string; detail: string; Sign: Icon }[] = [
  { motion: 'off', label: '关闭', detail: '无叠加动效', Sign: PauseIcon },
  { motion: 'gentle', label: '柔和', detail: '缓慢呼吸', Sign: WindIcon },
  { motion: 'vivid', label: '生动', detail: '更明显的流动', Sign: SparkleIcon },
];

/**
 * One element serves all the buttons, which works because React elements are immutable
 * descriptions.
 */
const tick = <CheckIcon className="icon tick" weight="bold" />;

interface SectionProps {
  title: string;
  note: string;
  /**
   * Names the radio group for assistive technology when the visible title does not suit; otherwise
   * the title is used.
   */
  groupLabel?: string;
  className: string;
  footer?: ReactNode;
  children: ReactNode;
}

/**
 * The key handler sits on the group and receives the key events that bubble up from its buttons.
 * The footer is outside the group, so its buttons take no part in the arrow movement.
 */
function Section({ title, note, groupLabel = title, className, footer, children }: SectionProps) {
  return (
    <section>
      <h2>{title}</h2>
      <p className="hint">{note}</p>
      <div className={className} role="radiogroup" aria-label={groupLabel} onKeyDown={moveFocusByArrows}>
        {children}
      </div>
      {footer}
    </section>
  );
}

/**
 * Extending the button's own props lets a caller spread the result of `choice` into a tile, or
 * pass `disabled` and `title`, without listing them here.
 */
interface TileProps extends ComponentProps<'button'> {
  name: string;
  description: string;
  picture?: string;
}

/**
 * The tick follows `aria-checked`, so the look and the announced state cannot drift apart. The
 * import tile passes no such attribute and thus never shows a tick. Children are drawn over the
 * preview picture.
 */
function SceneTile({ name, description, picture, children, ...button }: TileProps) {
  return (
    <button type="button" className="scene-tile" {...button}>
      <span className="tile-preview" style={{ backgroundImage: pictureReference(picture) }}>
        {children}
      </span>
      <b className="clip">{name}</b>
      {button['aria-checked'] && tick}
      <small>{description}</small>
    </button>
  );
}

export function AppearanceSettingsPanel() {
  const shell = useShell();
  const value = useShellState((state) => state.appearance);
  const customThemeUrl = useShellState((state) => state.customThemeUrl);
  const busy = useShellState((state) => state.customThemeBusy);
  const error = useShellState((state) => state.customThemeError);
  const { customTheme } = value;

  // Builds the props that make a button one option of a field. The type parameter ties the option
  // to its field, so `choice('mode', 'blue')` does not compile. With accent `rose`,
  // `choice('accent', 'blue')` gives `aria-checked` false, and a click stores the same preferences
  // with accent `blue`.
  const choice = <Field extends keyof AppearancePreferences>(field: Field, option: AppearancePreferences[Field]) => ({
    type: 'button' as const,
    role: 'radio',
    'aria-checked': value[field] === option,
    // `setAppearance` replaces the whole object, so the other fields must be copied along. That
    // also keeps `customTheme` when another scene is picked, and its tile stays on offer.
    onClick: () => shell.setAppearance({ ...value, [field]: option }),
  });

  // Removal depends on the record and not on the loaded picture, so a picture that could not be
  // shown can still be removed. The button is disabled while an import or a removal runs.
  const sceneFooter = (
    <>
      {customTheme && (
        <TextButton className="danger" disabled={busy} onClick={shell.removeCustomTheme}>
          移除自定义画面
        </TextButton>
      )}
      {error && (
        <p className="problem" role="alert">
          {error}
        </p>
      )}
    </>
  );

  // Only the selected built-in tile mounts a `SceneVideo`, so the grid does not play several at
  // once. The custom tile needs both the record and a loaded address; until the picture is loaded
  // the record alone shows no tile.
  return (
    <div className="appearance-settings">
      <Section title="显示模式" note="切换后立即应用到整个窗口。" className="choice-row">
        {modes.map(({ mode, label, Sign }) => (
          <button key={mode} className="choice" {...choice('mode', mode)}>
            <Sign />
            <b>{label}</b>
            {value.mode === mode && tick}
          </button>
        ))}
      </Section>

      <Section title="强调色" note="控制选中项、焦点和操作提示的颜色。" className="accent-row">
        {ACCENTS.map((accent) => (
          <button key={accent} className="button quiet large" {...choice('accent', accent)}>
            <span className="accent-swatch" style={{ background: accentPalettes[accent].accent }}>
              {value.accent === accent && tick}
            </span>
            {accentPalettes[accent].label}
          </button>
        ))}
      </Section>

      <Section
        title="全屏主题画面"
        note="12 张内置画面，其中 2 张为真实循环视频；也可选择本机图片或动图。"
        className="scene-grid"
        footer={sceneFooter}
      >
        <SceneTile name="无背景" description="简洁纯色" {...choice('scene', 'none')}>
          <small>默认外观</small>
        </SceneTile>
        {themeScenes.map(({ id, name, description, picture }) => (
          <SceneTile key={id} name={name} description={description} picture={picture} {...choice('scene', id)}>
            {value.scene === id && <SceneVideo value={value} />}
          </SceneTile>
        ))}
        {customTheme && customThemeUrl && (
          <SceneTile
            name={customTheme.name}
            title={customTheme.name}
            description="本机自定义画面"
            picture={customThemeUrl}
            {...choice('scene', 'custom')}
          />
        )}
        <SceneTile
          name={busy ? '正在导入…' : customTheme ? '更换图片或动图' : '添加自己的画面'}
          description="PNG、JPG、GIF、WebP、BMP、AVIF"
          disabled={busy}
          onClick={shell.chooseCustomTheme}
        >
          {busy ? <Spinner /> : <PlusIcon weight="light" />}
        </SceneTile>
      </Section>

      <Section
        title="界面与画面动效"
        note="统一控制交互反馈、呼吸、漂移和内置视频播放。"
        groupLabel="画面动效"
        className="choice-row"
        footer={
          <p className="hint">
            系统开启“减少动态效果”时，会停用界面动画与内置视频；窗口进入后台时暂停内置视频。导入动图保留自身动画。
          </p>
        }
      >
        {motionLevels.map(({ motion, label, detail, Sign }) => (
          <button key={motion} className="choice" {...choice('motion', motion)}>
            <Sign />
            <b>{label}</b>
            {value.motion === motion && tick}
            <span className="hint">{detail}</span>
          </button>
        ))}
      </Section>
    </div>
  );
}

/*
 * Offers a single slider that sets model and reasoning effort together, beside a toggle for fast
 * speed. Moving the slider only reports the level to the parent, which previews it; letting go of
 * the pointer or of a slider key applies it. Applying turns the level into a model and an effort,
 * asks for consent where needed, and then saves. If saving fails, the slider goes back to the
 * task's effort.
 */
import { ArrowLeftIcon, LightningIcon } from '@phosphor-icons/react';
import { type CSSProperties, type PointerEvent, useEffect, useRef, useState } from 'react';
import { clamp } from '../../../contracts/values.ts';
import { IconButton, measureBox, MenuItem, pointerPosition } from '../../kit/kit.ts';
import type { ComposerScope } from './composer-scope.ts';
import { needsMaxReasoningConsent, savePreferences, switchProviderModel, toggleSpeed } from './preference-changes.ts';
import {
  effortLabels,
  FAST_SPEED_UNSUPPORTED,
  MAX_SMARTNESS_LEVEL,
  smartnessChoice,
  supportsFastSpeed,
} from './preferences.ts';

/**
 * Keys whose release applies the level. Without this filter, releasing Tab after arriving on the
 * slider would save as well.
 */
const SLIDER_KEYS = ['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', 'Home', 'End', 'PageUp', 'PageDown'];
/** Half of the thumb: the track's ends lie this far inside the slider. */
const TRACK_INSET_PX = 8;
/**
 * Share of the track within which a dot reacts to the pointer.
 */
const DOT_REACH = 0.12;
const SPARKS = 18;

interface SmartnessPaneProps {
  scope: ComposerScope;
  level: number;
  /** Without a level, the slider returns to the task's effort. */
  onLevel: (level?: number) => void;
  onBack: () => void;
}

export function SmartnessPane({ scope, level, onLevel, onBack }: SmartnessPaneProps) {
  const { activeProvider, isLocked } = scope;
  const isFast = scope.task.agentPreferences.speedMode === 'fast';
  const isSupported = supportsFastSpeed(activeProvider);
  const supportedLabel = isFast ? '关闭 1.5 倍速' : '开启 1.5 倍速';

  const applySmartnessLevel = (chosenLevel: number) => {
    if (isLocked || !activeProvider) return;
    const { effort, model } = smartnessChoice(chosenLevel, activeProvider);
    // Nothing has been saved at this point, neither model nor effort.
    if (needsMaxReasoningConsent(scope, effort)) return scope.openLayer('confirm-max-reasoning');
    scope.send('智能强度保存失败', async () => {
      try {
        // The model is switched before the effort is saved, and a failure here skips the effort.
        // The switch is left out when the level names no model or the one already active.
        if (model && model !== activeProvider.model) await switchProviderModel(scope, activeProvider, model);
        await savePreferences(scope, { reasoningEffort: effort });
      } catch (error) {
        // Resets the slider, then passes the error on so that scope.send still sees the failure.
        onLevel();
        throw error;
      }
    });
  };
  const goBack = () => {
    // The focus would go with this pane, and the menu's keys with it.
    document.querySelector<HTMLElement>('.model-menu')?.focus();
    onBack();
  };

  return (
    <>
      <MenuItem label="高级" icon={<ArrowLeftIcon />} run={goBack} />
      <p>
        <IconButton
          label={isSupported ? supportedLabel : FAST_SPEED_UNSUPPORTED}
          tooltip={isSupported ? '1.5 倍速 · 用量更多' : '当前模型接口 · 不支持倍速'}
          active={isFast}
          aria-disabled={!isSupported || isLocked}
          onClick={() => isSupported && toggleSpeed(scope)}
        >
          <LightningIcon weight={isFast ? 'fill' : 'regular'} />
        </IconButton>
        <span>更高效</span>
        <span>更智能</span>
      </p>
      <SmartnessSlider
        level={level}
        isFast={isFast}
        disabled={isLocked}
        onMove={onLevel}
        onRelease={applySmartnessLevel}
      />
    </>
  );
}

interface SmartnessSliderProps {
  level: number;
  isFast: boolean;
  disabled: boolean;
  onMove: (level: number) => void;
  onRelease: (level: number) => void;
}

function SmartnessSlider({ level, isFast, disabled, onMove, onRelease }: SmartnessSliderProps) {
  const slider = useRef<HTMLInputElement>(null);
  const [pointerShare, setPointerShare] = useState<number>();
  // Every save disables the slider for a moment, which takes the keyboard away from it.
  useEffect(() => {
    // Also runs on mount, so the keyboard can move the slider as soon as the pane opens, unless it
    // is disabled.
    if (!disabled) slider.current?.focus();
  }, [disabled]);

  const trackPointer = (event: PointerEvent) => {
    const { left, width } = measureBox(event.currentTarget);
    // Measures from the start of the track, not from the slider's edge. In a slider 216 px wide
    // the track is 200 px, so a pointer 108 px from the left edge lies at 100 / 200 = 0.5.
    const along = pointerPosition(event).left - left - TRACK_INSET_PX;
    // The lower bound of 1 avoids dividing by zero or a negative width, and the clamp holds
    // positions beyond the ends to 0 and 1.
    setPointerShare(clamp(along / Math.max(1, width - 2 * TRACK_INSET_PX), 0, 1));
  };
  // Falls evenly from 1 under the pointer to 0 at DOT_REACH. With the pointer at 0.5, a dot at
  // 0.53 gets 1 - 0.03 / 0.12 = 0.75. With no pointer over the slider it is 0 for every dot.
  const nearness = (share: number) =>
    pointerShare === undefined ? 0 : Math.max(0, 1 - Math.abs(pointerShare - share) / DOT_REACH);

  return (
    <div className="smartness-track" style={variables({ '--at': `${(level / MAX_SMARTNESS_LEVEL) * 100}%` })}>
      {isFast && (
        <span className="sparks" aria-hidden>
          {Array.from({ length: SPARKS }, (_, index) => (
            <i key={index} />
          ))}
        </span>
      )}
      <input
        ref={slider}
        type="range"
        className="slider"
        aria-label="智能强度"
        aria-valuetext={effortLabels[smartnessChoice(level, undefined).effort]}
        min={0}
        max={MAX_SMARTNESS_LEVEL}
        value={level}
        disabled={disabled}
        onChange={(event) => onMove(event.target.valueAsNumber)}
        onPointerMove={trackPointer}
        onPointerLeave={() => setPointerShare(undefined)}
        onPointerUp={(event) => onRelease(event.currentTarget.valueAsNumber)}
        onKeyUp={(event) => SLIDER_KEYS.includes(event.key) && onRelease(event.currentTarget.valueAsNumber)}
      />
      <span className="dots" aria-hidden>
        {Array.from({ length: MAX_SMARTNESS_LEVEL + 1 }, (_, index) => (
          <i key={index} style={variables({ '--near': nearness(index / MAX_SMARTNESS_LEVEL) })} />
        ))}
      </span>
    </div>
  );
}

/**
 * Lets custom properties pass as a style without a cast: CSSProperties does not list such names,
 * so a literal containing them would be rejected.
 */
function variables(values: Record<`--${string}`, string | number>): CSSProperties {
  return values;
}

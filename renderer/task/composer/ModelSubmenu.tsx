/*
 * Places and fills the submenu that opens from a row of the model menu. The position is worked out
 * first, from the row and the room in the window, and the resulting record is what the component
 * later renders from. Its kind selects one of three entry lists, which share the same radio-style
 * button. A choice normally closes the model layer and hands the focus back to the prompt, while
 * the keyboard can also step back to the row that opened the submenu.
 */
import { CheckIcon, GearIcon } from '@phosphor-icons/react';
import type { KeyboardEvent, ReactNode } from 'react';
import type { ProviderRegion, PublicProvider } from '../../../contracts/settings.ts';
import { REASONING_EFFORTS, type ReasoningEffort, SPEED_MODES } from '../../../contracts/task.ts';
import {
  failureText,
  MenuItem,
  measureBox,
  moveFocusByArrows,
  PlacedLayer,
  type Placement,
  ProviderBrandMark,
  placeAt,
  windowSize,
} from '../../kit/kit.ts';
import type { ComposerScope } from './composer-scope.ts';
import { needsMaxReasoningConsent, switchProviderModel, updateAgentPreferences } from './preference-changes.ts';
import {
  configuredModels,
  effortLabels,
  FAST_SPEED_UNSUPPORTED,
  speedLabels,
  supportsFastSpeed,
} from './preferences.ts';

const GAP_PX = 7;

/**
 * One width serves both the test for room and the rendered style, so the side is chosen for the
 * size that is really drawn.
 */
const submenus = {
  model: { label: '已配置模型', width: 238, Entries: ModelEntries },
  reasoning: { label: '推理强度', width: 204, Entries: EffortEntries },
  speed: { label: '速度', width: 180, Entries: SpeedEntries },
};
const regionLabels: Record<ProviderRegion, string> = { domestic: '国内', local: '本地', international: '国际' };
const effortNotes: Partial<Record<ReasoningEffort, string>> = {
  auto: '由模型与任务复杂度自动决定',
  max: '更慎重，使用更多额度',
};

export type SubmenuKind = keyof typeof submenus;

/**
 * What the menu keeps about its open submenu. The row is held so that the focus can return to it,
 * and the place function so that the layer can compute its corner once its size is known.
 */
export interface OpenSubmenu {
  kind: SubmenuKind;
  side: 'right' | 'top';
  row: HTMLElement;
  place: Placement;
}

/** To the right of the menu with the bottoms aligned where there is room, else above it with the right edges aligned. */
export function positionModelSubmenu(kind: SubmenuKind, row: HTMLElement): OpenSubmenu {
  // Measured on each call rather than stored, so a later placement follows a menu that has moved.
  // A row outside the menu is measured by itself.
  const menuBox = () => measureBox(row.closest('.model-menu') ?? row);
  // Needs the submenu's width plus a gap on both sides. For the effort list that is 204 + 14 = 218
  // px: a menu ending at 980 in a 1200 px window leaves 220 and opens right, one ending at 990
  // leaves 210 and opens above.
  const side = windowSize().width - menuBox().right >= submenus[kind].width + 2 * GAP_PX ? 'right' : 'top';
  const place: Placement = (size) => {
    const { right, top, bottom } = menuBox();
    // For a menu with bottom 700 and right 900, a 260 px high submenu on the right gets top 440
    // and left 907. The side stays as chosen at opening, even if the window changes afterwards.
    const corner =
      side === 'right'
        ? { left: right + GAP_PX, top: bottom - size.height }
        : { left: right - size.width, top: top - GAP_PX - size.height };
    return placeAt(corner)(size);
  };
  return { kind, side, row, place };
}

interface ModelSubmenuProps {
  scope: ComposerScope;
  submenu: OpenSubmenu;
  onPointerEnter: () => void;
  onPointerLeave: () => void;
}

export function ModelSubmenu({ scope, submenu, ...pointerHandlers }: ModelSubmenuProps) {
  const { label, width, Entries } = submenus[submenu.kind];
  // This layer is a React child of the popover, so an unstopped key would bubble there and move
  // the focus a second time.
  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    event.stopPropagation();
    moveFocusByArrows(event);
    if (event.key !== 'ArrowLeft' && event.key !== 'Escape' && event.key !== 'Tab') return;
    event.preventDefault();
    // Focusing the row runs its onFocus handler, so the submenu stays open and is positioned
    // afresh.
    submenu.row.focus();
  };
  // Closing comes first, then the focus goes to the prompt, as the focused entry disappears with
  // the layer.
  const finish = () => {
    scope.closeLayer('model');
    scope.focusPrompt();
  };
  return (
    <PlacedLayer
      className="menu model-submenu"
      role="menu"
      aria-label={label}
      style={{ width }}
      place={submenu.place}
      onKeyDown={handleKey}
      {...pointerHandlers}
    >
      <Entries scope={scope} finish={finish} />
    </PlacedLayer>
  );
}

interface EntriesProps {
  scope: ComposerScope;
  finish: () => void;
}

function ModelEntries({ scope, finish }: EntriesProps) {
  const models = configuredModels(scope.settings);
  // The menu closes without waiting for the switch, so a failure can only be reported as a toast.
  const choose = (provider: PublicProvider, model: string) => {
    finish();
    switchProviderModel(scope, provider, model).catch((error: unknown) =>
      scope.onToast(failureText(error, '模型切换失败'), 'failure'),
    );
  };
  const openSettings = () => {
    scope.closeLayer('model');
    scope.onSettings('providers');
  };
  return (
    <>
      <h3 className="group-title">
        已配置模型<span className="aside">{models.length > 0 ? `${models.length} 个` : '未配置'}</span>
      </h3>
      <div className="configured-models">
        {models.map(({ provider, model }) => (
          <Entry
            key={`${provider.id} ${model}`}
            mark={<ProviderBrandMark provider={provider} colored />}
            label={<b title={model}>{model}</b>}
            note={`${provider.name} ${provider.custom ? '自定义' : regionLabels[provider.region]}`}
            isChecked={provider.id === scope.settings.activeProviderId && model === provider.model}
            onChoose={() => choose(provider, model)}
          />
        ))}
      </div>
      {models.length === 0 && <p className="note">请先在设置中勾选并保存模型</p>}
      <hr />
      <MenuItem label="配置模型服务…" icon={<GearIcon />} run={openSettings} />
    </>
  );
}

function EffortEntries({ scope, finish }: EntriesProps) {
  const choose = (reasoningEffort: ReasoningEffort) => {
    // Returns before finish and before any update: the effort stays as it was while the
    // confirmation layer is asked for.
    if (needsMaxReasoningConsent(scope, reasoningEffort)) return scope.openLayer('confirm-max-reasoning');
    finish();
    updateAgentPreferences(scope, { reasoningEffort });
  };
  return (
    <>
      <h3 className="group-title">推理强度</h3>
      {REASONING_EFFORTS.map((effort) => (
        <Entry
          key={effort}
          label={effortLabels[effort]}
          note={effortNotes[effort]}
          isChecked={effort === scope.task.agentPreferences.reasoningEffort}
          disabled={scope.isLocked}
          onChoose={() => choose(effort)}
        />
      ))}
    </>
  );
}

function SpeedEntries({ scope, finish }: EntriesProps) {
  const isSupported = supportsFastSpeed(scope.activeProvider);
  // Where fast speed is unsupported, its note gives the reason and the entry below is disabled.
  // Standard speed stays available unless the scope is locked.
  const notes = { standard: '默认速度', fast: isSupported ? '1.5 倍速' : FAST_SPEED_UNSUPPORTED };
  return (
    <>
      <h3 className="group-title">速度</h3>
      {SPEED_MODES.map((speedMode) => (
        <Entry
          key={speedMode}
          label={speedLabels[speedMode]}
          note={notes[speedMode]}
          isChecked={speedMode === scope.task.agentPreferences.speedMode}
          disabled={scope.isLocked || (speedMode === 'fast' && !isSupported)}
          onChoose={() => {
            updateAgentPreferences(scope, { speedMode });
            finish();
          }}
        />
      ))}
    </>
  );
}

interface EntryProps {
  mark?: ReactNode;
  label: ReactNode;
  note: string | undefined;
  isChecked: boolean;
  disabled?: boolean;
  onChoose: () => void;
}

/**
 * A note makes the entry a tall two-line row. Without one, or with an empty one, it is a plain
 * menu item.
 */
function Entry({ mark, label, note, isChecked, disabled, onChoose }: EntryProps) {
  return (
    <button
      type="button"
      className={note ? 'row tall' : 'menu-item'}
      role="menuitemradio"
      aria-checked={isChecked}
      disabled={disabled}
      onClick={onChoose}
    >
      {mark}
      <span className="label">
        {label}
        {note && <small>{note}</small>}
      </span>
      {isChecked && <CheckIcon weight="bold" />}
    </button>
  );
}

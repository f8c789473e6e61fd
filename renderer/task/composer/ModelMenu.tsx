/*
 * Shows the model button in the composer and, while the scope's layer is "model", the popover it
 * opens. The popover holds one of two panes: a standard list of model, effort and speed rows that
 * lead to side submenus, or the slider pane. Which one shows depends on a single local state, the
 * slider's level, which also decides what the button displays. Submenus open on focus, click or
 * pointer entry and close after a delay, with one shared timer deciding between the two.
 */
import { CaretDownIcon, CaretRightIcon, LightningIcon } from '@phosphor-icons/react';
import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from 'react';
import { REASONING_EFFORTS } from '../../../contracts/task.ts';
import { classNames, MenuItem, moveFocusByArrows, Popover, TextButton } from '../../kit/kit.ts';
import { useMenuButton } from '../use-menu-button.ts';
import type { ComposerScope } from './composer-scope.ts';
import { ModelSubmenu, positionModelSubmenu, type OpenSubmenu, type SubmenuKind } from './ModelSubmenu.tsx';
import { effortLabels, modelDisplayName, smartnessChoice, speedLabels } from './preferences.ts';
import { SmartnessPane } from './SmartnessPane.tsx';

/**
 * Grace period before a submenu closes once the pointer leaves, keyed by the side it opened on.
 */
const closeDelaysMs = { right: 180, top: 360 };
/** The way to a submenu above the menu leads over other rows, which must not take over in passing. */
const PASSING_MS = 220;

export function ModelMenu({ scope }: { scope: ComposerScope }) {
  const { task, activeProvider } = scope;
  const { reasoningEffort, speedMode } = task.agentPreferences;
  const [button, place] = useMenuButton('right');
  const isOpen = scope.layer === 'model';

  // Present while the advanced pane shows.
  const [slider, setSlider] = useState<{ taskId: string; level: number }>();
  // Drops the slider when the menu closes or another task comes in, so a level picked for one task
  // is not shown for the next. Setting state while rendering is fine here because the condition is
  // false as soon as the slider is undefined.
  if (slider && (!isOpen || slider.taskId !== task.id)) setSlider(undefined);
  // Called without a level, it starts from the position of the task's saved effort in
  // REASONING_EFFORTS.
  const setLevel = (level = REASONING_EFFORTS.indexOf(reasoningEffort)) => setSlider({ taskId: task.id, level });
  // While the slider is out, the button previews the model and effort of its level, which may not
  // be saved yet.
  const { model, effort } = slider
    ? smartnessChoice(slider.level, activeProvider)
    : { model: activeProvider?.model, effort: reasoningEffort };

  return (
    <>
      <TextButton
        ref={button}
        className="quiet model"
        aria-haspopup="menu"
        ariaExpanded={isOpen}
        onClick={() => scope.toggleLayer('model')}
      >
        {speedMode === 'fast' && <LightningIcon weight="fill" />}
        <span className="clip">{modelDisplayName(model) || '选择模型'}</span>
        <small className="fold-next">{effortLabels[effort]}</small>
        <CaretDownIcon className="icon caret" />
      </TextButton>
      {isOpen && (
        <Popover
          className={classNames('menu model-menu', slider && 'smartness')}
          role="menu"
          aria-label="模型、推理强度和速度"
          place={place}
          opener=".composer .model, .model-submenu"
          onKeyDown={(event) => event.target instanceof HTMLInputElement || moveFocusByArrows(event)}
          onClose={() => scope.closeLayer('model')}
        >
          {slider ? (
            <SmartnessPane scope={scope} level={slider.level} onLevel={setLevel} onBack={() => setSlider(undefined)} />
          ) : (
            <StandardPane scope={scope} onAdvanced={() => setLevel()} />
          )}
        </Popover>
      )}
    </>
  );
}

function StandardPane({ scope, onAdvanced }: { scope: ComposerScope; onAdvanced: () => void }) {
  const { reasoningEffort, speedMode } = scope.task.agentPreferences;
  const [submenu, setSubmenu] = useState<OpenSubmenu>();
  const timer = useRef<number>(undefined);
  const cancelTimer = () => clearTimeout(timer.current);
  // Without this, a pending timer could still fire after the pane is gone.
  useEffect(() => () => clearTimeout(timer.current), []);

  // Each call cancels the pending one, so the latest request wins, whether it opens or closes. A
  // delay of zero takes effect at once.
  const show = (next: OpenSubmenu | undefined, delayMs = 0) => {
    cancelTimer();
    if (delayMs > 0) timer.current = window.setTimeout(() => setSubmenu(next), delayMs);
    else setSubmenu(next);
  };
  // With no submenu open the delay is undefined, so the default of 0 applies and nothing visible
  // changes.
  const closeSoon = () => show(undefined, submenu && closeDelaysMs[submenu.side]);

  const rows: [kind: SubmenuKind, label: string, value: string][] = [
    ['model', '模型', modelDisplayName(scope.activeProvider?.model) || '未选择'],
    ['reasoning', '推理强度', effortLabels[reasoningEffort]],
    ['speed', '速度', speedLabels[speedMode]],
  ];
  const rowHandlers = (kind: SubmenuKind) => {
    const open = ({ currentTarget }: { currentTarget: HTMLElement }) => show(positionModelSubmenu(kind, currentTarget));
    return {
      onFocus: open,
      onClick: open,
      // With a submenu above the menu, entering another row waits PASSING_MS before switching. If
      // the pointer reaches the submenu within that time, its onPointerEnter cancels the switch.
      onPointerEnter: ({ currentTarget }: PointerEvent<HTMLElement>) =>
        show(positionModelSubmenu(kind, currentTarget), submenu?.side === 'top' ? PASSING_MS : 0),
      onKeyDown: (event: KeyboardEvent) => {
        // The row's focus has already opened its submenu, so these keys only need to move the
        // focus into it. Other keys bubble on to the popover, which handles the arrows.
        if (!['ArrowRight', 'Enter', ' '].includes(event.key)) return;
        // Keeps Enter and Space from also clicking the row, which would position the submenu
        // again.
        event.preventDefault();
        document.querySelector<HTMLElement>('.model-submenu button:enabled')?.focus();
      },
    };
  };

  return (
    <>
      <div onPointerLeave={closeSoon}>
        {rows.map(([kind, label, value]) => (
          <button
            key={kind}
            type="button"
            className="menu-item"
            role="menuitem"
            aria-haspopup="menu"
            aria-expanded={submenu?.kind === kind}
            {...rowHandlers(kind)}
          >
            <span className="label">{label}</span>
            <span className="aside clip">{value}</span>
            <CaretRightIcon className="icon caret" />
          </button>
        ))}
      </div>
      <hr />
      <MenuItem label="高级" leadsOn run={onAdvanced} />
      {submenu && (
        <ModelSubmenu scope={scope} submenu={submenu} onPointerEnter={cancelTimer} onPointerLeave={closeSoon} />
      )}
    </>
  );
}

/*
 * Shows the current approval mode as a button in the composer and, while scope.layer is
 * 'autonomy', a menu of the modes. A choice goes through updateAgentPreferences, except that a
 * move into full access is first sent to the 'confirm-full-access' layer. The open state lives in
 * the scope and not here, so opening, closing and handing over to the confirmation are all changes
 * of layer.
 */
import { CheckIcon, HandIcon, type Icon, ShieldCheckIcon, ShieldWarningIcon } from '@phosphor-icons/react';
import type { AutonomyMode } from '../../../contracts/task.ts';
import { classNames, Menu, TextButton } from '../../kit/kit.ts';
import { useMenuButton } from '../use-menu-button.ts';
import type { ComposerScope } from './composer-scope.ts';
import { updateAgentPreferences } from './preference-changes.ts';
import { autonomyLabels, autonomyOptions } from './preferences.ts';

const MENU_WIDTH_PX = 320;

/**
 * The Record type makes a new mode without an icon a compile error. Two modes share an icon, so
 * the label has to tell them apart.
 */
const modeIcons: Record<AutonomyMode, Icon> = {
  'confirm-writes': HandIcon,
  standard: ShieldCheckIcon,
  'read-only': ShieldCheckIcon,
  'full-access': ShieldWarningIcon,
};

export function AutonomyMenu({ scope }: { scope: ComposerScope }) {
  const [button, place] = useMenuButton('left');
  const current = scope.task.agentPreferences.autonomyMode;
  // The capital letter matters: JSX would take a lower-case name for an HTML tag.
  const CurrentIcon = modeIcons[current];
  const isOpen = scope.layer === 'autonomy';

  const choose = (autonomyMode: AutonomyMode) => {
    // Only a change into full access needs the confirmation. From 'standard', picking
    // 'full-access' opens that layer and saves nothing yet; picking it again while it is current
    // just closes the menu and sends the same value.
    if (autonomyMode === 'full-access' && current !== 'full-access') return scope.openLayer('confirm-full-access');
    scope.closeLayer('autonomy');
    updateAgentPreferences(scope, { autonomyMode });
  };

  return (
    <>
      <TextButton
        ref={button}
        className={classNames('quiet', current === 'full-access' && 'caution')}
        title={autonomyLabels[current]}
        ariaExpanded={isOpen}
        onClick={() => scope.toggleLayer('autonomy')}
      >
        <CurrentIcon />
        <span className="fold-first">{autonomyLabels[current]}</span>
      </TextButton>
      {isOpen && (
        <Menu
          label="操作审批方式"
          width={MENU_WIDTH_PX}
          place={place}
          opener={button}
          onClose={() => scope.closeLayer('autonomy')}
        >
          <h3 className="group-title">
            应如何批准 Quillfen 操作？
            <button type="button" className="link" onClick={() => scope.openLayer('reasoning')}>
              了解更多
            </button>
          </h3>
          {autonomyOptions.map(({ mode, title, description }) => {
            const ModeIcon = modeIcons[mode];
            return (
              <button
                key={mode}
                type="button"
                className="choice"
                role="menuitemradio"
                aria-checked={mode === current}
                disabled={scope.isLocked}
                onClick={() => choose(mode)}
              >
                <ModeIcon />
                <b>{title}</b>
                {mode === current && <CheckIcon weight="bold" />}
                <span className="hint">{description}</span>
              </button>
            );
          })}
        </Menu>
      )}
    </>
  );
}

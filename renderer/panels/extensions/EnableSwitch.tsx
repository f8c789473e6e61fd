import { Spinner } from '../../kit/kit.ts';

interface EnableSwitchProps {
  /** What is switched. */
  name: string;
  enabled: boolean;
  busy: boolean;
  onSwitch: () => void;
}

export function EnableSwitch({ name, enabled, busy, onSwitch }: EnableSwitchProps) {
  return (
    <span className="enable-switch">
      <input
        className="switch"
        type="checkbox"
        role="switch"
        aria-label={`${enabled ? '停用' : '启用'}${name}`}
        aria-checked={enabled}
        checked={enabled}
        // A control that is really disabled would lose the focus.
        aria-disabled={busy}
        onChange={() => busy || onSwitch()}
      />
      {busy && <Spinner />}
    </span>
  );
}

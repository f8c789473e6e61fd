interface SegmentsProps<Value> {
  label: string;
  options: readonly { value: Value; label: string; hoverText?: string }[];
  value: Value;
  disabled: boolean;
  onChoose: (value: Value) => void;
}

/** One of a few, side by side. Disabled by attribute only: a button keeps the focus while its choice is saved. */
export function Segments<Value extends string>({ label, options, value, disabled, onChoose }: SegmentsProps<Value>) {
  return (
    <div className="segments" role="group" aria-label={label}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          title={option.hoverText}
          aria-pressed={option.value === value}
          aria-disabled={disabled}
          onClick={() => disabled || onChoose(option.value)}
        >
          {option.label}
        </button>
      ))}
    </div>
  );
}

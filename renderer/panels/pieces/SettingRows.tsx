// The lines of a `.form`.

import { type ComponentProps, type ReactNode, useId } from 'react';
import { classNames } from '../../kit/kit.ts';

interface SettingGroupProps {
  title: string;
  hint?: ReactNode;
  /** Stands at the right of the title: a button, a spinner or a sign. */
  action?: ReactNode;
  children?: ReactNode;
}

/**
 * The header is drawn even without a hint or an action. An `action` belongs to the whole group,
 * while `children` are its lines.
 */
export function SettingGroup({ title, hint, action, children }: SettingGroupProps) {
  return (
    <section className="setting-group">
      <header>
        <div>
          <h3>{title}</h3>
          {hint && <p className="hint">{hint}</p>}
        </div>
        {action}
      </header>
      {children}
    </section>
  );
}

/** `children` is the one control that the label names. */
export function FieldLine({ label, hint, children }: { label: string; hint?: ReactNode; children: ReactNode }) {
  // The label wraps the control, so no `id` is needed to join them, and a click on the words
  // reaches the control.
  return (
    <label className="line">
      <span>{label}</span>
      <span className="field">
        {children}
        {hint && <small>{hint}</small>}
      </span>
    </label>
  );
}

export interface SelectProps<Value extends string> extends Omit<ComponentProps<'select'>, 'value' | 'onChange'> {
  /** The label of each value, in the order shown. */
  options: Readonly<Record<Value, string>>;
  value: Value;
  onChange: (value: Value) => void;
}

/**
 * The value of a DOM event is a plain string, and `isOption` narrows it to `Value` without a cast.
 * It accepts own keys only, so an inherited name such as "toString" is not an option. The order
 * shown is that of `Object.entries`, which puts integer-like keys first: { b, 2, 1 } would be
 * listed as 1, 2, b.
 */
export function Select<Value extends string>({ options, onChange, className, ...select }: SelectProps<Value>) {
  const isOption = (value: string): value is Value => Object.hasOwn(options, value);
  return (
    <select
      className={classNames('input', className)}
      onChange={({ target: { value } }) => isOption(value) && onChange(value)}
      {...select}
    >
      {Object.entries<string>(options).map(([value, label]) => (
        <option key={value} value={value}>
          {label}
        </option>
      ))}
    </select>
  );
}

export function SelectLine<Value extends string>({
  label,
  hint,
  ...select
}: SelectProps<Value> & { label: string; hint?: ReactNode }) {
  // The wrapping label also contains the hint and would make it part of the control's name.
  // `aria-label` keeps the name to the label alone.
  return (
    <FieldLine label={label} hint={hint}>
      <Select className="setting-select" aria-label={label} {...select} />
    </FieldLine>
  );
}

interface CheckLineProps {
  label: string;
  hint?: ReactNode;
  checked: boolean;
  disabled?: boolean;
  onChange: (checked: boolean) => void;
}

/**
 * `checked` and `disabled` reach the input through the spread. The box is controlled, so it
 * changes only if the caller answers `onChange` with a new `checked`.
 */
export function CheckLine({ label, hint, onChange, ...input }: CheckLineProps) {
  return (
    <label className="line">
      <span className="labelled">
        <input className="check" type="checkbox" onChange={(event) => onChange(event.target.checked)} {...input} />
        <span>
          {label}
          {hint && <small>{hint}</small>}
        </span>
      </span>
    </label>
  );
}

interface ChoiceGroupProps<Value extends string> {
  label: string;
  /**
   * Each `value` has to be unique, since it serves as the key and decides which radio is checked.
   */
  choices: readonly { value: Value; label: string; hint?: string }[];
  value: Value;
  disabled?: boolean;
  onChange: (value: Value) => void;
}

/** One of a few, each with an explanation. */
export function ChoiceGroup<Value extends string>({
  label,
  choices,
  value,
  disabled,
  onChange,
}: ChoiceGroupProps<Value>) {
  // Radios that share a name form one group in the browser. A generated name keeps two groups on
  // the same page from unchecking each other.
  const name = useId();
  return (
    <div className="choice-group" role="radiogroup" aria-label={label}>
      {choices.map((choice) => (
        <label key={choice.value} className="choice">
          <input
            className="check"
            type="radio"
            name={name}
            checked={choice.value === value}
            disabled={disabled}
            onChange={() => onChange(choice.value)}
          />
          <b>{choice.label}</b>
          {choice.hint && <span className="hint">{choice.hint}</span>}
        </label>
      ))}
    </div>
  );
}

/*
 * Draws a search input whose text the caller holds: typing and clearing both go out through
 * `onChange`. At its end stands a spinner during a search, and otherwise a clear button if there
 * is text.
 */
import { MagnifyingGlassIcon, XIcon } from '@phosphor-icons/react';
import { type ComponentProps, useRef } from 'react';
import { IconButton, Spinner } from '../../kit/kit.ts';

interface SearchFieldProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'ref'> {
  label: string;
  value: string;
  onChange: (text: string) => void;
  /** The name of the button that empties the field. */
  clearLabel?: string;
  searching?: boolean;
}

/**
 * The remaining input props are spread last, so a caller's `placeholder` or `className` replaces
 * the one set here.
 */
export function SearchField({
  label,
  value,
  onChange,
  clearLabel = '清除搜索',
  searching,
  ...input
}: SearchFieldProps) {
  const field = useRef<HTMLInputElement>(null);
  const clear = () => {
    onChange('');
    // The clear button vanishes with the text and would take the focus with it, so the focus goes
    // back to the field.
    field.current?.focus();
  };
  return (
    <div className="search search-field">
      <MagnifyingGlassIcon />
      <input
        ref={field}
        className="input"
        aria-label={label}
        placeholder={label}
        spellCheck={false}
        value={value}
        onChange={(event) => onChange(event.target.value)}
        {...input}
      />
      {searching && <Spinner />}
      {!searching && value && (
        <IconButton className="small" label={clearLabel} onClick={clear}>
          <XIcon />
        </IconButton>
      )}
    </div>
  );
}

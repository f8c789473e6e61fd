/*
 * Draws a search field with its button and, between them, whatever controls the caller passes. It
 * keeps no state: the caller owns the text, gets each edit through onChange and starts the search
 * in onSearch, which both Enter and the button call.
 */
import { MagnifyingGlassIcon } from '@phosphor-icons/react';
import type { ReactNode } from 'react';
import { isComposing, Spinner, TextButton } from '../../kit/kit.ts';

interface QueryBarProps {
  /**
   * Also read out as the field's name, since the label around it holds only an icon and a key cap.
   */
  placeholder: string;
  value: string;
  action: string;
  isSearching: boolean;
  autoFocus?: boolean;
  onChange: (text: string) => void;
  onSearch: () => void;
  /** Stands between the field and its button. */
  children?: ReactNode;
}

export function QueryBar({
  placeholder,
  value,
  action,
  isSearching,
  autoFocus,
  onChange,
  onSearch,
  children,
}: QueryBarProps) {
  // Enter is ignored while an input method is composing, where it confirms a word and doesn't ask
  // for a search.
  return (
    <div className="research-query" role="search">
      <label className="search">
        <MagnifyingGlassIcon />
        <input
          className="input"
          aria-label={placeholder}
          placeholder={placeholder}
          autoFocus={autoFocus}
          spellCheck={false}
          value={value}
          onChange={(event) => onChange(event.target.value)}
          onKeyDown={(event) => event.key === 'Enter' && !isComposing(event) && onSearch()}
        />
        <kbd className="cap">Enter</kbd>
      </label>
      {children}
      <TextButton className="primary large" disabled={isSearching} onClick={onSearch}>
        {isSearching && <Spinner />}
        {action}
      </TextButton>
    </div>
  );
}

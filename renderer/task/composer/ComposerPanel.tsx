import { XIcon } from '@phosphor-icons/react';
import { type ReactNode, useEffect } from 'react';
import { IconButton, isComposing, useOutsidePress, useStableCallback } from '../../kit/kit.ts';
import type { ComposerLayer, ComposerScope } from './composer-scope.ts';
import { noteRoomAbove } from './room-above.ts';

interface ComposerPanelProps {
  scope: ComposerScope;
  /** Its button in the action row carries this as `data-opens`. */
  layer: ComposerLayer;
  label: string;
  title: string;
  hint?: string;
  figure?: string;
  closeLabel: string;
  children: ReactNode;
}

/** A sheet above the composer. It leaves the focus where it is, so that the user can write on. */
export function ComposerPanel({ scope, layer, label, title, hint, figure, closeLabel, children }: ComposerPanelProps) {
  useOutsidePress(true, ['.composer > .composer-panel', `[data-opens="${layer}"]`], () => {
    // A field saves when it loses the focus, which a field that is removed never does.
    if (document.activeElement instanceof HTMLInputElement) document.activeElement.blur();
    scope.closeLayer(layer);
  });
  const close = () => {
    scope.closeLayer(layer);
    scope.focusPrompt();
  };
  const closeOnEscape = useStableCallback((event: KeyboardEvent) => {
    const isForDialog = event.target instanceof Element && event.target.closest('[aria-modal="true"]');
    if (event.key === 'Escape' && !isComposing(event) && !isForDialog) close();
  });
  useEffect(() => {
    window.addEventListener('keydown', closeOnEscape);
    return () => window.removeEventListener('keydown', closeOnEscape);
  }, [closeOnEscape]);
  return (
    <section ref={noteRoomAbove} className="popover composer-panel" aria-label={label}>
      <header>
        <p>
          <strong>{title}</strong>
          {hint && <span className="hint">{hint}</span>}
        </p>
        {figure && <strong>{figure}</strong>}
        <IconButton label={closeLabel} onClick={close}>
          <XIcon />
        </IconButton>
      </header>
      {children}
    </section>
  );
}

import { XIcon } from '@phosphor-icons/react';
import { type ComponentProps, type KeyboardEvent, type MouseEvent, type ReactNode, useEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { IconButton } from './buttons.tsx';
import { classNames } from './class-names.ts';
import { keepTabInside, useLayerFocus } from './focus.ts';
import { isComposing } from './input-method.ts';

export interface ModalProps extends Omit<ComponentProps<'div'>, 'ref' | 'title'> {
  label: string;
  /** On Escape and on a press on the backdrop. */
  onClose: () => void;
  backdropClassName?: string;
}

/** A sheet over a backdrop. It takes the focus on itself, unless an element inside is marked `data-autofocus`. */
export function Modal({ label, onClose, className, backdropClassName, onKeyDown, ...sheet }: ModalProps) {
  const ref = useRef<HTMLDivElement>(null);
  useLayerFocus(ref, 'hold');
  // A button that is disabled or removed while it has the focus would take the dialog's keys with it.
  useEffect(() => {
    if (document.activeElement?.matches('body, :disabled')) ref.current?.focus();
  });

  const handleKey = (event: KeyboardEvent<HTMLDivElement>) => {
    if (isComposing(event)) return;
    onKeyDown?.(event);
    keepTabInside(event);
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    onClose();
  };
  const pressBackdrop = (event: MouseEvent) => {
    if (event.target !== event.currentTarget) return;
    event.preventDefault();
    onClose();
  };
  // On the body, the modal that opened last lies on top.
  return createPortal(
    <div className={classNames('backdrop', backdropClassName)} onMouseDown={pressBackdrop}>
      <div
        ref={ref}
        className={classNames('dialog', className)}
        role="dialog"
        aria-modal
        aria-label={label}
        tabIndex={-1}
        onKeyDown={handleKey}
        {...sheet}
      />
    </div>,
    document.body,
  );
}

export interface DialogProps extends Omit<ModalProps, 'label'> {
  title: string;
  /** One line of explanation. */
  hint?: ReactNode;
  /** Stands in the margin, with the classes "icon large". */
  icon?: ReactNode;
  footer?: ReactNode;
  /** While its work runs, nothing closes the dialog. */
  locked?: boolean;
  closeLabel?: string;
}

export function Dialog({
  title,
  hint,
  icon,
  footer,
  locked,
  closeLabel = '关闭',
  onClose,
  children,
  ...modal
}: DialogProps) {
  const close = () => {
    if (!locked) onClose();
  };
  return (
    <Modal label={title} onClose={close} {...modal}>
      <header>
        {icon}
        <h2>{title}</h2>
        {hint && <p className="hint">{hint}</p>}
        <IconButton label={closeLabel} disabled={locked} onClick={close}>
          <XIcon />
        </IconButton>
      </header>
      <div className="content">{children}</div>
      {footer && <footer>{footer}</footer>}
    </Modal>
  );
}

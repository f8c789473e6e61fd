/*
 * Wraps the native `details` element, which opens and closes by itself, so no state is needed
 * here.
 */
import { CaretRightIcon } from '@phosphor-icons/react';
import type { ComponentProps } from 'react';

/** Closed at first. */
export function Disclosure({
  title,
  remark,
  children,
  ...details
}: ComponentProps<'details'> & { title: string; remark?: string }) {
  // The remaining props are spread last, so a `className` passed in replaces these classes instead
  // of joining them.
  return (
    <details className="disclosure extension-disclosure" {...details}>
      <summary>
        <b>{title}</b>
        {remark && <span className="aside">{remark}</span>}
        <CaretRightIcon className="icon caret" />
      </summary>
      {children}
    </details>
  );
}

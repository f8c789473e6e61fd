/*
 * Shows a panel that fades in and out, keeping it mounted while it closes. The open property and
 * the delayed shown state together decide whether it is absent, closing or visible.
 */
import { type ComponentProps, useEffect, useState } from 'react';
import { classNames } from './class-names.ts';
import { motionAllowed } from './motion.ts';

const FADE_OUT_MS = 170;

export function FloatingSurface({
  open,
  className,
  ariaLabel,
  ...container
}: ComponentProps<'div'> & { open: boolean; ariaLabel?: string }) {
  // True from the frame after opening until the surface has faded out.
  const [shown, setShown] = useState(false);

  useEffect(() => {
    if (open) {
      // The first render has the closing class; switching a frame later gives the browser a
      // starting point for the transition.
      const frame = requestAnimationFrame(() => setShown(true));
      return () => cancelAnimationFrame(frame);
    }
    const timer = setTimeout(() => setShown(false), motionAllowed() ? FADE_OUT_MS : 0);
    return () => clearTimeout(timer);
  }, [open]);

  if (!open && !(shown && motionAllowed())) return null;
  const visible = open && shown;
  return (
    <div
      className={classNames('floating-surface', visible ? 'is-open' : 'is-closing', className)}
      aria-label={ariaLabel}
      aria-hidden={!visible}
      inert={!visible}
      {...container}
    />
  );
}

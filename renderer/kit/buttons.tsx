/*
 * Wraps the native button in variants that differ in how the tooltip appears. `TextButton` leaves
 * it to the style sheet through a data attribute, while `TooltipButton` and `IconButton` share
 * `ButtonWithTooltip`, which renders the one from `useTooltip` next to the button. Each spreads
 * the caller's remaining props last, so these win over defaults such as `type`.
 */
import type { ComponentProps } from 'react';
import { classNames } from './class-names.ts';
import { type TooltipPlacement, useTooltip } from './tooltip.tsx';

type ButtonProps = ComponentProps<'button'>;

/** Its `title` is its name and the style sheet's tooltip. */
export function TextButton({ className, title, ariaExpanded, ...button }: ButtonProps & { ariaExpanded?: boolean }) {
  return (
    <button
      type="button"
      className={classNames('button', className)}
      aria-label={title}
      data-tooltip={title}
      aria-expanded={ariaExpanded}
      {...button}
    />
  );
}

function ButtonWithTooltip({
  text,
  placement,
  ...button
}: ButtonProps & { text?: string; placement?: TooltipPlacement }) {
  // The text is withheld while the button is expanded, so that the tooltip does not compete with
  // what the button has opened.
  const { tooltip, handlers } = useTooltip(button['aria-expanded'] ? undefined : text, placement);
  return (
    <>
      <button type="button" {...handlers} {...button} />
      {tooltip}
    </>
  );
}

/** A text button whose tooltip floats, so that no pane clips it. */
export function TooltipButton({
  className,
  title,
  tooltipPlacement,
  ...button
}: ButtonProps & { title: string; tooltipPlacement?: TooltipPlacement }) {
  // `title` is passed on only as name and text, not as an attribute: the browser would show its
  // own tooltip as well.
  return (
    <ButtonWithTooltip
      className={classNames('button', className)}
      aria-label={title}
      text={title}
      placement={tooltipPlacement}
      {...button}
    />
  );
}

export interface IconButtonProps extends ButtonProps {
  label: string;
  /** Where the tooltip should say less than the name. */
  tooltip?: string;
  active?: boolean;
  tooltipPlacement?: TooltipPlacement;
  showTooltip?: boolean;
}

export function IconButton({
  className,
  label,
  tooltip = label,
  active,
  tooltipPlacement,
  showTooltip = true,
  ...button
}: IconButtonProps) {
  return (
    <ButtonWithTooltip
      className={classNames('icon-button', active && 'active', className)}
      aria-label={label}
      text={showTooltip ? tooltip : undefined}
      placement={tooltipPlacement}
      {...button}
    />
  );
}

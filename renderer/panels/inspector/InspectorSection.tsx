/*
 * Frames one inspector section, using the title both as the visible heading and as the section's
 * accessible name.
 */
import type { ReactNode } from 'react';

interface InspectorSectionProps {
  title: string;
  action?: ReactNode;
  children: ReactNode;
}

export function InspectorSection({ title, action, children }: InspectorSectionProps) {
  return (
    <section aria-label={title}>
      <header>
        <h2>{title}</h2>
        {action}
      </header>
      {children}
    </section>
  );
}

/*
 * Mounts the React tree in strict mode under the element with id root, and throws if there is
 * none.
 */
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { AppShell } from './AppShell.tsx';
import type { Shell } from './shell.ts';

export function drawPage(shell: Shell): void {
  const root = document.getElementById('root');
  if (!root) throw new Error('The page has no root element');
  createRoot(root).render(
    <StrictMode>
      <AppShell shell={shell} />
    </StrictMode>,
  );
}

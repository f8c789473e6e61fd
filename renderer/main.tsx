import './styles/tokens.css';
import './styles/kit.css';
import './styles/layout.css';
import './kit/layers.css';

import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { AppShell } from './shell/AppShell.tsx';
import { connectShell } from './shell/connect-shell.ts';
import { createShell } from './shell/shell.ts';

const shell = createShell();
// Both come before the first render: no event is missed, and the answer travels while the page draws.
connectShell(shell);
void shell.bootstrap();

const root = document.getElementById('root');
if (!root) throw new Error('The page has no root element');
createRoot(root).render(
  <StrictMode>
    <AppShell shell={shell} />
  </StrictMode>,
);

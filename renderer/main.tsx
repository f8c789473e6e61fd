import './styles/tokens.css';
import './styles/kit.css';
import './styles/layout.css';
import './kit/layers.css';

import { connectShell } from './shell/connect-shell.ts';
import { createShell } from './shell/shell.ts';

const shell = createShell();
// Both come before the components are loaded: no event is missed, and the records travel while the code does.
connectShell(shell);
void shell.bootstrap();
void import('./shell/draw-page.tsx').then(({ drawPage }) => drawPage(shell));

import { createContext } from 'react';
import type { PublicProvider } from '../../../contracts/settings.ts';

/** Turns the settings page to the providers section; a given provider becomes its draft. */
export const OpenProvidersContext = createContext<((provider?: PublicProvider) => void) | undefined>(undefined);

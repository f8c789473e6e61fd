/*
 * Forwards dictation requests to the shell's dictation service, with an empty object standing in
 * for absent input.
 */
import type { Shell } from '../shell.ts';
import type { SomeRequests } from './handlers.ts';

export function dictationRequests({ dictation }: Shell) {
  return {
    startDictation: (_, input) => dictation.recognize(input ?? {}),
    cancelDictation: () => dictation.cancel(),
  } satisfies SomeRequests;
}

import { useRef, useState } from 'react';
import { failureText } from '../../kit/kit.ts';

interface OrderedSaves<Value, Answer> {
  stored: Value;
  save: (value: Value) => Promise<Answer>;
  /** Gets the last answer, once no save is left. It must bring `stored` up to date. */
  onSaved: (answer: Answer) => void;
  fallback: string;
  /** Gets the failure's text or `fallback`, and the empty text when a new change begins. */
  onError: (text: string) => void;
  /** A value that couldn't be saved stays shown until `stored` changes. */
  keepsUnsaved?: boolean;
}

/** A value whose changes show at once and are saved one after another, each built on the one before. */
export function useOrderedSaves<Value, Answer>(options: OrderedSaves<Value, Answer>) {
  const { stored, save, onSaved, fallback, onError, keepsUnsaved } = options;
  const [requested, setRequested] = useState<{ value: Value; hasFailed?: boolean }>();
  // Taken at the render after the failure, when an earlier save's answer has already reached `stored`.
  const [storedAtFailure, setStoredAtFailure] = useState<{ value: Value }>();
  if (requested?.hasFailed && !storedAtFailure) setStoredAtFailure({ value: stored });
  else if (requested?.hasFailed && storedAtFailure?.value !== stored) setRequested(undefined);
  const saves = useRef<{ chain: Promise<void>; latest?: { value: Value }; answer?: Answer }>({
    chain: Promise.resolve(),
  });
  const value = requested ? requested.value : stored;

  const change = (update: (current: Value) => Value) => {
    const state = saves.current;
    const request = { value: update(state.latest?.value ?? value) };
    state.latest = request;
    setRequested(request);
    setStoredAtFailure(undefined);
    onError('');
    state.chain = state.chain.then(async () => {
      let error = '';
      try {
        state.answer = await save(request.value);
      } catch (failure) {
        error = failureText(failure, fallback);
      }
      if (state.latest !== request) return;
      if (state.answer) onSaved(state.answer);
      state.latest = state.answer = undefined;
      setRequested(error && keepsUnsaved ? { ...request, hasFailed: true } : undefined);
      if (error) onError(error);
    });
  };
  return { value, saving: requested !== undefined && !requested.hasFailed, change };
}

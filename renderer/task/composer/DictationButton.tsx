/*
 * Turns speech into prompt text through a toggle button. isListening drives an effect: turning it
 * on starts a recognition, and turning it off or unmounting runs the cancel function that listen
 * returned.
 */
import { MicrophoneIcon, StopCircleIcon } from '@phosphor-icons/react';
import { useEffect, useState } from 'react';
import { failureText, IconButton, useStableCallback } from '../../kit/kit.ts';
import type { ComposerScope } from './composer-scope.ts';

const DICTATION = { culture: 'zh-CN', timeoutMs: 16_000 } as const;

export function DictationButton({ scope }: { scope: ComposerScope }) {
  const [isListening, setListening] = useState(false);
  const { requests, setPrompt, focusPrompt, onToast } = scope;

  /** Starts one recognition and answers the function that cancels it. */
  const listen = useStableCallback(() => {
    let isCancelled = false;
    // Adds a space only after a visible character: "abc" and "def" give "abc def", while an empty
    // prompt or one ending in a space or line break takes the text as it is.
    const append = ({ text }: { text: string }) => {
      setPrompt((prompt) => (/\S$/.test(prompt) ? `${prompt} ${text}` : prompt + text));
      focusPrompt();
    };
    // After a cancel, neither the error toast nor setListening may run, or a late ending of the
    // old recognition could switch off a newer one.
    void requests
      .startDictation(DICTATION)
      .then(append, (error: unknown) => isCancelled || onToast(failureText(error, '语音识别失败'), 'failure'))
      .finally(() => isCancelled || setListening(false));
    return () => {
      isCancelled = true;
      requests.cancelDictation().catch((error: unknown) => console.error('Failed to cancel dictation', error));
    };
  });
  useEffect(() => (isListening ? listen() : undefined), [isListening, listen]);

  return (
    <IconButton
      label={isListening ? '停止语音输入' : '语音输入'}
      active={isListening}
      onClick={() => setListening(!isListening)}
    >
      {isListening ? <StopCircleIcon className="icon danger" weight="fill" /> : <MicrophoneIcon />}
    </IconButton>
  );
}

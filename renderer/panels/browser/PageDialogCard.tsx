import { type FormEvent, type KeyboardEvent, useState } from 'react';
import type { PageDialog } from '../../../contracts/browser.ts';
import { isComposing, TextButton } from '../../kit/kit.ts';

interface PageDialogCardProps {
  dialog: PageDialog;
  /** Only when the user was working in the page: a page must not pull the keys away from the composer. */
  takesFocus: boolean;
  onAnswer: (accept: boolean, text?: string) => void;
}

/** Lies over the web page alone, and names who asks: the words are the site's, not the application's. */
export function PageDialogCard({
  dialog: { type, host, message, defaultText },
  takesFocus,
  onAnswer,
}: PageDialogCardProps) {
  const [text, setText] = useState(defaultText);
  const isLeaving = type === 'beforeunload';
  const title = isLeaving ? '离开此网页？' : `${host || '此网页'} 显示`;
  const accept = (event: FormEvent) => {
    event.preventDefault();
    onAnswer(true, text);
  };
  const declineOnEscape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || isComposing(event)) return;
    event.stopPropagation();
    onAnswer(false);
  };
  return (
    <div className="browser-dialog">
      <form className="popover" role="alertdialog" aria-label={title} onSubmit={accept} onKeyDown={declineOnEscape}>
        <strong className="clip">{title}</strong>
        <p>{isLeaving ? '你在此网页上所做的更改可能不会保存。' : message}</p>
        {type === 'prompt' && (
          <input
            className="input"
            aria-label="回答"
            autoFocus={takesFocus}
            value={text}
            onChange={(event) => setText(event.target.value)}
          />
        )}
        <footer>
          {type !== 'alert' && <TextButton onClick={() => onAnswer(false)}>{isLeaving ? '留下' : '取消'}</TextButton>}
          <TextButton type="submit" className="primary" autoFocus={takesFocus && type !== 'prompt'}>
            {isLeaving ? '离开' : '确定'}
          </TextButton>
        </footer>
      </form>
    </div>
  );
}

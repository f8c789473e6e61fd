/*
 * A form that steers a page: the buttons call `page.move`, and submitting turns the field's text
 * into an address for `page.open`. The field shows the page's own address until the user types.
 * From then on a local draft stands in front of it, so a page that loads or redirects meanwhile
 * does not overwrite the typing.
 */
import { ArrowClockwiseIcon, ArrowLeftIcon, ArrowRightIcon, GlobeIcon } from '@phosphor-icons/react';
import { type FormEvent, type Ref, useState } from 'react';
import type { PageStatus } from '../../../contracts/browser.ts';
import { IconButton, Spinner, TextButton } from '../../kit/kit.ts';
import { addressFor } from './addresses.ts';
import type { PanelPage } from './panel-page.ts';

interface BrowserToolbarProps {
  page: PanelPage;
  status: PageStatus;
  fieldRef: Ref<HTMLInputElement>;
}

export function BrowserToolbar({
  page,
  status: { url, loading, canGoBack, canGoForward },
  fieldRef,
}: BrowserToolbarProps) {
  // What is being typed stands until it is sent off, or until the user has left it and the page goes elsewhere.
  const [draft, setDraft] = useState<{ text: string; leftAt?: string }>();
  // Setting state while rendering makes React render again before anything is shown. If "soil" is
  // typed and the field left at page A, the draft stays while the page is A and goes once it is B.
  // Typing again makes a draft without `leftAt`, which stands whatever the page does.
  if (draft?.leftAt !== undefined && draft.leftAt !== url) setDraft(undefined);
  const text = draft?.text ?? url;

  const go = (event: FormEvent) => {
    event.preventDefault();
    const address = addressFor(text);
    // Blank text gives an empty address: nothing opens and the draft stays.
    if (!address) return;
    setDraft(undefined);
    page.open(address);
  };

  return (
    <form className="toolbar browser-toolbar" onSubmit={go}>
      <IconButton label="后退" disabled={!canGoBack} onClick={() => page.move('back')}>
        <ArrowLeftIcon />
      </IconButton>
      <IconButton label="前进" disabled={!canGoForward} onClick={() => page.move('forward')}>
        <ArrowRightIcon />
      </IconButton>
      <IconButton label="刷新网页" disabled={!url} onClick={() => page.move('reload')}>
        {loading ? <Spinner /> : <ArrowClockwiseIcon />}
      </IconButton>
      <label className="search">
        <GlobeIcon />
        <input
          ref={fieldRef}
          className="input"
          aria-label="网址"
          placeholder="输入网址或搜索内容"
          spellCheck={false}
          value={text}
          onChange={({ target }) => setDraft({ text: target.value })}
          onBlur={() => setDraft(draft && { ...draft, leftAt: url })}
          onFocus={({ target }) => target.select()}
        />
      </label>
      <TextButton type="submit" className="quiet">
        前往
      </TextButton>
    </form>
  );
}

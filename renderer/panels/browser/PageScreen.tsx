/*
 * Lets the user work in a web page that is drawn as pictures on a canvas. Mouse positions become
 * shares of the canvas and then page pixels, by the viewport that `useScreencast` gives, and one
 * `BrowserViewInput` per view carries them to the page. The canvas takes the pointer while
 * `PageKeyboard` holds the focus for the keys. The agent's cursor, the page's dialogs and the
 * context menu lie over the picture.
 */
import { type CSSProperties, type MouseEvent, useMemo, useRef, useState, type WheelEvent } from 'react';
import type { DesktopBridge } from '../../../contracts/bridge.ts';
import type { ControlledBrowserState, PageDialog, PagePoint } from '../../../contracts/browser.ts';
import type { EditCommand } from '../../../contracts/window.ts';
import { Menu, type MenuEntry, type Point, placeAt, pointerPosition } from '../../kit/kit.ts';
import { useShell } from '../../shell/shell-context.ts';
import { AgentCursor } from './AgentCursor.tsx';
import { BrowserViewInput } from './browser-view-input.ts';
import { PageDialogCard } from './PageDialogCard.tsx';
import { PageKeyboard } from './PageKeyboard.tsx';
import { modifiersOf } from './page-keys.ts';
import { pageMenuEntries } from './page-menu.ts';
import type { PanelPage } from './panel-page.ts';
import { useScreencast } from './use-screencast.ts';

interface PageScreenProps {
  bridge: DesktopBridge;
  page: PanelPage;
  viewId: number;
  isShown: boolean;
  dialog?: PageDialog;
  step?: ControlledBrowserState;
  onLeave: () => void;
}

/** Keeps the canvas's cursor that of the web page. One question is on its way at a time, about the latest point. */
function cursorFollower(input: BrowserViewInput): (canvas: HTMLElement, point: PagePoint) => Promise<void> {
  // Undefined while no question is on its way, so it is the busy flag too. If points B and C
  // arrive while A is being asked about, the loop asks about C next and skips B. It ends once the
  // latest point has its answer.
  let latest: PagePoint | undefined;
  return async (canvas, point) => {
    const isAsking = latest !== undefined;
    latest = point;
    if (isAsking) return;
    for (let asked: PagePoint | undefined; asked !== latest; ) {
      asked = latest;
      const cursor = (await input.probe(asked))?.cursor ?? '';
      // Only a plain keyword such as `pointer` or `zoom-in` is taken over. A value with
      // `url(...)`, or no answer, clears the inline style.
      canvas.style.cursor = /^[a-z-]+$/.test(cursor) ? cursor : '';
    }
    latest = undefined;
  };
}

/** The pictures of a web page, which the user works in as in the page itself. */
export function PageScreen({ bridge, page, viewId, isShown, dialog, step, onLeave }: PageScreenProps) {
  const shell = useShell();
  const area = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  const keyboard = useRef<HTMLTextAreaElement>(null);
  const viewport = useScreencast(bridge, viewId, isShown, area, canvas);
  const input = useMemo(() => new BrowserViewInput(bridge, viewId), [bridge, viewId]);
  // Must outlive a render, because the follower keeps its latest point in a closure. A new one on
  // each render would not know of the question already on its way.
  const followCursor = useMemo(() => cursorFollower(input), [input]);
  const [menu, setMenu] = useState<{ entries: MenuEntry[]; at: Point }>();
  const [hasFocus, setHasFocus] = useState(false);

  const edit = (command: EditCommand) => void shell.attempt('无法使用剪贴板', () => input.edit(command));

  // Measured afresh for each event, so the canvas may move or be resized between two. With a
  // canvas 400 wide that begins at 100, a `clientX` of 300 gives 0.5; in a viewport 1280 wide,
  // `pointerOf` makes that 640.
  const sharesOf = ({ currentTarget, clientX, clientY }: MouseEvent) => {
    const { left, top, width, height } = currentTarget.getBoundingClientRect();
    return { x: (clientX - left) / width, y: (clientY - top) / height };
  };
  const pointerOf = (event: MouseEvent) => {
    const { x, y } = sharesOf(event);
    return { x: x * (viewport?.width ?? 0), y: y * (viewport?.height ?? 0), modifiers: modifiersOf(event) };
  };

  const press = (event: MouseEvent) => {
    // The default action of a mouse press comes after this handler and would take the focus away
    // from the keyboard field, which gets it below.
    event.preventDefault();
    // The input method shows its candidates beside the field that has the focus.
    const { x, y } = sharesOf(event);
    if (keyboard.current) Object.assign(keyboard.current.style, { left: `${x * 100}%`, top: `${y * 100}%` });
    keyboard.current?.focus({ preventScroll: true });
    // The other buttons only move the focus; the context menu has its own handler. `detail` counts
    // the clicks, so the second press of a double click sends 2.
    if (event.button === 0) input.send({ kind: 'press', clickCount: event.detail, ...pointerOf(event) });
  };
  // The canvas captures the pointer when it goes down, so letting go outside it still ends up
  // here. The shares may then be below 0 or above 1.
  const release = (event: MouseEvent) => {
    if (event.button === 0) input.send({ kind: 'release', clickCount: event.detail, ...pointerOf(event) });
  };
  const move = (event: MouseEvent<HTMLElement>) => {
    const pointer = pointerOf(event);
    // `buttons` is a bit mask, and exactly 1 means that the left button alone is held. The cursor
    // is asked for only when no button is down, so dragging causes no probes.
    input.send({ kind: 'move', isPressed: event.buttons === 1, ...pointer });
    if (event.buttons === 0) void followCursor(event.currentTarget, pointer);
  };
  const scroll = (event: WheelEvent) =>
    input.send({ kind: 'wheel', deltaX: event.deltaX, deltaY: event.deltaY, ...pointerOf(event) });

  const openMenu = async (event: MouseEvent) => {
    event.preventDefault();
    const at = pointerPosition(event);
    // The point is worked out before the wait, because the event's `currentTarget` is gone once
    // its handlers have run. Without an answer no menu opens.
    const probe = await input.probe(pointerOf(event), true);
    if (!probe) return;
    const entries = pageMenuEntries(probe, {
      edit,
      copyText: (text) => void shell.attempt('复制失败', () => navigator.clipboard.writeText(text)),
      open: (url) => page.open(url),
      openOutside: (url) => void shell.attempt('打开链接失败', () => bridge.openExternal(url)),
    });
    // The list may hold empty entries, so its length does not tell whether there is anything to
    // show.
    if (entries.some(Boolean)) setMenu({ entries, at });
  };

  const answerDialog = (dialogId: number, accept: boolean, text?: string) => {
    // The card may hold the focus and goes away after the answer. Moving the focus first lets the
    // user type on in the page.
    keyboard.current?.focus({ preventScroll: true });
    void shell.attempt('无法回答网页的提问', () => bridge.answerPageDialog(viewId, { dialogId, accept, text }));
  };

  return (
    <div ref={area} className="browser-area" onFocus={() => setHasFocus(true)} onBlur={() => setHasFocus(false)}>
      <div
        className="browser-stage"
        hidden={!viewport}
        style={{ '--ratio': viewport && viewport.width / viewport.height } as CSSProperties}
      >
        <canvas
          ref={canvas}
          aria-label="网页画面"
          onPointerDown={({ currentTarget, pointerId }) => currentTarget.setPointerCapture(pointerId)}
          onMouseDown={press}
          onMouseUp={release}
          onMouseMove={move}
          onWheel={scroll}
          onContextMenu={(event) => void openMenu(event)}
        />
        <PageKeyboard
          ref={keyboard}
          input={input}
          onEdit={edit}
          onReload={() => page.move('reload')}
          onLeave={onLeave}
        />
        {step && viewport && <AgentCursor step={step} viewport={viewport} />}
      </div>
      {dialog && (
        <PageDialogCard
          key={dialog.id}
          dialog={dialog}
          takesFocus={hasFocus}
          onAnswer={(accept, text) => answerDialog(dialog.id, accept, text)}
        />
      )}
      {menu && (
        <Menu
          label="网页快捷菜单"
          entries={menu.entries}
          place={placeAt(menu.at)}
          leavesFocus
          onClose={() => setMenu(undefined)}
        />
      )}
    </div>
  );
}

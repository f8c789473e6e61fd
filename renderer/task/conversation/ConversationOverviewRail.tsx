/*
 * Draws a narrow rail beside the conversation with one marker per turn, and lets the user preview,
 * jump and scrub with pointer or keys. A hook watches the scrolling element and yields the rail's
 * height, the turns in view and the scroll percentage. Pointer positions become a ratio of the
 * rail, which leads either to the nearest marker or straight to a scroll position. A press becomes
 * a jump on release unless the pointer has moved far enough to make it a scrub. The press and the
 * running jump live in refs, and only the hovered index and the view cause a redraw.
 */
import {
  type CSSProperties,
  type KeyboardEvent,
  memo,
  type PointerEvent,
  type RefObject,
  useEffect,
  useRef,
  useState,
} from 'react';
import { clamp } from '../../../contracts/values.ts';
import { classNames, isSameList } from '../../kit/kit.ts';
import { scrollRange, watchContent } from './follow-latest.ts';
import { turnDetail, turnLabel } from './rail-items.ts';
import { jumpToTurn, markerPosition, nearestMarker, scrubTo, turnsInView } from './rail-navigation.ts';
import type { ConversationTurn } from './turns.ts';

const MIN_MARKERS = 4;
/**
 * Smaller movements during a press still count as a click: from 200 px, 202 is a click and 203
 * starts a scrub.
 */
const SCRUB_THRESHOLD_PX = 3;
const LONG_LABEL_LENGTH = 40;
const NEAR_STEPS = 3;
/**
 * Near the ends the preview gets another class: a position of 0.05 gives 'below', 0.9 gives
 * 'above', and 0.5 gives neither.
 */
const TOP_ZONE = 0.15;
const BOTTOM_ZONE = 0.82;

interface RailProps {
  scrollRef: RefObject<HTMLElement | null>;
  turns: readonly ConversationTurn[];
}

/**
 * The length check sits outside Rail because Rail calls hooks; below the minimum, Rail is
 * unmounted together with its listeners.
 */
export function ConversationOverviewRail(props: RailProps) {
  return props.turns.length >= MIN_MARKERS ? <Rail {...props} /> : null;
}

function Rail({ scrollRef, turns }: RailProps) {
  const railRef = useRef<HTMLElement>(null);
  const { railHeight, firstActive, lastActive, percent } = useRailView(scrollRef, railRef);
  const [hovered, setHovered] = useState<number>();
  const drag = useRef<{ pointerId: number; startY: number; moved: boolean }>(undefined);
  const cancelJump = useRef<() => void>(undefined);
  // Stops a jump that is still under way when the rail goes away. The ref is read at that moment,
  // so it finds the latest jump.
  useEffect(() => () => cancelJump.current?.(), []);

  const positionOf = (index: number) => markerPosition(index, turns.length, railHeight);
  // Gives the pointer's place on the rail from 0 to 1: clientY 150 on a rail from 100 with height
  // 200 gives 0.25. The clamp matters because a captured pointer can leave the rail, and the
  // minimum of 1 prevents division by zero.
  const ratioAt = ({ clientY, currentTarget }: PointerEvent) => {
    const { top, height } = currentTarget.getBoundingClientRect();
    return clamp((clientY - top) / Math.max(1, height), 0, 1);
  };
  const hover = (event: PointerEvent) => {
    const index = nearestMarker(ratioAt(event), turns.length, railHeight);
    setHovered(index);
    return index;
  };
  // The earlier jump is cancelled first, so that two of them do not move the same element at once.
  const jump = (index: number) => {
    cancelJump.current?.();
    if (scrollRef.current) cancelJump.current = jumpToTurn(scrollRef.current, index);
  };
  const scrub = (event: PointerEvent) => {
    if (scrollRef.current) scrubTo(scrollRef.current, ratioAt(event));
  };

  const press = (event: PointerEvent) => {
    event.preventDefault();
    cancelJump.current?.();
    // Capture keeps move and release events coming here after the pointer has left the rail;
    // without it a drag could end unseen and leave the press set.
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { pointerId: event.pointerId, startY: event.clientY, moved: false };
    hover(event);
  };
  const move = (event: PointerEvent) => {
    hover(event);
    if (drag.current?.pointerId !== event.pointerId) return;
    // Once true it stays true, so returning to the starting point does not turn a scrub back into
    // a click.
    drag.current.moved ||= Math.abs(event.clientY - drag.current.startY) >= SCRUB_THRESHOLD_PX;
    if (drag.current.moved) scrub(event);
  };
  const release = (event: PointerEvent) => {
    // Ignores pointers other than the one that pressed. The press is cleared last, because the
    // choice between scrub and jump still reads it.
    if (drag.current?.pointerId !== event.pointerId) return;
    const index = hover(event);
    if (drag.current.moved) scrub(event);
    else jump(index);
    drag.current = undefined;
  };
  const leave = () => {
    // During a drag the preview stays, even when the pointer leaves the rail or focus is lost.
    if (!drag.current) setHovered(undefined);
  };
  const handleKey = (event: KeyboardEvent) => {
    // Keys continue from the hovered marker or, without one, from the first turn in view. Targets
    // are clamped: with 10 turns, ArrowDown on index 9 asks for 10 and stays at 9.
    const current = hovered ?? firstActive;
    const last = turns.length - 1;
    const targets: Record<string, number> = {
      Home: 0,
      End: last,
      ArrowUp: current - 1,
      ArrowDown: current + 1,
      Enter: current,
      ' ': current,
    };
    const target = targets[event.key];
    // Unlisted keys return before preventDefault and so keep their normal effect, such as Tab
    // moving the focus.
    if (target === undefined) return;
    event.preventDefault();
    setHovered(clamp(target, 0, last));
    jump(clamp(target, 0, last));
  };

  const hoveredTurn = hovered === undefined ? undefined : turns[hovered];
  return (
    <nav
      ref={railRef}
      className="overview"
      role="scrollbar"
      aria-label="对话缩略轨道"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent}
      title="悬停预览，点击跳转，按住连续浏览"
      tabIndex={0}
      onPointerDown={press}
      onPointerMove={move}
      onPointerUp={release}
      onPointerCancel={() => {
        // A cancelled pointer drops the press without jumping.
        drag.current = undefined;
      }}
      onPointerLeave={leave}
      onBlur={leave}
      onKeyDown={handleKey}
    >
      {turns.map((turn, index) => {
        const position = positionOf(index);
        if (position < 0 || position > 1) return null;
        // Beyond NEAR_STEPS the marker gets undefined instead of the number. With index 5 hovered,
        // marker 3 gets 2 and marker 9 gets nothing, so distant memoized markers do not redraw as
        // the pointer moves.
        const distance = hovered === undefined ? undefined : Math.abs(index - hovered);
        return (
          <Marker
            key={turn.user.id}
            turn={turn}
            position={position}
            isActive={index >= firstActive && index <= lastActive}
            distance={distance !== undefined && distance <= NEAR_STEPS ? distance : undefined}
          />
        );
      })}
      {hoveredTurn && <Preview turn={hoveredTurn} position={clamp(positionOf(hovered ?? 0), 0, 1)} />}
    </nav>
  );
}

/** What the rail shows of the stream, read at most once a frame and changed only where the rail would look different. */
function useRailView(scrollRef: RailProps['scrollRef'], railRef: RefObject<HTMLElement | null>) {
  // A lastActive of -1 below a firstActive of 0 is an empty range, so no marker is active before
  // the first reading or when no turn is in view.
  const [view, setView] = useState({ railHeight: 0, firstActive: 0, lastActive: -1, percent: 0 });
  useEffect(() => {
    const stream = scrollRef.current;
    if (!stream) return;
    let frame: number | undefined;
    const read = () => {
      frame = undefined;
      const active = turnsInView(stream);
      const range = scrollRange(stream);
      // Keep these keys in the same order as the initial state, since the values are compared as
      // lists. A scrollTop of 300 in a range of 1200 gives 25 percent, and a range of 0 gives 0.
      const next = {
        railHeight: railRef.current?.clientHeight ?? 0,
        firstActive: active[0] ?? 0,
        lastActive: active.at(-1) ?? -1,
        percent: range > 0 ? Math.round((stream.scrollTop / range) * 100) : 0,
      };
      // Handing back the shown object itself tells React that nothing changed.
      setView((shown) => (isSameList(Object.values(shown), Object.values(next)) ? shown : next));
    };
    const readSoon = () => {
      // Further events find the frame already set and request nothing; read clears it first, so
      // the next event can ask again.
      frame ??= requestAnimationFrame(read);
    };
    const unwatch = watchContent(stream, readSoon);
    stream.addEventListener('scroll', readSoon, { passive: true });
    return () => {
      unwatch();
      stream.removeEventListener('scroll', readSoon);
      // Without this a pending frame would still read the stream after the cleanup.
      if (frame !== undefined) cancelAnimationFrame(frame);
    };
  }, [scrollRef, railRef]);
  return view;
}

function heightOnRail(position: number): CSSProperties {
  return { top: `${position * 100}%` };
}

interface MarkerProps {
  turn: ConversationTurn;
  position: number;
  isActive: boolean;
  /** From the hovered marker, while that is near. */
  distance: number | undefined;
}

const Marker = memo(({ turn, position, isActive, distance }: MarkerProps) => (
  <i
    className={classNames(
      turnLabel(turn).length > LONG_LABEL_LENGTH && 'long',
      Boolean(turn.user.attachments?.length) && 'with-files',
      distance !== undefined && (distance === 0 ? 'hovered' : `near-${distance}`),
      isActive && 'active',
    )}
    style={heightOnRail(position)}
  />
));

function Preview({ turn, position }: { turn: ConversationTurn; position: number }) {
  const detail = turnDetail(turn);
  return (
    <p
      className={classNames('popover', position < TOP_ZONE && 'below', position > BOTTOM_ZONE && 'above')}
      style={heightOnRail(position)}
    >
      <strong>{turnLabel(turn)}</strong>
      {detail && <span className="hint">{detail}</span>}
    </p>
  );
}

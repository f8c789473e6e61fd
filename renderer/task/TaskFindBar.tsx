/*
 * A find bar that searches the text of the drawn conversation, not the task's data. Typing, a
 * change of task or a change in the stream's busy state leads to goTo(0), while Enter and the
 * arrow buttons step from the current match; each path collects the matches afresh, stores count
 * and index, and hands one match to showMatch. That function marks it through the CSS highlight
 * registry and scrolls to it. The stream is found by its class names, so the bar needs no ref to
 * it.
 */
import { CaretDownIcon, CaretUpIcon, MagnifyingGlassIcon, XIcon } from '@phosphor-icons/react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import type { Task } from '../../contracts/task.ts';
import { classNames, IconButton, isComposing, motionAllowed, useLayerFocus, useStableCallback } from '../kit/kit.ts';
import { collectMatches, type FindMatch } from './conversation/find-matches.ts';
import { holdFollowing } from './conversation/follow-latest.ts';
import './task.css';

const TYPING_PAUSE_MS = 55;
const HIGHLIGHT_NAME = 'find-match';
/**
 * An index of -1 means that no match is current; it goes with a count of 0.
 */
const NO_MATCH = { count: 0, index: -1 };

interface TaskFindBarProps {
  task: Pick<Task, 'id'>;
  /** Each further request to find brings the caret back into the field. */
  requests: number;
  onClose: () => void;
}

export function TaskFindBar({ task, requests, onClose }: TaskFindBarProps) {
  const barRef = useRef<HTMLDivElement>(null);
  useLayerFocus(barRef, 'leave');
  const inputRef = useRef<HTMLInputElement>(null);
  const [query, setQuery] = useState('');
  const [found, setFound] = useState(NO_MATCH);
  // Spaces alone give an empty needle, so nothing is searched, though the counter still shows 0
  // because it depends on the untrimmed query.
  const needle = query.trim();

  /** Collects anew each time, since the conversation may have changed. */
  const goTo = useStableCallback((wanted: number) => {
    const stream = conversationStream();
    const matches = stream && needle ? collectMatches(stream, needle) : [];
    // Adding the length before the remainder wraps both ends: with 5 matches, -1 becomes 4 and 5
    // becomes 0. With no matches the remainder would be NaN, hence the separate -1, for which the
    // lookup below yields undefined and the old highlight is cleared.
    const index = matches.length > 0 ? (wanted + matches.length) % matches.length : -1;
    setFound({ count: matches.length, index });
    showMatch(matches[index]);
  });
  // Without a current match, stepping forward asks for 0, the first, and stepping back asks for
  // -1, which goTo wraps to the last.
  const step = (direction: 1 | -1) => goTo(found.index < 0 ? Math.min(0, direction) : found.index + direction);

  useEffect(() => {
    inputRef.current?.focus();
    inputRef.current?.select();
  }, [task.id, requests]);

  useEffect(() => {
    // The pause lets quick typing cancel the search before it runs. An emptied field doesn't wait,
    // so the old highlight goes at once.
    const timer = setTimeout(() => goTo(0), needle ? TYPING_PAUSE_MS : 0);
    // A long conversation that has just been opened is complete only when its last slice is drawn.
    const drawing = new MutationObserver(() => goTo(0));
    const stream = conversationStream();
    if (stream) drawing.observe(stream, { attributeFilter: ['aria-busy'] });
    // Without this, a pending timer or the observer of an earlier needle or task would keep moving
    // the match.
    return () => {
      clearTimeout(timer);
      drawing.disconnect();
    };
  }, [needle, task.id, goTo]);

  // The highlight registry belongs to the document, not to this component, so the mark would
  // outlive the bar.
  useEffect(() => () => showMatch(undefined), []);

  const handleKey = (event: KeyboardEvent) => {
    // Enter and Escape during input method composition belong to the input method and must not
    // step or close.
    if (isComposing(event) || (event.key !== 'Escape' && event.key !== 'Enter')) return;
    event.preventDefault();
    if (event.key === 'Escape') onClose();
    else step(event.shiftKey ? -1 : 1);
  };

  return (
    <div ref={barRef} className="find" role="search" aria-label="在当前任务中查找">
      <MagnifyingGlassIcon />
      <input
        ref={inputRef}
        value={query}
        placeholder="在当前任务中查找"
        aria-label="在当前任务中查找"
        onChange={(event) => setQuery(event.target.value)}
        onKeyDown={handleKey}
      />
      {query && (
        <span className={classNames('aside', found.count === 0 && 'miss')} role="status">{`${found.count} 处`}</span>
      )}
      <IconButton label="上一个匹配（Shift+Enter）" disabled={found.count === 0} onClick={() => step(-1)}>
        <CaretUpIcon />
      </IconButton>
      <IconButton label="下一个匹配（Enter）" disabled={found.count === 0} onClick={() => step(1)}>
        <CaretDownIcon />
      </IconButton>
      <IconButton label="关闭查找" onClick={onClose}>
        <XIcon />
      </IconButton>
    </div>
  );
}

function conversationStream(): HTMLElement | null {
  // These classes have to match the ones ConversationView puts on its elements. On the blank page
  // there is no stream and the result is null.
  return document.querySelector('.task > .conversation > .stream');
}

/** A highlight, not the page's selection: that would take the caret out of the field and break off an input method. */
function showMatch(match: FindMatch | undefined): void {
  // Clearing first means that each early return below leaves no stale mark behind.
  CSS.highlights.delete(HIGHLIGHT_NAME);
  const stream = conversationStream();
  const parent = match?.node.parentElement;
  if (!match || !parent || !stream) return;
  const range = new Range();
  range.setStart(match.node, match.start);
  range.setEnd(match.node, match.end);
  CSS.highlights.set(HIGHLIGHT_NAME, new Highlight(range));
  // Text inside a closed details element has no place to scroll to, so each closed one on the way
  // up to the stream is opened. A match in the summary itself is visible either way and leaves its
  // details as they are.
  for (let inner = parent; inner.parentElement && inner !== stream; inner = inner.parentElement) {
    if (inner.parentElement instanceof HTMLDetailsElement && inner.tagName !== 'SUMMARY')
      inner.parentElement.open = true;
  }
  holdFollowing(stream);
  parent.scrollIntoView({ block: 'center', inline: 'nearest', behavior: motionAllowed() ? 'smooth' : 'instant' });
}

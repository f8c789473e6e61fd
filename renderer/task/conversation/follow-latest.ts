// Keeps a scrolling element at its newest content until the user takes over. Its `data-follow-latest` attribute is the
// one record of whether it follows.

import { type RefObject, useLayoutEffect, useRef } from 'react';
import type { Task } from '../../../contracts/task.ts';
import { clamp } from '../../../contracts/values.ts';
import { motionAllowed } from '../../kit/kit.ts';

const HISTORY_NAVIGATION = 'quillfen:history-navigation';
const FOLLOW_LATEST = 'quillfen:follow-latest';
const USER_INPUTS = ['wheel', 'touchstart', 'pointerdown', 'keydown'];

const RESUME_DISTANCE_PX = 18;
const SHORT_JUMP_PX = 24;
const LONG_JUMP_VIEWPORTS = 1.25;
const ARRIVED_PX = 0.75;
const SETTLED_FRAMES = 2;
const EASING_MS = 58;
const MAX_FRAME_MS = 34;
const MIN_STEP_PX = 0.9;

export function scrollRange(element: HTMLElement): number {
  return Math.max(0, element.scrollHeight - element.clientHeight);
}

/** For whoever moves the view on the user's behalf: following stops and does not resume by scrolling alone. */
export function holdFollowing(stream: HTMLElement): void {
  stream.dataset.followLatest = 'false';
  stream.dispatchEvent(new Event(HISTORY_NAVIGATION));
}

export function resumeFollowingAtBottom(stream: HTMLElement): void {
  if (scrollRange(stream) - stream.scrollTop > RESUME_DISTANCE_PX) return;
  stream.dataset.followLatest = 'true';
  stream.dispatchEvent(new Event(FOLLOW_LATEST));
}

/** A change of `resumeKey` turns following back on. */
export function useFollowLatest(task: Task | undefined, resumeKey?: string): RefObject<HTMLDivElement | null> {
  const elementRef = useRef<HTMLDivElement>(null);
  const follower = useRef<Follower>(undefined);
  const seenKey = useRef(resumeKey);
  const taskId = task?.id;
  const hasContent = Boolean(task?.messages.length || task?.pendingMessages?.length || task?.activities.length);

  useLayoutEffect(() => {
    const element = elementRef.current;
    if (!element) return;
    if (seenKey.current !== resumeKey) element.dataset.followLatest = 'true';
    seenKey.current = resumeKey;
    if (follower.current?.element !== element) follower.current = new Follower(element);
    return follower.current.attach();
  }, [taskId, hasContent, resumeKey]);

  useLayoutEffect(() => follower.current?.follow(), [task]);
  return elementRef;
}

class Follower {
  readonly element: HTMLElement;
  #frame = 0;
  #hasJumped = false;

  constructor(element: HTMLElement) {
    this.element = element;
  }

  /** Starts listening and answers the function that ends it. */
  attach(): () => void {
    const { element } = this;
    const listening = new AbortController();
    const listen = (type: string, listener: () => void) =>
      element.addEventListener(type, listener, { passive: true, signal: listening.signal });
    let isNavigating = false;
    let lastTop = element.scrollTop;
    const stop = (byNavigation: boolean) => {
      element.dataset.followLatest = 'false';
      cancelAnimationFrame(this.#frame);
      isNavigating = byNavigation;
      lastTop = element.scrollTop;
    };
    for (const type of USER_INPUTS) listen(type, () => stop(false));
    listen(HISTORY_NAVIGATION, () => stop(true));
    listen(FOLLOW_LATEST, () => this.follow());
    listen('scroll', () => {
      // The first pixels of a smooth scroll upwards are still near the bottom, and must not count as a return to it.
      const reach = element.scrollTop < lastTop ? ARRIVED_PX : RESUME_DISTANCE_PX;
      lastTop = element.scrollTop;
      if (!isNavigating && scrollRange(element) - lastTop <= reach) element.dataset.followLatest = 'true';
    });
    const unwatch = watchContent(element, () => this.follow());
    this.follow();
    return () => {
      listening.abort();
      unwatch();
      cancelAnimationFrame(this.#frame);
    };
  }

  follow(): void {
    if (!this.#isFollowing()) return;
    const { element } = this;
    const target = scrollRange(element);
    const distance = Math.abs(target - element.scrollTop);
    const isEased = distance > SHORT_JUMP_PX && distance <= LONG_JUMP_VIEWPORTS * element.clientHeight;
    cancelAnimationFrame(this.#frame);
    if (this.#hasJumped && isEased && motionAllowed()) this.#ease();
    else this.#jump(target);
  }

  #isFollowing(): boolean {
    return this.element.isConnected && this.element.dataset.followLatest !== 'false';
  }

  /** Runs `step` on every frame for as long as it answers true and the element follows. */
  #animate(step: (now: number) => boolean): void {
    this.#frame = requestAnimationFrame((now) => {
      if (this.#isFollowing() && step(now)) this.#animate(step);
    });
  }

  #jump(firstTarget: number): void {
    const { element } = this;
    element.scrollTop = firstTarget;
    this.#hasJumped ||= firstTarget > 0;
    let lastTarget = firstTarget;
    let calmFrames = 0;
    this.#animate(() => {
      const target = scrollRange(element);
      const isCalm = target === lastTarget && Math.abs(target - element.scrollTop) < ARRIVED_PX;
      calmFrames = isCalm ? calmFrames + 1 : 0;
      // Scroll positions are fractional and the range is not: a position that can't come closer has settled too.
      const before = element.scrollTop;
      element.scrollTop = target;
      if (!isCalm && target === lastTarget && element.scrollTop === before) return false;
      lastTarget = target;
      return calmFrames < SETTLED_FRAMES;
    });
  }

  #ease(): void {
    const { element } = this;
    let lastFrameAt = performance.now();
    this.#animate((now) => {
      const target = scrollRange(element);
      const before = element.scrollTop;
      const difference = target - before;
      const factor = 1 - Math.exp(-clamp(now - lastFrameAt, 1, MAX_FRAME_MS) / EASING_MS);
      lastFrameAt = now;
      if (Math.abs(difference) >= ARRIVED_PX) {
        element.scrollTop = before + Math.sign(difference) * Math.max(MIN_STEP_PX, Math.abs(difference) * factor);
        if (element.scrollTop !== before) return true;
      }
      element.scrollTop = target;
      return false;
    });
  }
}

/** Reports every change of size of the element or of a child, and every change of its content. */
export function watchContent(element: HTMLElement, onChange: () => void): () => void {
  const sizes = new ResizeObserver(onChange);
  sizes.observe(element);
  for (const child of element.children) sizes.observe(child);
  const mutations = new MutationObserver((records) => {
    for (const { target, addedNodes, removedNodes } of records) {
      if (target !== element) continue;
      for (const node of removedNodes) if (node instanceof Element) sizes.unobserve(node);
      for (const node of addedNodes) if (node instanceof Element) sizes.observe(node);
    }
    onChange();
  });
  mutations.observe(element, { childList: true, subtree: true, characterData: true });
  return () => {
    sizes.disconnect();
    mutations.disconnect();
  };
}

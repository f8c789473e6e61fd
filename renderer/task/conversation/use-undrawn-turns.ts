// A long conversation opens with its last turns; the others hold their place empty and are drawn in slices, those in
// view first. The browser's scroll anchoring keeps what is being read still while the turns above it fill.

import { type RefObject, useEffect, useState } from 'react';
import { useMarkdownUnit } from '../../kit/kit.ts';
import { turnsInView } from './rail-navigation.ts';
import type { ConversationTurn } from './turns.ts';

const FIRST_SLICE_PX = 1_600;
const SLICE_PX = 900;
const TURN_FRAME_PX = 190;
const PX_PER_CHARACTER = 0.9;

/** From the index of a turn that is not drawn yet to the height that it holds free. */
type UndrawnTurns = ReadonlyMap<number, number>;

export function useUndrawnTurns(turns: readonly ConversationTurn[], streamRef: RefObject<HTMLElement | null>) {
  const [undrawn, setUndrawn] = useState(() =>
    withoutSlice(new Map(turns.map((turn, index) => [index, estimatedHeight(turn)])), [], FIRST_SLICE_PX),
  );
  // Slices drawn before the Markdown unit is there would all be parsed at once when it arrives.
  const canDrawAnswers = useMarkdownUnit() !== undefined;

  useEffect(() => {
    const stream = streamRef.current;
    if (!stream || !canDrawAnswers || undrawn.size === 0) return;
    const timer = setTimeout(() => setUndrawn(withoutSlice(undrawn, turnsInView(stream), SLICE_PX)));
    return () => clearTimeout(timer);
  }, [undrawn, canDrawAnswers, streamRef]);

  return undrawn;
}

function withoutSlice(undrawn: UndrawnTurns, inView: readonly number[], slicePx: number): UndrawnTurns {
  const rest = new Map(undrawn);
  let drawnPx = 0;
  for (const index of [...inView, ...[...undrawn.keys()].reverse()]) {
    if (drawnPx >= slicePx) break;
    drawnPx += rest.get(index) ?? 0;
    rest.delete(index);
  }
  return rest;
}

function estimatedHeight({ user, assistants }: ConversationTurn): number {
  const characters = assistants.reduce((sum, answer) => sum + answer.content.length, user.content.length);
  return Math.round(TURN_FRAME_PX + characters * PX_PER_CHARACTER);
}

// A remark plugin that lets the shared rule decide which stars emphasise. It follows the plugin for Chinese text, whose
// parser of emphasis it takes over.

import type { Construct, Event, Point, Token, TokenizeContext } from 'micromark-util-types';
import type {} from 'remark-parse';
import type { Processor } from 'unified';
import { findEmphasis } from '../../../contracts/emphasis.ts';

const STAR = '*'.charCodeAt(0);

/** Emphasised text is resolved again for what is nested in it, when its surroundings are out of sight. */
const decided = new WeakSet<Token>();

function textBetween(context: TokenizeContext, start: Point, end: Point): string {
  return start.offset < end.offset ? context.sliceSerialize({ start, end }) : '';
}

/**
 * Joins the events back into their text and notes where each run of stars stands in it, so that
 * the pairs from `findEmphasis` lead back to the tokens. In "a **b**" the runs stand at 2 and 5.
 */
function decideStars(events: Event[], context: TokenizeContext): void {
  let text = '';
  let textEnd = events[0]?.[1].start;
  const tokens = new Map<number, Token>();
  const runs = events.flatMap(([kind, token]) => {
    if (kind !== 'enter' || token.type !== 'attentionSequence' || decided.has(token) || !textEnd) return [];
    const stars = context.sliceSerialize(token);
    // Underscores form attention sequences as well. They keep the flags that the parser gave them.
    if (!stars.startsWith('*')) return [];
    text += textBetween(context, textEnd, token.start);
    textEnd = token.end;
    decided.add(token);
    // Clears the parser's own verdict first, so a run that ends up in no pair stays plain stars.
    Object.assign(token, { _open: false, _close: false });
    tokens.set(text.length, token);
    const run = { at: text.length, length: stars.length };
    text += stars;
    return [run];
  });
  const last = events.at(-1)?.[1].end;
  if (runs.length === 0 || !textEnd || !last) return;
  text += textBetween(context, textEnd, last);
  for (const { open, close } of findEmphasis(text, runs)) {
    Object.assign(tokens.get(open.at) ?? {}, { _open: true });
    Object.assign(tokens.get(close.at) ?? {}, { _close: true });
  }
}

function withSharedRule(attention: Construct): Construct {
  const { resolveAll } = attention;
  return {
    ...attention,
    resolveAll(events, context) {
      // Must come first, because the original resolver pairs the sequences by `_open` and
      // `_close`.
      decideStars(events, context);
      return resolveAll ? resolveAll(events, context) : events;
    },
  };
}

export function starEmphasis(this: Processor): void {
  for (const extension of this.data().micromarkExtensions ?? []) {
    const attention = [extension.text?.[STAR] ?? []].flat()[0];
    if (attention?.name !== 'attention') continue;
    const decisive = withSharedRule(attention);
    extension.text = { ...extension.text, [STAR]: decisive };
    // Text inside paired marks is resolved with the constructs listed here. Without the wrapped
    // one, nested stars would be judged by the original rule.
    extension.insideSpan = { null: [decisive] };
  }
}

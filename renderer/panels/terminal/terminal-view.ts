// What the panel shows of a terminal, and how snapshots and events change it.

import type { TerminalEvent, TerminalSnapshot } from '../../../contracts/terminal.ts';

/** The characters of a terminal's transcript that are kept for display. */
const MAX_OUTPUT_CHARS = 1_000_000;
const BLOCK_CHARS = 4_000;
/** A line that is longer is broken there. */
const MAX_BLOCK_CHARS = 16_000;

/** The transcript is drawn in blocks of whole lines: as one text, each new line would lay out all of it again. */
export interface OutputBlock {
  id: number;
  text: string;
}

export interface TerminalView extends Omit<TerminalSnapshot, 'output'> {
  blocks: OutputBlock[];
}

function blockEnd(text: string, start: number): number {
  const window = text.slice(start + BLOCK_CHARS, start + MAX_BLOCK_CHARS);
  const lineEnd = window.indexOf('\n');
  return lineEnd >= 0 ? start + BLOCK_CHARS + lineEnd + 1 : start + MAX_BLOCK_CHARS;
}

/** Only the last block grows; the others stay the same objects. */
function withText(blocks: OutputBlock[], added: string): OutputBlock[] {
  const last = blocks.at(-1);
  const text = (last?.text ?? '') + added;
  const grown = blocks.slice(0, -1);
  for (let start = 0, id = last?.id ?? 0; start < text.length; id++) {
    const end = blockEnd(text, start);
    grown.push({ id, text: text.slice(start, end) });
    start = end;
  }
  return grown;
}

function appended(view: TerminalView, data: string): Pick<TerminalView, 'blocks' | 'truncated'> {
  const blocks = withText(view.blocks, data);
  let excess = blocks.reduce((sum, { text }) => sum + text.length, 0) - MAX_OUTPUT_CHARS;
  if (excess <= 0) return { blocks, truncated: view.truncated };
  const kept = blocks.flatMap((block) => {
    const cut = Math.min(excess, block.text.length);
    excess -= cut;
    if (cut === block.text.length) return [];
    return cut === 0 ? block : { ...block, text: block.text.slice(cut) };
  });
  return { blocks: kept, truncated: true };
}

function capOutput(snapshot: TerminalSnapshot): TerminalSnapshot {
  const { output } = snapshot;
  return output.length <= MAX_OUTPUT_CHARS
    ? snapshot
    : { ...snapshot, output: output.slice(-MAX_OUTPUT_CHARS), truncated: true };
}

/** A late snapshot never overwrites newer output of the same session. */
export function withSnapshot(shown: TerminalView | undefined, snapshot: TerminalSnapshot): TerminalView {
  const isSameSession = shown?.sessionId === snapshot.sessionId;
  if (isSameSession && shown.sequence > snapshot.sequence) return shown;
  const { output, ...state } = capOutput(snapshot);
  const hasSameOutput = isSameSession && shown.sequence === snapshot.sequence;
  return { ...state, blocks: hasSameOutput ? shown.blocks : withText([], output) };
}

export function withEvent(shown: TerminalView | undefined, event: TerminalEvent): TerminalView | undefined {
  if (event.type === 'snapshot') return withSnapshot(shown, event.snapshot);
  if (shown?.sessionId !== event.sessionId || event.sequence <= shown.sequence) return shown;
  const output = event.type === 'clear' ? { blocks: [], truncated: false } : appended(shown, event.data);
  return { ...shown, ...output, sequence: event.sequence, updatedAt: new Date().toISOString() };
}

const FENCE = /^\s*(?:(`)`{2,}|(~)~{2,}|(\$)\$[^$]*$)/;

/** The character of the fence, of code or of a formula, that is open after this line, given the one open before it. */
export function fenceAfter(line: string, openFence: string | undefined): string | undefined {
  const character = FENCE.exec(line)?.slice(1).find(Boolean);
  if (!openFence) return character;
  return character === openFence ? undefined : openFence;
}

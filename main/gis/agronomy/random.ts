// Field books depend on every bit of this: one seed must give the same design in every version.

const MULBERRY_INCREMENT = 0x6d2b79f5;

/** 32-bit FNV-1a over whole UTF-16 code units. */
export function hashSeed(seed: string): number {
  let hash = 2166136261;
  for (let index = 0; index < seed.length; index++) hash = Math.imul(hash ^ seed.charCodeAt(index), 16777619);
  return hash >>> 0;
}

/** Mulberry32: each call gives the next draw in [0, 1). */
export function randomGenerator(seed: string): () => number {
  let state = hashSeed(seed) || MULBERRY_INCREMENT;
  return () => {
    state = (state + MULBERRY_INCREMENT) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** Fisher–Yates on a copy, from the last place down. */
export function shuffle<Item>(items: readonly Item[], random: () => number): Item[] {
  const order = [...items];
  for (let place = order.length - 1; place > 0; place--) {
    const drawn = Math.floor(random() * (place + 1));
    [order[place], order[drawn]] = [order[drawn]!, order[place]!];
  }
  return order;
}

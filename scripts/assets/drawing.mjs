// The strokes from which the scene pictures are composed. All of them return SVG markup.

export const WIDTH = 1600;
export const HEIGHT = 900;
export const TURN = 2 * Math.PI;

const round = Math.round;

/** The same seed gives the same numbers, so that a picture never changes between runs. */
export function randomNumbers(seed) {
  // Seed 1 starts at 7919, and 7919 * 48271 = 382258049 makes the first number about 0.178.
  // Products stay below 2 ** 47, so doubles hold them exactly. A seed of 0 would keep the state at
  // 0 for good.
  let state = seed * 7919;
  return () => {
    state = (state * 48271) % 2147483647;
    return state / 2147483647;
  };
}

export function times(count, draw) {
  return Array.from({ length: count }, (_, index) => draw(index)).join('');
}

export function picture(...layers) {
  const frame = `viewBox="0 0 ${WIDTH} ${HEIGHT}" width="${WIDTH}" height="${HEIGHT}"`;
  return `<svg xmlns="http://www.w3.org/2000/svg" ${frame}>${layers.join('')}</svg>\n`;
}

/** From top to bottom. */
export function gradient(id, colours) {
  // Three colours land at 0.00, 0.50 and 1.00. A single colour would divide 0 by 0, so at least
  // two are needed.
  const stops = colours.map(
    (colour, index) => `<stop offset="${(index / (colours.length - 1)).toFixed(2)}" stop-color="${colour}"/>`,
  );
  return `<linearGradient id="${id}" x2="0" y2="1">${stops.join('')}</linearGradient>`;
}

export function band(id, colours, top = 0, bottom = HEIGHT) {
  return `${gradient(id, colours)}<rect y="${top}" width="${WIDTH}" height="${bottom - top}" fill="url(#${id})"/>`;
}

export function blurred(id, deviation, content) {
  // The region is fixed in picture units, 200 beyond each edge; the default one follows the
  // content's box and can cut a wide blur off.
  const region = `filterUnits="userSpaceOnUse" x="-200" y="-200" width="${WIDTH + 400}" height="${HEIGHT + 400}"`;
  return `<filter id="${id}" ${region}><feGaussianBlur stdDeviation="${deviation}"/></filter><g filter="url(#${id})">${content}</g>`;
}

/** A sun or a moon in its halo. */
export function disc(x, y, radius, colour) {
  // The id is fixed, so a picture has room for one disc: a second would repeat the id.
  const halo = `<radialGradient id="halo"><stop stop-color="${colour}" stop-opacity=".6"/><stop offset="1" stop-color="${colour}" stop-opacity="0"/></radialGradient>`;
  return `${halo}<circle cx="${x}" cy="${y}" r="${radius * 7}" fill="url(#halo)"/><circle cx="${x}" cy="${y}" r="${radius}" fill="${colour}"/>`;
}

export function stars(seed, count, bottom) {
  const random = randomNumbers(seed);
  // The round line cap turns each .1 dash into a dot, and the power crowds the dots towards the
  // top. Each share is rounded by itself: a count of 90 gives 68 + 23 dots.
  const dots = (share) =>
    times(round(count * share), () => `M${round(random() * WIDTH)} ${round(random() ** 1.4 * bottom)}h.1`);
  return `<g stroke="#fff" stroke-linecap="round"><path d="${dots(0.75)}" stroke-width="2" opacity=".5"/><path d="${dots(0.25)}" stroke-width="3.4" opacity=".85"/></g>`;
}

/**
 * The outline must start at x = 0, because the path drops from its last point to the bottom edge
 * and runs back to 0.
 */
const ground = (outline, fill) => `<path d="${outline}V${HEIGHT}H0z" fill="${fill}"/>`;

/** A rugged skyline: each stretch is halved again and again, and its middle moved by less each time. */
export function skyline(seed, level, roughness, halvings = 5) {
  const random = randomNumbers(seed);
  let heights = Array.from({ length: 4 }, () => level + (random() - 0.5) * roughness);
  // Each step turns n heights into 2n - 1, so five halvings mean four steps: 4, 7, 13, 25, 49
  // points.
  for (let step = 0; step < halvings - 1; step++) {
    const reach = roughness * 0.52 ** step;
    heights = heights.flatMap((height, index) =>
      index === 0 ? [height] : [(heights[index - 1] + height) / 2 + (random() - 0.5) * reach, height],
    );
  }
  return heights.map((height, index) => [round((index * WIDTH) / (heights.length - 1)), round(height)]);
}

export function ridge(points, fill) {
  return ground(`M${points.map((point) => point.join(' ')).join(' ')}`, fill);
}

export function hills(seed, level, swell, fill) {
  const random = randomNumbers(seed);
  const step = WIDTH / 3;
  // Neighbouring ends lie on opposite sides of the level, and the parity of the seed picks the
  // side of the first. With seed 1, level 490 and swell 18 it lies 7 to 18 above the level.
  const height = (index) => round(level + (index % 2 === seed % 2 ? 1 : -1) * swell * (0.4 + 0.6 * random()));
  let last = height(0);
  const start = `M0 ${last}`;
  const curves = times(3, (index) => {
    // Both control points take the middle x and the height of their own end, so each curve is flat
    // where it meets the next and no kink shows.
    const [from, to, middle] = [last, height(index + 1), round((index + 0.5) * step)];
    last = to;
    return `C${middle} ${from} ${middle} ${to} ${round((index + 1) * step)} ${to}`;
  });
  return ground(start + curves, fill);
}

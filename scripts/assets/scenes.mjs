// The built-in scenes. Those that take a phase, from 0 to 1, also make a seamless loop.

import {
  band,
  blurred,
  disc,
  gradient,
  HEIGHT,
  hills,
  picture,
  randomNumbers,
  ridge,
  skyline,
  stars,
  TURN,
  times,
  WIDTH,
} from './drawing.mjs';

const round = Math.round;

/**
 * The phase enters each sine as a whole number of turns (1, -1 and 2), so phase 1 gives the same
 * shape as phase 0. Any fraction here would make the loop jump. The fill is the id of a gradient
 * in the same picture.
 */
function curtain(phase, level, drop, shift, fill) {
  const STEPS = 32;
  const hem = Array.from({ length: STEPS + 1 }, (_, index) => {
    const along = index / STEPS;
    const sway =
      70 * Math.sin(TURN * (along * 1.1 + shift + phase)) + 30 * Math.sin(TURN * (along * 2.7 - phase + shift));
    // The height of the curtain varies between 0.6 and 1 of the drop: 156 to 260 for a drop of
    // 260.
    const length = drop * (0.8 + 0.2 * Math.sin(TURN * (along * 5 + shift + 2 * phase)));
    return { x: round(along * (WIDTH + 200) - 100), y: round(level + sway - along * 110), length };
  });
  // The hem runs from left to right, so the upper edge is walked backwards; otherwise the outline
  // would cross itself.
  const top = hem.toReversed().map(({ x, y, length }) => `${x + 50} ${round(y - length)}`);
  return `<path d="M${hem.map(({ x, y }) => `${x} ${y}`).join(' ')} ${top.join(' ')}z" fill="url(#${fill})"/>`;
}

/**
 * Only the curtains take the phase. Stars and ridges come from fixed seeds and stand still from
 * frame to frame. The curtain gradients begin with an alpha of 00, so the light fades out upwards,
 * and the ridges are drawn last to stand in front of it.
 */
function aurora(phase = 0) {
  return picture(
    band('sky', ['#061027', '#0b2443', '#14455c']),
    stars(3, 90, 620),
    gradient('green', ['#3f7fd000', '#3fc9b866', '#8df5c9dd']),
    gradient('violet', ['#8a63d200', '#7a6be055', '#5fc4e6aa']),
    blurred('veil', '14 22', curtain(phase, 380, 260, 0.45, 'violet') + curtain(phase, 540, 300, 0.05, 'green')),
    ridge(skyline(11, 720, 190), '#0d2a40'),
    ridge(skyline(5, 820, 120), '#061523'),
  );
}

function oceanLight(phase = 0) {
  const HORIZON = 470;
  // The generator starts afresh on each call, and the number of draws doesn't depend on the phase,
  // so every frame finds the same glints in the same order.
  const random = randomNumbers(8);
  const glint = () => {
    // The power gathers the glints near the horizon, where they are also shorter and move less.
    const depth = random() ** 1.5;
    // Each glint beats once or twice in a loop, a whole number either way, so that it ends where
    // it began.
    const beat = TURN * (phase * (random() < 0.5 ? 1 : 2) + random());
    const x = 1020 + (random() + random() - 1) * (150 + depth * 520) + Math.cos(beat) * (6 + depth * 22);
    // The factor runs from 0.1 to 1, so a glint shrinks but its length never turns negative.
    const length = (16 + depth * 120) * (0.55 + 0.45 * Math.sin(beat));
    const y = HORIZON + 6 + depth * 420 + Math.sin(beat) * depth * 6;
    return `M${(x - length / 2).toFixed(1)} ${y.toFixed(1)}h${length.toFixed(1)}`;
  };
  // The levels run from 510 for the first wave to about 878 for the sixth. Each ridge is filled
  // down to the bottom edge with a faint colour, so the layers add up and the water darkens
  // towards the viewer.
  const swell = (index) => {
    const level = HORIZON + 40 + index ** 1.6 * 28;
    const points = Array.from({ length: 21 }, (_, at) => [
      at * 80,
      (level + (2 + index * 3) * Math.sin(TURN * (at / (7 + index * 2) + phase + index * 0.37))).toFixed(1),
    ]);
    return ridge(points, '#1f64801a');
  };
  // The sea is painted after the disc and covers the part of the halo that reaches below the
  // horizon.
  return picture(
    band('sky', ['#8fbfd9', '#c6e3e6', '#f8f0dc'], 0, HORIZON),
    disc(1020, 330, 44, '#fffbea'),
    band('sea', ['#b5dcdc', '#6fb3c0', '#4a93ad'], HORIZON),
    blurred('swell', 4, times(6, swell)),
    blurred('glints', '3 1', `<path d="${times(70, glint)}" stroke="#fffbea" stroke-width="3" opacity=".7"/>`),
  );
}

function blueHour() {
  const ranges = ['#8683bd', '#6869a8', '#4b528e', '#323c70', '#1f2950'];
  // Later ridges paint over earlier ones, so the list runs from the farthest range to the nearest,
  // at levels 520 to 824 and with less and less roughness.
  return picture(
    band('sky', ['#232f6b', '#5a5fa8', '#b7a3d4', '#f3c7bd'], 0, 640),
    stars(6, 30, 240),
    ...ranges.map((colour, index) => ridge(skyline(21 + index, 520 + index * 76, 190 - index * 22), colour)),
  );
}

function dawnFields() {
  const fields = ['#d9cf9c', '#bcc482', '#d8be6a', '#93ad5e', '#b3a64c', '#668c48'];
  // Seeds 1 to 6 alternate in parity, so where one field swells up its neighbour dips.
  return picture(
    band('sky', ['#9cc3d8', '#f1e0bd', '#ffcf8f'], 0, 560),
    disc(520, 440, 58, '#fff6d2'),
    ...fields.map((colour, index) => hills(index + 1, 490 + index * 68, 18 + index * 8, colour)),
  );
}

function quietForest() {
  const shades = ['#a9c9b0', '#7fac93', '#568b74', '#356753', '#1c4336'];
  const row = (colour, index) => {
    const random = randomNumbers(40 + index);
    const count = 30 - index * 5;
    const foot = 470 + index * 108;
    const tree = (at) => {
      // The size is drawn before the place. Swapping the two draws would change the whole forest,
      // since both come from one sequence.
      const size = (1.1 + index * 0.42) * (0.7 + random() * 0.55);
      // The fir's origin is at its foot, so scaling makes it grow upwards. The foot stands 14
      // below the top of the ground, which leaves no gap. The fir has no fill of its own and takes
      // the colour of its group.
      return `<use href="#fir" transform="translate(${round(((at + random() * 0.7 - 0.3) * WIDTH) / (count - 1))} ${foot + 14})scale(${size.toFixed(2)})"/>`;
    };
    return `<g fill="${colour}">${times(count, tree)}<rect y="${foot}" width="${WIDTH}" height="${HEIGHT - foot}"/></g>`;
  };
  return picture(
    '<defs><path id="fir" d="M0-130l13 32h-7l16 32h-9l18 34h-10l20 34h-82l20-34h-10l18-34h-9l16-32h-7z"/></defs>',
    band('sky', ['#cfe3d6', '#eef3dc'], 0, 520),
    disc(1100, 220, 40, '#fbfce9'),
    ...shades.map(row),
  );
}

function lunarNight() {
  // Raises a skyline by its distance from x = 896, where the valley is lowest. With a depth of 240
  // the left edge rises by 134 and the right edge by 106.
  const valley = (seed, level, depth) =>
    skyline(seed, level, 110).map(([x, y]) => [x, round(y - Math.abs(x / WIDTH - 0.56) * depth)]);
  return picture(
    band('sky', ['#08112b', '#182c56', '#46648f'], 0, 720),
    stars(14, 110, 520),
    disc(1080, 220, 52, '#eef4fc'),
    ridge(valley(31, 620, 240), '#2c4570'),
    ridge(valley(32, 760, 460), '#1a2d52'),
    ridge(valley(33, 890, 520), '#0b1630'),
  );
}

function roseClouds() {
  const bank = (colour, index) => {
    const random = randomNumbers(50 + index);
    const level = 430 + index * 125;
    const puff = (at) =>
      `<circle cx="${round(at * 150 + random() * 80 - 40)}" cy="${round(level + random() * 70)}" r="${round(70 + random() * 60)}"/>`;
    // Each bank needs a filter id of its own. The body reaches past the sides and the bottom, so
    // that the blur doesn't thin the cloud at the picture's edge. Nearer banks are blurred less:
    // 18, 15, 12, 9.
    return blurred(
      `bank${index}`,
      18 - index * 3,
      `<g fill="${colour}">${times(12, puff)}<path d="M-99 ${level + 40}H1700V999H-99z"/></g>`,
    );
  };
  return picture(
    band('sky', ['#9d8fce', '#e2b0cf', '#ffe0cf'], 0, 520),
    disc(420, 300, 36, '#fff4e6'),
    ...['#fbd6d2', '#f1b9c9', '#d9a0c4', '#b68abd'].map(bank),
  );
}

function desertWind() {
  const dunes = [
    ['#eeb47c', '#dc9563'],
    ['#e9a563', '#c97c4c'],
    ['#de8f4c', '#ad5f3a'],
    ['#c4703c', '#82422f'],
  ];
  // Each dune's gradient has its own id, which the hills then name as their fill.
  return picture(
    band('sky', ['#8d7fa6', '#eaa77f', '#ffdca6'], 0, 580),
    disc(1140, 430, 62, '#fff0cb'),
    ...dunes.map(
      (colours, index) =>
        gradient(`dune${index}`, colours) + hills(61 + index, 520 + index * 90, 30 + index * 16, `url(#dune${index})`),
    ),
  );
}

function snowValley() {
  const peaks = (seed, level, roughness) => {
    const points = skyline(seed, level, roughness, 4);
    // Shades the slopes that fall to the right, where the next point has the greater y. From 0 400
    // to 67 430 it draws M0 400L67 430l50 220L-24 510z; a rising slope and the last point give
    // nothing.
    const shadow = ([x, y], index) => {
      const next = points[index + 1];
      return next && next[1] > y ? `M${x} ${y}L${next.join(' ')}l50 220L${x - 24} ${y + 110}z` : '';
    };
    return `${ridge(points, 'url(#snow)')}<path d="${points.map(shadow).join('')}" fill="url(#shade)"/>`;
  };
  return picture(
    band('sky', ['#5f9fd6', '#b4d9f0', '#eaf6fc'], 0, 660),
    gradient('snow', ['#fff', '#d3e6f4', '#b3d0e6']),
    gradient('shade', ['#86aed3', '#9dc0de00']),
    peaks(72, 400, 340),
    peaks(75, 600, 240),
    hills(3, 780, 30, '#dcedf7'),
    hills(4, 840, 34, '#f6fbfe'),
  );
}

function starlitCity() {
  const district = (colour, index) => {
    const random = randomNumbers(80 + index);
    let houses = '';
    let windows = '';
    for (let x = -20; x < WIDTH; ) {
      const width = round(44 + random() * 56);
      // The square favours low values, so most houses stay low and a few tower up to 230 above the
      // rest.
      const top = round(600 + index * 85 - random() ** 2 * 230);
      houses += `M${x} ${top}h${width}V${HEIGHT}H${x}z`;
      // The farthest district has index 0 and gets no windows; the empty string then also leaves
      // out their path. The columns are 12 apart and end inside the wall: a house 44 wide has them
      // at 8, 20 and 32.
      windows += times(
        index * 5,
        () =>
          `M${x + 8 + 12 * Math.floor((random() * (width - 14)) / 12)} ${top + 14 + 18 * Math.floor(random() * 9)}h5`,
      );
      x += width + round(random() * 8);
    }
    return `<path d="${houses}" fill="${colour}"/>${windows && `<path d="${windows}" stroke="#ffd98f" stroke-width="7" opacity="${0.4 * index}"/>`}`;
  };
  return picture(
    band('sky', ['#0c0f2e', '#2a2a63', '#6b5294', '#c07f9a']),
    stars(19, 130, 480),
    ...['#43397a', '#272553', '#12132f'].map(district),
  );
}

export const pictures = {
  aurora,
  'blue-hour': blueHour,
  'dawn-fields': dawnFields,
  'ocean-light': oceanLight,
  'quiet-forest': quietForest,
  'lunar-night': lunarNight,
  'rose-clouds': roseClouds,
  'desert-wind': desertWind,
  'snow-valley': snowValley,
  'starlit-city': starlitCity,
};

/**
 * A scene belongs here only if its phase 1 looks like its phase 0.
 */
export const videos = { 'aurora-flow': aurora, 'ocean-shimmer': oceanLight };

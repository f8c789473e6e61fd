// Writes the table of EPSG definitions that reprojection knows. Run it after updating `epsg-index`.

import { readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { root } from './setup/commands.mjs';

const TABLE = join(root, 'main/gis/vector/epsg.generated.json');
/** Their definitions land between 5 m and 13 km from where PROJ puts them. */
const MISPLACED_CODES = ['4087', '6310', '6311', '6989', '6990', '6991'];

/**
 * Any other datum needs a shift that its code alone doesn't settle, and geocentric coordinates need heights.
 * @param {string} definition
 */
function isSettledByItsCode(definition) {
  const shift = /\+towgs84=(\S+)/.exec(definition)?.[1]?.split(',') ?? [];
  return (
    /\+(ellps=(GRS80|WGS84)|datum=(WGS84|NAD83))\b/.test(definition) &&
    !/\+nadgrids|\+proj=geocent/.test(definition) &&
    shift.every((parameter) => Number(parameter) === 0)
  );
}

/** @type {Record<string, { proj4: string | null }>} */
const index = JSON.parse(readFileSync(createRequire(import.meta.url).resolve('epsg-index/all.json'), 'utf8'));
const rows = Object.entries(index).flatMap(([code, { proj4 }]) =>
  proj4 && isSettledByItsCode(proj4) && !MISPLACED_CODES.includes(code)
    ? [[`EPSG:${code}`, proj4.replace(/ \+(no_defs|type=crs)/g, '')]]
    : [],
);
writeFileSync(TABLE, `${JSON.stringify(Object.fromEntries(rows), null, 1)}\n`);
console.log(`Wrote ${rows.length} definitions.`);

// Chinese databases print a list of authors with few separators or none: "张伟李晓明王建国等".

import { distinct } from '../../../../../contracts/values.ts';
import { type Person, squeezed } from './person.ts';

const HAN_ONLY = /^\p{Script=Han}+$/u;

function namesIn(piece: string): string[] {
  if (!HAN_ONLY.test(piece)) return [];
  if (piece.length >= 2 && piece.length <= 4) return [piece];
  return piece.length % 3 === 0 ? (piece.match(/.{3}/gu) ?? []) : [];
}

/** The person's own name cuts a run of names apart, and is itself left out. */
function authorNamesFromDisplay(display: string, { name }: Person): string[] {
  return display
    .split(/[;；,，、\s]+/)
    .flatMap((part) => squeezed(part).split(squeezed(name)))
    .flatMap((piece) => namesIn(piece.replace(/[等及和与]/g, '')));
}

/** The Chinese names beside the person's in these lists of authors. */
export function coAuthorsIn(displays: string[], person: Person): string[] {
  return distinct(displays.flatMap((display) => authorNamesFromDisplay(display, person)));
}

// Word stores a character inserted from the Symbol font as its place in that font. Left out, 10 μg would read 10 g.

import { xmlAttribute } from './xml-scan.ts';

/** Runs of characters, each from its first place on. */
const SYMBOL_FONT: [first: number, characters: string][] = [
  [0x20, ' !∀#∃%&∋()∗+,−./0123456789:;<=>?'],
  [0x40, '≅ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ[∴]⊥_'],
  [0x61, 'αβχδεφγηιϕκλμνοπθρστυϖωξψζ{|}∼'],
  [0xa2, '′≤⁄∞'],
  [0xab, '↔←↑→↓°±″≥×∝∂•÷≠≡≈…'],
  [0xd5, '∏√⋅'],
  [0xe5, '∑'],
];

/** The text of a `w:sym` element. Other symbol fonts hold only ornaments. */
export function symbolText(attributes: string): string {
  if (xmlAttribute(attributes, 'w:font')?.toLowerCase() !== 'symbol') return '';
  // The place is written with or without an offset of F000.
  const place = Number.parseInt(xmlAttribute(attributes, 'w:char') ?? '', 16) % 0xf000;
  const [first = 0, characters = ''] = SYMBOL_FONT.findLast(([start]) => start <= place) ?? [];
  return characters[place - first] ?? '\ufffd';
}

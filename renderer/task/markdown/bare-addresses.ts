import type {} from 'micromark-extension-gfm-autolink-literal';
import type { TokenizeContext } from 'micromark-util-types';
import type {} from 'remark-parse';
import type { Processor } from 'unified';
import { type LinePiece, lineConstruct } from './line-construct.ts';

const ADDRESS = /^(?:https?:\/\/|www\.)[\w-]+(?:\.[\w-]+)*[^\s<]*/i;
/** A full-width mark, or a Chinese character right behind a letter or digit: "…/item/土壤" stays whole. */
const CHINESE_TEXT =
  /[\u2014\u2018\u2019\u201c\u201d\u2026\u3001-\u301f\uff01-\uff0f\uff1a-\uff20\uff3b-\uff40\uff5b-\uff65]|(?<=[A-Za-z\d])\p{Script=Han}/u;
const TRAILING_MARKS = /[?!.,:;*_~'"]+$/;

function addressBeforeChinese(rest: string): string {
  const [run = ''] = ADDRESS.exec(rest) ?? [];
  const address = run.slice(0, Math.max(0, run.search(CHINESE_TEXT))).replace(TRAILING_MARKS, '');
  return address.endsWith(')') && !address.includes('(') ? address.slice(0, -1) : address;
}

/** The text of a link holds no link. */
function isInLinkText({ events }: TokenizeContext): boolean {
  return events.some(([, { type, _balanced }]) => type === 'labelLink' && !_balanced);
}

function findAddress(rest: string, context: TokenizeContext): LinePiece | undefined {
  const address = addressBeforeChinese(rest);
  if (!address.includes('.') || isInLinkText(context)) return undefined;
  const kind = /^w/i.test(address) ? 'literalAutolinkWww' : 'literalAutolinkHttp';
  return { type: 'literalAutolink', parts: [[kind, address.length]] };
}

const construct = lineConstruct(findAddress, (previous) => !/[A-Za-z\d]/.test(String.fromCharCode(previous ?? 0)));

/** Ends a bare address where Chinese text goes on, as in "见 https://doi.org/10.1016/a。第二句". */
export function bareAddresses(this: Processor): void {
  const text = Object.fromEntries(Array.from('hHwW', (letter) => [letter.charCodeAt(0), construct]));
  this.data().micromarkExtensions?.push({ text });
}

// The figures of a sentence: what each one says, and how exactly.

import { canonicalNumber, decimalsOf, NUMBER_START } from './text-figures.ts';

export interface ClaimFigure {
  canonical: string;
  /** As the answer writes it, with its unit. */
  written: string;
  value: number;
  /** How far from it a value may lie that an answer would write like this. */
  tolerance: number;
  /** 10,000 for "312 万亩", which the evidence may write in the same way. */
  scale: number;
  kind: FigureKind;
  /** Which way something went, where its clause says so. */
  change?: 'up' | 'down';
  /** The area that the figure is given for. */
  per?: 'mu' | 'hectare';
  /** The author says to have chosen it. */
  isPremise: boolean;
  /** "平均 24.1 g/kg" is no difference or sum of two others. */
  isMean: boolean;
}

/** The first that matches what follows a number says what kind of figure it is. */
const KINDS = {
  percentage: /^(?:[%％]|percent\b)/i,
  points: /^(?:个百分点|(?:percentage )?points\b)/i,
  times: /^(?:倍|times\b)/i,
  mu: /^亩/,
  hectares: /^(?:公顷|hm²|ha(?![a-z]))/i,
  squareMetres: /^(?:平方米|m²)/,
  tonnes: /^(?:吨|t(?![a-z])|Mg(?![a-z]))/,
  kilograms: /^(?:公斤|千克|kg(?![a-z]))/i,
  records: /^[篇条]/,
  samples: /^(?:[个项次块户株粒]|(?:field )?(?:studies|trials|experiments|comparisons)\b)/i,
  other: /^/,
};
export type FigureKind = keyof typeof KINDS;

/** The 4 in "1/4 磅" is no figure of its own. */
const NUMBER = String.raw`(?<!(?<![\d.])\d\/)${NUMBER_START}(?:\d{1,3}(?:,\d{3})+|\d+)(?:\.\d+)?`;
const UNIT = [
  '[%％±篇亩倍吨元户株粒磅万亿]|公[斤顷里]|[千毫微]?克|[平立]方米|[毫厘]米|个百分点|h?m²',
  '条(?=[^，。；\\d]{0,8}(?:文献|论文|题录|记录|资料|研究|成果))|[个项次](?=[^，。；\\d]{0,4}(?:研究|试验|样))',
  '(?:kg|g|mg|t|ha|cm|mm|mol|mmol|[μµ]mol|ppm)(?![a-z])',
  '(?:percent|times|(?:percentage )?points|(?:field )?(?:studies|trials|experiments|comparisons))\\b',
].join('|');
/** Days and degrees are everyday words, but beside a link they are what the source says. */
const QUOTED_UNIT = String.raw`${UNIT}|天|小时|分钟|[℃次]|°C|(?:days|hours|weeks|months)\b`;
const STATISTIC = String.raw`(?<![a-z])(?:n|r²?|[ρχ]²?|[ftz])`;
/** After 低于 and the like a bare decimal is a threshold that the answer chose. */
const DECIMAL = String.raw`(?<!(?:[低高小大]于|不足|超过|below|above|under|over)\s?)${NUMBER_START}\d+\.\d+(?![.\d])`;
const MYRIADS = { 万: 10_000, 亿: 100_000_000 };
/** Stands before both bounds of an interval. */
const INTERVAL = String.raw`(?:[置可]信区间|confidence interval|\bCI\b)[^，。；;]{0,24}`;
const figureWith = (unit: string) =>
  new RegExp(
    String.raw`${NUMBER}(?=\s*(?:${unit}))|(?<=${STATISTIC}\s{0,4}[=≈]\s{0,4}|${INTERVAL})${NUMBER}|${DECIMAL}`,
    'gi',
  );
const FIGURE = figureWith(UNIT);
const QUOTED_FIGURE = figureWith(QUOTED_UNIT);
const LONE_DECIMAL = /^\s*[+−-]?[\d,]+\.\d+\s*$/;
/** "面积（万亩）", "产量 kg/亩" */
const NAMED_UNIT = new RegExp(String.raw`[（(,，/\s]\s*([万亿]?(?:${QUOTED_UNIT})(?:\/[\p{L}²]+)?)\s*[）)]?\s*$`, 'iu');
const SHOWN_UNIT = new RegExp(String.raw`^\s*[万亿]?\s*(?:${QUOTED_UNIT})(?:\/\w+²?)?`, 'i');

const ROUGHLY_BEFORE =
  /(?:约|(?<![最附])近|大概|差不多|不到|超过|\b(?:about|around|roughly|nearly|almost|approximately|some|over)\b|[~≈])[^，。；、,;\d]{0,7}$/i;
const ROUGHLY_AFTER = /^[^，。；、,;\d]{0,6}(?:左右|上下|出头|or so\b)/i;
/** A rough figure may be off by as much, however round it is. */
const ROUGH_SHARE = 0.06;
const ROUGH_FACTOR_TOLERANCE = 0.3;
/** The step in "每增加 10 g/kg" and "每 100 g" is no finding. */
const STEP = /每(?:[增多提升减降加下高][^，。；\d]{0,6})?\s*$|\b(?:per|every|each)(?: additional)?\s*$/i;
/** "误差取 12.4", "要求把握不低于 80%", and a basis as in "按 0.1 mg/kg 计算". */
const CHOSEN_BEFORE = /(?:(?:假[定设]|要求)[^，。；;|]*|(?<![采获提])取|设定?为)\s*$/;
const BASIS_BEFORE = /按[^，。；;|]*$/;
const BASIS_AFTER = /^[^，。；;|（(]*[算计]/;

const MAX_CONTEXT_LENGTH = 80;
const CLAUSE_MARK = /[，。；、：,;:（）()|]/;
const MEAN_BEFORE = /(?:平均|均值)[值数为是约达到有\s]*$/;
const UP = /[高多增升涨]|\b(?:more|higher|increas\w+|rose|gain\w*|up)\b|\+$/i;
const DOWN = /[低少减降跌]|\b(?:less|fewer|lower|decreas\w+|reduc\w+|fell|cut|declin\w+|drop\w*|down)\b|[-−]$/i;
const PER_AREA: [NonNullable<ClaimFigure['per']>, RegExp][] = [
  ['mu', /每亩|亩产|\/\s*亩/],
  ['hectare', /每公顷|\/\s*(?:公顷|hm²|ha\b)|ha(?:-1|⁻¹)|per hectare/i],
];

/** Words that state a factor. */
const FACTOR_WORDS: [RegExp, number][] = [
  [/\b(?:more than |nearly |almost )?(?:doubl(?:ed|es|ing)|twofold)\b|翻了?一?[番倍]|加倍/gi, 2],
  [/\b(?:more than |nearly |almost )?(?:tripl(?:ed|es|ing)|threefold)\b/gi, 3],
];

/** What a text says in such words instead of in numbers. */
export function wordedFactors(text: string): { written: string; factor: number }[] {
  return FACTOR_WORDS.flatMap(([words, factor]) => (text.match(words) ?? []).map((written) => ({ written, factor })));
}

/** Decimals, and numbers with a unit, a count word or a statistic's name. A year or a page number is none. */
export function claimFigures(prose: string, isQuoted = false): ClaimFigure[] {
  const worded = wordedFactors(prose).map(
    ({ written, factor }): ClaimFigure => ({
      canonical: `${factor}`,
      written,
      value: factor,
      tolerance: ROUGH_FACTOR_TOLERANCE,
      scale: 1,
      kind: 'times',
      isPremise: false,
      isMean: false,
    }),
  );
  const numbered = [...prose.matchAll(isQuoted ? QUOTED_FIGURE : FIGURE)].flatMap(({ 0: number, index }) => {
    const end = index + number.length;
    const before = prose.slice(Math.max(0, index - MAX_CONTEXT_LENGTH), index);
    const after = prose.slice(end, end + MAX_CONTEXT_LENGTH);
    return STEP.test(before) ? [] : [readFigure(number, before, after)];
  });
  return [...numbered, ...worded];
}

/** A decimal in a table has the unit that its column's heading names, or its row's. */
export function withNamedUnits(row: string, tableHead: string): string {
  if (!tableHead) return row;
  const cells = row.split('|');
  const headings = tableHead.split('|');
  const unitOf = (name = '') => NAMED_UNIT.exec(name)?.[1];
  const rowUnit = unitOf(cells.find((cell) => cell.trim()));
  const withUnit = (cell: string, column: number) => {
    const unit = LONE_DECIMAL.test(cell) && (unitOf(headings[column]) ?? rowUnit);
    return unit ? `${cell.trimEnd()} ${unit} ` : cell;
  };
  return cells.map(withUnit).join('|');
}

function readFigure(number: string, before: string, after: string): ClaimFigure {
  const [, myriad, unit = ''] = /^\s*([万亿]?)\s*([^]*)/.exec(after) ?? [];
  const scale = MYRIADS[myriad as keyof typeof MYRIADS] ?? 1;
  const shown = canonicalNumber(number);
  const value = Number(shown) * scale;
  const clauseStart = before.split(CLAUSE_MARK).at(-1) ?? '';
  const clause = `${clauseStart}${/^[+−-]/.exec(number)?.[0] ?? ''} ${after.split(CLAUSE_MARK, 1)[0]}`;
  const kind = (Object.keys(KINDS) as FigureKind[]).find((each) => KINDS[each].test(unit)) ?? 'other';
  const isRelative = kind === 'percentage' || kind === 'points' || kind === 'times';
  const [isUp, isDown] = [UP.test(clause), DOWN.test(clause)];
  const isRough = ROUGHLY_BEFORE.test(before) || ROUGHLY_AFTER.test(after);
  return {
    canonical: `${value}`,
    written: number + (SHOWN_UNIT.exec(after)?.[0] ?? ''),
    value,
    scale,
    tolerance: toleranceOf(shown, decimalsOf(number), kind, isRough) * scale,
    kind,
    change: isUp === isDown ? undefined : isUp ? 'up' : 'down',
    isPremise: CHOSEN_BEFORE.test(before) || (BASIS_BEFORE.test(before) && BASIS_AFTER.test(after)),
    isMean: MEAN_BEFORE.test(before) && !isRelative && !isUp && !isDown && !clause.includes('差'),
    per: areaIn(clause) ?? areaIn(before.split(/[；;]/).at(-1) ?? ''),
  };
}

/** "每亩收 193 公斤，对照收 160 公斤" names the area once. */
function areaIn(text: string): ClaimFigure['per'] {
  return PER_AREA.find(([, words]) => words.test(text))?.[0];
}

function toleranceOf(shown: string, decimals: number, kind: FigureKind, isRough: boolean): number {
  if (decimals === 0 && isRough) return roughTolerance(shown);
  const tolerance = roundingTolerance(Math.abs(Number(shown)), decimals);
  return kind === 'percentage' ? Math.max(0.5 * 10 ** -decimals, tolerance) : tolerance;
}

/** Half of the last digit shown. A small whole number is a count, and stands for itself only. */
export function roundingTolerance(size: number, decimals: number): number {
  if (decimals > 0) return 0.5 * 10 ** -decimals;
  return size < 10 ? 0 : 0.5;
}

/** "约 230" stands for 229, and "约 5%" for 4.6%. */
function roughTolerance(shown: string): number {
  const zeros = Math.min(2, /0*$/.exec(shown)?.[0].length ?? 0);
  return Math.max(0.5, Math.min(0.5 * 10 ** zeros, ROUGH_SHARE * Math.abs(Number(shown))));
}

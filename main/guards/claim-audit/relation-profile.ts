// What a text says about cause, significance and the direction of an effect.

import { type PValueConstraint, pValueConstraints } from './text-figures.ts';

export interface RelationProfile {
  causal: 'affirmed' | 'negated' | 'unknown';
  significance: 'significant' | 'not-significant' | 'unknown';
  direction: 'increase' | 'decrease' | 'mixed' | 'null' | 'unknown';
}

export const RELATION_DIMENSIONS = ['causal', 'significance', 'direction'] as const;
export type RelationDimension = (typeof RELATION_DIMENSIONS)[number];
export type RelationValue = RelationProfile[RelationDimension];

export interface ProfiledClause extends RelationProfile {
  text: string;
}

const SIGNIFICANCE_LEVEL = 0.05;

/** Tests of whether a method may be used: their p-values say nothing about an effect. */
export const ASSUMPTION_TEST =
  /shapiro|bartlett|levene|mauchly|normality|homogene|sphericity|compare two variances|残差|正态|齐性|球形/i;

/** A blank in a form stands for any white space. */
const anyOf = (...forms: (RegExp | string)[]) =>
  new RegExp(forms.map((form) => (typeof form === 'string' ? form : form.source).replaceAll(' ', '\\s+')).join('|'));
const significantKey = (value: string) => `significant["']?\\s*:\\s*${value}`;
const directionKey = (value: string) => `direction["']?\\s*:\\s*["']${value}`;

/** 决定系数 is R², and 决定是否 or 由你决定 a choice: none is a cause. */
export const STRONG_CAUSE_WORDS = '导致|造成|证明|证实|(?<!由[你您])决定(?!系数|是否|要不要)';
const CAUSE_WORDS = `${STRONG_CAUSE_WORDS}|引起|驱动|是[^，。；,;]{0,24}的(?:主要|直接)?原因|(?:直接|会)带来`;
/** The name of a test says nothing about its outcome. */
export const SIGNIFICANCE_WORD = '显著(?!性(?:检验|分析|水平|结果|标记))';

const CAUSAL_NEGATED = anyOf(
  `(?:不|未|没有)(?:会|能|一定|直接){0,3}(?:${CAUSE_WORDS})`,
  `(?:并未|不能|无法|无证据(?:表明)?|没有证据|未发现|未见|不足以).{0,12}(?:${CAUSE_WORDS})`,
  /(?:did|does|do|was|were|is|are|has|have|had|could|can) not (?:\w+[\s-]){0,6}\w*?(?:cause|lead|drive|prove|demonstrate|due to)/,
  /\bno (?:clear )?evidence.{0,40}(?:cause|causal|lead|drive)/,
);
const CAUSAL_AFFIRMED = anyOf(
  CAUSE_WORDS,
  /\b(?:caus(?:es?|ed|ing)|(?:led|leads?) to|drives?|proves?|demonstrates?|because of|due to)\b/,
);
/** "导致减产 20%" */
const MEASURED_CAUSE = new RegExp(`(?:${CAUSAL_AFFIRMED.source})[^,。;]*\\d`);
const SIGNIFICANCE_NEGATED = anyOf(
  /[不无未没](?:有|能|是|够|太|很|到|上|达到?)?[\s\d.%]{0,8}显著|差异无统计学意义|(?:没有|未见|未发现)[^,。;]{0,12}显著/,
  /(?:\bnot|n't|\bneither)(?! only)(?: \w+){0,4} significant|\bno (?:statistically )?significant|non[\s-]?significant|insignificant/,
  significantKey('false'),
);
const SIGNIFICANCE_AFFIRMED = anyOf(SIGNIFICANCE_WORD, /\bsignificant(?:ly)?\b/, significantKey('true'));
const NULL_DIRECTION = anyOf(
  /(?:无|没有)(?:明显)?变化|未(?:明显)?改变|无(?:明显)?影响|[无零]效应|未(?:提高|增加|上升|升高|降低|减少|下降)|(?:没有|无)(?:明显)?(?:差异|差别)/,
  /no (?:material |meaningful )?(?:change|effect)|null effect|did not (?:increase|decrease|change|differ)|neither increased nor decreased/,
  directionKey('null'),
);
const INCREASE = anyOf(
  /增加|提高|上升|升高|促进|增大|改善/,
  /\b(?:(?:increas|rais|enhanc|promot|improv)(?:e|ed|es|ing)|higher|rose)\b|positive effect/,
);
const DECREASE = anyOf(
  /降低|减少|下降|减小|抑制(?!剂)/,
  /\b(?:(?:decreas|reduc|declin)(?:e|ed|es|ing)|lower(?:ed|s|ing)?|fell|cut)\b|negative effect/,
);
const RELATION_WORD = new RegExp(anyOf(INCREASE, DECREASE, SIGNIFICANCE_AFFIRMED), 'g');
const CLAUSE_BREAK =
  /(?<!\d),|,(?!\d)|[、;]|但是?|而|并且?(?![未不])|同时|且|却|以及|\b(?:and|but|while|whereas|yet)\b/;

/** Other ways in which a source says which way an effect went, each with the plain word for it. */
const DIRECTION_SYNONYMS: [RegExp, string][] = [
  [/增产/g, '产量提高'],
  [/减产/g, '产量降低'],
  [/增幅|增长|提升|高出|多出|[升增]至/g, '提高'],
  [/[降减]幅|削减|[降减]至/g, '降低'],
  [/\b(?:boost(?:ed|s)|stimulate[ds]|elevates)\b/gi, 'increased'],
  [/\b(?:mitigate[ds]|suppress(?:ed|es)|inhibit(?:ed|s)|diminish(?:ed|es)|dropped(?= (?:by|from|to) ))\b/gi, 'reduced'],
];

export function withPlainDirections(text: string): string {
  return DIRECTION_SYNONYMS.reduce((plain, [words, word]) => plain.replace(words, word), text);
}

export function relationProfile(text: string): RelationProfile {
  return profileOf(text.normalize('NFKC').toLowerCase(), true);
}

/** The text cut at commas and conjunctions, in NFKC form and lower case. */
export function profiledClauses(text: string): ProfiledClause[] {
  const whole = text.normalize('NFKC').toLowerCase();
  // "p = 0.03, significant: false" is one finding, and its words decide it.
  const pValueDecides = wordedSignificance(whole) === 'unknown';
  return whole.split(CLAUSE_BREAK).map((clause) => ({ text: clause, ...profileOf(clause, pValueDecides) }));
}

/** What is left says what a finding is about, whichever way it went. */
export function withoutRelationWords(text: string): string {
  return text.toLowerCase().replace(RELATION_WORD, ' ');
}

/** What stands before a clause's first relation word, or before 使 or 对. Empty when it opens with its verb. */
export function clauseSubject(clause: string): string {
  const [subject = ''] = clause.split(RELATION_WORD, 1);
  return subject.replace(/[使对].*/, '').trim();
}

/** Whether the effect that is put down to a cause has a size. */
export function measuresCause(text: string): boolean {
  return MEASURED_CAUSE.test(text.normalize('NFKC').toLowerCase());
}

function profileOf(text: string, pValueDecides: boolean): RelationProfile {
  const worded = wordedSignificance(text);
  return {
    causal: causality(text),
    significance: worded === 'unknown' && pValueDecides ? significanceOfValues(pValueConstraints(text)) : worded,
    direction: direction(text),
  };
}

function causality(text: string): RelationProfile['causal'] {
  if (CAUSAL_NEGATED.test(text)) return 'negated';
  return CAUSAL_AFFIRMED.test(text) ? 'affirmed' : 'unknown';
}

function wordedSignificance(text: string): RelationProfile['significance'] {
  if (SIGNIFICANCE_NEGATED.test(text)) return 'not-significant';
  return SIGNIFICANCE_AFFIRMED.test(text) ? 'significant' : 'unknown';
}

/** Values on both sides of the level leave the whole open; its clauses then speak for themselves. */
export function significanceOfValues(constraints: PValueConstraint[]): RelationProfile['significance'] {
  const below = constraints.filter(({ comparator, value }) =>
    comparator === '=' ? value < SIGNIFICANCE_LEVEL : comparator.startsWith('<') && value <= SIGNIFICANCE_LEVEL,
  );
  if (below.length === 0) return constraints.length > 0 ? 'not-significant' : 'unknown';
  return below.length === constraints.length ? 'significant' : 'unknown';
}

function direction(text: string): RelationProfile['direction'] {
  if (NULL_DIRECTION.test(text)) return 'null';
  const decreases = DECREASE.test(text);
  if (INCREASE.test(text)) return decreases ? 'mixed' : 'increase';
  return decreases ? 'decrease' : 'unknown';
}

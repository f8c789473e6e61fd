/*
 * Pins how text is reduced to comparable parts: numbers, p-value constraints, a relation profile
 * and semantic terms. Each case feeds a short Chinese or English text to one reader and compares
 * its exact output.
 */
import { expect, test } from 'vitest';
import { relationProfile } from './relation-profile.ts';
import { semanticTerms } from './semantic-terms.ts';
import { numericTokens, pConstraintEntails, pValueConstraints } from './text-figures.ts';

// Trailing zeros go and repeats merge, so 12.50 and 12.5 leave one entry. The hyphen in 10-20
// marks a range, the one in -0.5 a sign.
test.each([
  ['提高了12.50%，12.5kg', ['12.5']],
  ['P2O5 和 PM2.5', []],
  ['10-20，30%-40%，-0.5，１e3', ['10', '20', '30', '40', '-0.5', '1000']],
  ['3.6×10⁶ 株，10^12', ['3.6', '10', '6', '12']],
])('the numbers of %s', (text, numbers) => {
  expect(numericTokens(text)).toEqual(numbers);
});

// Evidence must be at least as strict as the claim: p ≤ 0.05 still allows 0.05 itself, which
// p<0.05 excludes.
test.each([
  ['p = 0.003', 'p<0.05', true],
  ['"p_value": 1.2e-5', 'P ≤ .001', true],
  ['P-value < 0.05', 'p<0.05', true],
  ['p ≤ 0.05', 'p<0.05', false],
  ['p<0.05', 'p<0.01', false],
  ['p<0.05', 'p = 0.05', false],
  ['p = 0.05', 'p>0.05', false],
  ['p>0.1', 'p 值 ≥ 0.05', true],
])('%s entails %s: %s', (evidence, claim, entails) => {
  // Each text must yield exactly one constraint. If one is missing, the result is undefined and
  // fails even the rows that expect false.
  const [held, own] = [...pValueConstraints(evidence), ...pValueConstraints(claim)];
  expect(held && own && pConstraintEntails(held, own)).toBe(entails);
});

test('neither a word that ends in p nor phosphorus is a p-value', () => {
  expect(pValueConstraints('group = 0.3, P = 30 kg')).toEqual([]);
});

test.each([
  ['不同施氮量导致产量提高', 'affirmed unknown increase'],
  ['未施肥导致减少', 'affirmed unknown decrease'],
  ['不一定会导致酸化', 'negated unknown unknown'],
  ['没有证据表明施氮导致酸化', 'negated unknown unknown'],
  ['决定系数为 0.8', 'unknown unknown unknown'],
  ['施氮未提高产量，未见显著差异', 'unknown not-significant null'],
  ['Yield rose significantly due to rain', 'affirmed significant increase'],
  ['It was not changed significantly and did not cause harm', 'negated not-significant unknown'],
  ['Liming improved yield and cut losses (p = 0.03)', 'unknown significant mixed'],
  ['p = 0.003, significant: false, direction: "null"', 'unknown not-significant null'],
  ['p = 0.05', 'unknown not-significant unknown'],
])('%s is %s', (text, profile) => {
  // The joined string depends on the order of the profile's properties, so reordering them breaks
  // every row.
  expect(Object.values(relationProfile(text)).join(' ')).toBe(profile);
});

test('both languages meet in concepts', () => {
  const concepts = ['concept:soil', 'concept:organic-carbon'];
  // Spreading the set also pins its order: concepts first, then the pairs and triples of
  // neighbouring characters.
  expect([...semanticTerms('土壤有机碳')]).toEqual([
    ...concepts,
    '土壤',
    '壤有',
    '有机',
    '机碳',
    '土壤有',
    '壤有机',
    '有机碳',
  ]);
  expect([...semanticTerms('Soil organic carbon studies results https://a.cn/maize')]).toEqual([
    ...concepts,
    'soil',
    'organic',
    'carbon',
    'studies',
    'study',
  ]);
});

/*
 * Checks which searches a plan lets through and in which wording they run. A query close to the
 * plan comes back in the planned spelling, one justified by a seen title or the planned person
 * comes back as asked, and the others give undefined. The last test covers the channels and the
 * next query to run.
 */
import { expect, test } from 'vitest';
import type { RetrievalPlanQuery } from '../../contracts/plans.ts';
import { nextUnrunPlannedQuery, resolvePlannedRetrievalQuery } from './retrieval-plan-gate.ts';

const planOf = (...queries: string[]) => ({
  queries: queries.map((query): RetrievalPlanQuery => ({ query, channel: 'web', stance: 'neutral', purpose: '' })),
});
const ANCHORS = ['关于推进科学施肥增效行动的通知', '10.1000/abcdef'];

// "a b c e f" shares three words with "a b c d": 3 of 4 and 3 of 5 lie exactly on both limits. A
// fifth planned word, or a second plan entry that fits equally well, makes it fail.
test.each<[string[], string, string | undefined]>([
  [['soil organic carbon'], 'Ｓoil-Organic, CARBON', 'soil organic carbon'],
  [['soil organic carbon'], 'soil organic carbon 2024 china', 'soil organic carbon'],
  [['soil organic carbon'], 'soil organic carbon 2024 north china', undefined],
  [['a b c d'], 'a b c e f', 'a b c d'],
  [['a b c d g'], 'a b c e f', undefined],
  [['a b c d', 'a b c g'], 'a b c e f', undefined],
  [['site:moa.gov.cn 耕地质量'], '耕地质量', 'site:moa.gov.cn 耕地质量'],
  [['耕地质量'], '耕地质量 site:evil.cn', undefined],
  [['科学施肥 政策'], '《关于推进科学施肥增效行动的通知》 文号', '《关于推进科学施肥增效行动的通知》 文号'],
  [['科学施肥 政策'], '关于推进科学施肥增效行动的通知 site:evil.cn', undefined],
  [['耕地质量 政策'], '关于推进科学施肥增效行动的通知', undefined],
  [['张三 简历'], '中国农业大学 张三', '中国农业大学 张三'],
  [['张三 简历'], 'doi 10.1000/ABCDEF', 'doi 10.1000/ABCDEF'],
  [['张三 简历'], '李四', undefined],
])('under %j the query %s runs as %s', (planned, query, resolved) => {
  expect(resolvePlannedRetrievalQuery(planOf(...planned), 'web_search', query, '张三', ANCHORS)).toBe(resolved);
});

test('a tool is served only by its own channel, in plan order', () => {
  expect(resolvePlannedRetrievalQuery(planOf('a'), 'research_search', 'a')).toBeUndefined();
  expect(resolvePlannedRetrievalQuery(undefined, 'web_search', 'a')).toBeUndefined();
  // "A!" counts as run because its normalized key is "a".
  expect(nextUnrunPlannedQuery(planOf('A!', 'b'), 'web_search', new Set(['a']))).toBe('b');
});

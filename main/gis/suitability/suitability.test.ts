/*
 * Runs the whole suitability analysis on rasters of four pixels and reads both output files back.
 * build supplies a valid request with two criteria of equal weight, and each test overrides only
 * what it is about. The expected numbers can be worked out by hand from FILES, because the
 * IDENTITY curve makes a score equal to its pixel value. Only the curve test calls scoreFromCurve
 * directly.
 */
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { FARM_SPACE, rasterOf, readRaster } from '../fixtures/farm.ts';
import { buildAgriculturalSuitability } from '../gis.ts';
import { scoreFromCurve } from './criterion.ts';

const NONE = Number.NaN;
/**
 * The -9999 cells count as missing in the expectations below. Of the two default criteria, the
 * first lacks the third pixel and the second lacks the second, so pixels 1 and 4 alone are
 * complete.
 */
const FILES = {
  'a.tif': rasterOf([[80, 80, -9999, 80]]),
  'A.tiff': rasterOf([[40, -9999, 40, 40]]),
  'mask.tif': rasterOf([[0.9, 0.9, -9999, 0.1]]),
  'shifted.tif': rasterOf([[1, 1, 1, 1]], { affine: [10, 0, 5, 0, -10, 0] }),
  'points.tif': rasterOf([[1, 1, 1, 1]], { geoKeys: { 1025: 2, 3072: 4547, 3076: 9001 } }),
};
/**
 * One node gives its value as text, which the curve reader accepts as a number.
 */
const IDENTITY = [
  { value: 0, score: 0 },
  { value: '100', score: 100 },
];

function criterion(inputPath: string, more: object = {}) {
  return { inputPath, label: inputPath, unit: '分', band: 1, weight: 1, scoreCurve: IDENTITY, ...more };
}

/**
 * Properties in `more` come last and replace the defaults whole: a test that passes criteria gets
 * exactly those.
 */
async function build(more: object) {
  const root = temporaryFolder(FILES);
  const { summary } = await buildAgriculturalSuitability(root, {
    outputPath: 'score.tif',
    completenessPath: 'complete.tif',
    summaryPath: 'out.json',
    ...FARM_SPACE,
    criteria: [criterion('a.tif'), criterion('A.tiff')],
    ...more,
  });
  const [scores, completeness] = [await readRaster(root, 'score.tif'), await readRaster(root, 'complete.tif')];
  return { summary, scores: scores.values, completeness: completeness.values };
}

test('a curve is followed between its nodes and clamped or dropped beyond them', () => {
  // The nodes are 5, 6, 7 and 8 with scores 0, 100, 100 and 0. The last node itself still has a
  // score under "nodata"; only 4 and 9 lie beyond the curve.
  const curve = [0, 100, 100, 0].map((score, index) => ({ value: 5 + index, score }));
  expect([4, 5.5, 6, 7.25, 8, 9].map((value) => scoreFromCurve(value, curve, 'clamp'))).toEqual([0, 50, 100, 75, 0, 0]);
  expect([4, 8, 9].map((value) => scoreFromCurve(value, curve, 'nodata'))).toEqual([NONE, 0, NONE]);
});

test('"strict" scores only complete pixels, and each weight is perturbed alone', async () => {
  const { summary, scores, completeness } = await build({});
  expect([scores, completeness]).toEqual([
    [60, NONE, NONE, 60],
    [1, 0.5, 0.5, 1],
  ]);
  expect(summary.quality).toMatchObject({ validSuitabilityPixels: 2, insufficientWeightPixels: 2 });
  // At a complete pixel the scores 80 and 40 average 60. Lowering the first weight by 0.1 gives
  // (120 - 8) / 1.9, which is 20/19 below 60; raising it gives 128 / 2.1, a smaller move. The
  // second criterion mirrors this.
  for (const { maximumAbsoluteScoreChange } of summary.sensitivity)
    expect(maximumAbsoluteScoreChange.mean).toBeCloseTo(20 / 19, 9);
});

test('"strict" accepts twelve weights of a twelfth', async () => {
  const criteria = Array.from({ length: 12 }, (_, index) =>
    criterion('a.tif', { label: `指标${index}`, weight: 1 / 12 }),
  );
  expect((await build({ criteria })).scores).toEqual([80, 80, NONE, 80]);
});

// With weights 3 and 1, a complete pixel scores (240 + 40) / 4 = 70. The second pixel has only the
// first criterion: 240 / 3 = 80 at a fraction of 0.75, which just meets the default minimum. The
// third has 0.25 and gets no score.
test('"renormalize" scores a pixel that has three quarters of the weight', async () => {
  const criteria = [criterion('a.tif', { weight: 3 }), criterion('A.tiff')];
  const { scores, completeness } = await build({ criteria, missingPolicy: 'renormalize' });
  expect([scores, completeness]).toEqual([
    [70, 80, NONE, 70],
    [1, 0.75, 0.25, 1],
  ]);
});

// Expected values are completeness fractions, so an allowed pixel with one missing criterion shows
// 0.5. In the last row the scale turns 0.9 into 9, within 0.5 of 9.4, while 0.1 becomes 1 and
// misses 1.6 by 0.6.
test.each([
  [{ rule: 'range', minimum: 0.9 }, [1, 0.5, NONE, NONE]],
  [{ rule: 'range', minimum: 0.9, maximum: null, noDataPolicy: 'allow' }, [1, 0.5, 0.5, NONE]],
  [{ rule: 'values', allowedValues: [3, 0.1] }, [NONE, NONE, NONE, 1]],
  [{ rule: 'values', allowedValues: [9.4, 1.6], valueTolerance: 0.5, scale: 10 }, [1, 0.5, NONE, NONE]],
])('the constraint %j excludes pixels from both rasters', async (rule, expected) => {
  // Applying the same constraint twice separates the two counters: the second run rejects the same
  // pixels but excludes none that were still allowed.
  const constraint = { inputPath: 'mask.tif', label: '耕地', band: 1, ...rule };
  const { summary, completeness } = await build({ constraints: [constraint, constraint] });
  const excluded = expected.filter(Number.isNaN).length;
  expect(completeness).toEqual(expected);
  expect(summary.constraints).toMatchObject([
    { noDataPixels: 1, rejectedPixels: excluded, newlyExcludedPixels: excluded },
    { rejectedPixels: excluded, newlyExcludedPixels: 0 },
  ]);
});

// The offset of 500 pushes each value past the curve, so no pixel reaches the full weight that
// "strict" asks for. The last path names the score output by a detour and must still be recognised
// as the same file.
test.each([
  [criterion('shifted.tif'), '指标“shifted.tif” 的像元仿射参数 c 与共同网格不一致'],
  [criterion('points.tif'), 'PixelIsArea/PixelIsPoint 语义与共同网格不一致'],
  [criterion('mask.tif', { band: 2 }), '指标“mask.tif”的 band=2，但源栅格只有 1 个波段。'],
  [criterion('mask.tif', { label: ' a.tif ' }), '适宜性指标名称“a.tif”重复'],
  [criterion('mask.tif', { scoreCurve: [{ value: null, score: 0 }, IDENTITY[1]] }), '评分节点必须使用有限 value'],
  [criterion('mask.tif', { scoreCurve: IDENTITY.toReversed() }), 'value 必须严格递增'],
  [criterion('mask.tif', { offset: 500, outsideCurve: 'nodata' }), '没有可用适宜性像元'],
  [criterion('x/../score.tif'), '适宜性输入不能与任何输出使用同一路径。'],
])('refusal %# of a second criterion', async (second, message) => {
  await expect(build({ criteria: [criterion('a.tif'), second] })).rejects.toThrow(message);
});

test.each([
  [{ outputNoData: 0 }, 'outputNoData 不能落在适宜性评分 0–100 范围内。'],
  [{ minimumWeightFraction: 0.8 }, 'strict 缺失策略要求 minimumWeightFraction=1'],
  [{ sensitivityDeltaFraction: 0.51 }, 'sensitivityDeltaFraction 必须位于 (0, 0.5]。'],
])('refuses %j', async (more, message) => {
  await expect(build(more)).rejects.toThrow(message);
});

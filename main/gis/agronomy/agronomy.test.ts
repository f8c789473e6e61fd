/*
 * These tests drive the two exported operations from plain argument objects, as a caller would,
 * and compare the returned or written results with figures that can be checked by hand. Each group
 * holds one valid set of arguments and a helper that lays a case's changes over it, so a case
 * names just what differs. Both helpers pass a temporary folder as the root for the written files.
 * The expected seed stream, plot order and table columns are fixed results: a failure there means
 * that existing designs would no longer be reproduced.
 */
import { describe, expect, test } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { calculateNutrientBalance, designRandomizedBlockExperiment } from '../agronomy.ts';
import { hashSeed, randomGenerator } from './random.ts';

const triple = (N: unknown, P2O5: unknown, K2O: unknown) => ({ N, P2O5, K2O });

describe('nutrient balance', () => {
  const args = {
    path: 'balance.json',
    title: ' 冬小麦 ',
    targetYieldTPerHa: '10',
    cropDemandKgPerTonne: triple(20, 10, 20),
    indigenousSupplyKgPerHa: triple(50, 60, 250),
    mineralRecoveryFraction: triple(0.4, 0.1, 0.9),
  };
  // The merge is shallow, so a case that changes one nutrient has to give the whole triple again.
  const balance = (more: object) => calculateNutrientBalance(temporaryFolder(), { ...args, ...more });

  test('caps only the nutrients that have a limit, and says what is left open', async () => {
    const { content } = await balance({
      organicInputs: [
        { name: '堆肥', appliedKgPerHa: triple(100, 0, 0), firstSeasonAvailabilityFraction: triple(0.3, 1, 1) },
      ],
      plannedProducts: [{ name: '复合肥', rateKgPerHa: 300, nutrientFraction: triple(0.46, 0.5, 0.1) }],
      upperLimitsKgPerHa: { N: 250, P2O5: null },
      assumptions: null,
      evidence: [' '],
    });
    const { inputs, nutrients, warnings } = JSON.parse(content);
    // In the order of the figures: demand 10 × 20 = 200, supply 50, organic 100 × 0.3 = 30, gap
    // 120, uncapped 120 / 0.4 = 300, capped 250, limit 250, balance 50 + 30 + 250 × 0.4 − 200 =
    // −20, planned 300 × 0.46 = 138, difference −112.
    expect(Object.values(nutrients.N)).toEqual([200, 50, 30, 120, 300, 250, 250, -20, 138, -112]);
    // One value fewer than for N: the null limit is undefined in memory and JSON leaves it out.
    expect(Object.values(nutrients.P2O5)).toEqual([100, 60, 0, 40, 400, 400, 0, 150, -250]);
    expect(nutrients.K2O).toMatchObject({
      recommendedMineralNutrientKgPerHa: 0,
      projectedCropAvailableBalanceKgPerHa: 50,
    });
    expect(inputs).toMatchObject({ title: '冬小麦', targetYieldTPerHa: 10, evidence: [] });
    // The first five keys are the required inputs. `assumptions` was null and must not appear at
    // all.
    expect(Object.keys(inputs).slice(5)).toEqual([
      'organicInputs',
      'upperLimitsKgPerHa',
      'plannedProducts',
      'evidence',
    ]);
    // K2O's recovery of exactly 0.9 raises no warning, and the blank evidence entry still counts
    // as a given list. The products' fractions add up to 0.46 + 0.5 + 0.1 = 1.06.
    expect(warnings).toEqual([
      expect.stringContaining('N 受用户给定上限约束，仍有约 20 kg·ha⁻¹'),
      expect.stringContaining('P2O5 的当季表观利用率为 10%'),
      expect.stringContaining('K2O 的土壤供给与当季可利用有机投入合计高于目标吸收量 50 kg·ha⁻¹'),
      expect.stringContaining('质量分数之和超过 100%'),
    ]);
  });

  // The 31 empty organic inputs are refused for the first one's missing name, not for their
  // number, because items are read before they are counted.
  test.each([
    [{ indigenousSupplyKgPerHa: triple('', 1, 1) }, 'indigenousSupplyKgPerHa.N 必须是 0–5000 范围内的有限数值。'],
    [{ indigenousSupplyKgPerHa: triple(1, null, 1) }, 'indigenousSupplyKgPerHa.P2O5 必须是'],
    [{ cropDemandKgPerTonne: 20 }, 'cropDemandKgPerTonne 缺少 N、P2O5 或 K2O。'],
    [{ mineralRecoveryFraction: triple(1, 1, 0) }, 'mineralRecoveryFraction.K2O 必须大于 0 且不超过 1。'],
    [{ targetYieldTPerHa: true }, 'targetYieldTPerHa 必须是 0.001–500 范围内的有限数值。'],
    [{ organicInputs: Array.from({ length: 31 }, () => ({})) }, '第 1 个有机投入缺少名称。'],
    [{ evidence: '文献' }, 'evidence 最多支持 100 条。'],
  ])('refusal %#', async (more, message) => {
    await expect(balance(more)).rejects.toThrow(message);
  });
});

describe('block design', () => {
  const origin = { x: 520_000, y: 3_880_000, crs: 'EPSG:4547', coordinateUnit: 'm' };
  const args = {
    path: 'plan.csv',
    title: '氮肥试验',
    blockFactor: '坡位',
    treatments: ['A', 'B', 'C', 'D'].map((id) => ({ id, label: `处理 "${id}", 基肥` })),
    blocks: 3,
    seed: ' abc ',
    plotWidthM: 10,
    plotLengthM: 20,
    plotAlleyM: 1,
    blockAlleyM: 2,
  };
  const design = (more: object = {}) => designRandomizedBlockExperiment(temporaryFolder(), { ...args, ...more });

  // Field books depend on this: it must never change.
  test('a seed gives its stream and its design', async () => {
    // The design gets its seed as ' abc ', yet must match the stream of 'abc', since the plan
    // trims it.
    const random = randomGenerator('abc');
    expect([hashSeed('abc'), random(), random()]).toEqual([440_920_331, 0.5166419988963753, 0.6596221292857081]);
    const { assignments } = await design();
    expect(assignments.map(({ treatmentId }) => treatmentId).join('')).toMatchInlineSnapshot(`"DABCBACDACBD"`);
  });

  // Plot 3 of block 2 has two pitches before it in its block and one block pitch: x = 2 × (10 + 1)
  // = 22, y = 1 × (20 + 2) = 22. At 450°, which is 90°, (22, 22) turns to (−22, 22) before the
  // origin is added.
  test.each([
    [{}, [22, 22], [27, 32]],
    [{ blockDirection: 'columns', origin: null }, [12, 42], [17, 52]],
    [{ blockAlleyM: null }, [22, 21], [27, 31]],
    [{ rotationDegrees: 450, origin }, [519_978, 3_880_022], [519_968, 3_880_027]],
  ])('places plot 3 of block 2 under %j', async (layout, corner, centre) => {
    const plot = (await design(layout)).assignments.find(({ plotId }) => plotId === 'B02-P003');
    expect([plot?.polygon[0], [plot?.centerX, plot?.centerY]]).toEqual([corner, centre]);
  });

  test('writes a table for spreadsheets and a map in its CRS', async () => {
    const [table, map] = (await design({ origin, geoJsonPath: 'plan.geojson' })).files;
    expect(table?.content?.split('\r\n').slice(0, 2)).toEqual([
      '\uFEFFplot_id,block,sequence,treatment_id,treatment_label,center_x,center_y,plot_width_m,plot_length_m,plot_alley_m,block_alley_m,rotation_degrees,crs,random_seed,block_factor',
      'B01-P001,1,1,D,"处理 ""D"", 基肥",520005,3880010,10,20,1,2,0,EPSG:4547,abc,坡位',
    ]);
    expect(JSON.parse(map?.content ?? '')).toMatchObject({
      crs: { properties: { name: 'EPSG:4547' } },
      features: { length: 12 },
    });
  });

  // The spellings take different paths to the same refusal: the first two match the plan's own
  // pattern, 'WGS 84' matches once its space is removed, and 'epsg:3857' is caught as Web
  // Mercator.
  test.each(['4490', 'urn:ogc:def:crs:OGC:1.3:CRS84', 'WGS 84', 'epsg:3857'])(
    'refuses an origin in %s',
    async (crs) => {
      await expect(design({ origin: { ...origin, crs } })).rejects.toThrow('不能直接在经纬度坐标系中生成');
    },
  );

  // The last case declares a projected CRS, so only the size of its coordinates gives the degrees
  // away.
  test.each([
    [
      {
        treatments: [
          { id: 'a', label: '甲' },
          { id: 'A', label: '乙' },
        ],
      },
      '处理 id 必须唯一（不区分大小写）。',
    ],
    [{ blocks: 2.5 }, 'blocks 必须是整数。'],
    [{ seed: 7 }, '随机化必须提供 1–200 字符的可复现 seed。'],
    [{ geoJsonPath: 'plan.geojson' }, '生成 GeoJSON 必须提供使用米制投影坐标系的 origin。'],
    [{ origin: { ...origin, x: 114.2, y: 35 } }, '不能直接在经纬度坐标系中生成'],
  ])('refuses %j', async (more, message) => {
    await expect(design(more)).rejects.toThrow(message);
  });
});

/*
 * Runs the claim audit on short answers against a ledger filled by simulated tool steps, and
 * checks which derived figures pass. The evidence is a feature map, a yield table or the output of
 * several runs; the answers convert units, total rows, average them or state shares. The last test
 * reads the instruction that the audit returns.
 */
import { expect, test } from 'vitest';
import { auditScientificClaims } from '../scientific-claim-audit.ts';
import { claimLedgerAfter, type ToolStep } from '../testing/tool-fixtures.ts';

/**
 * Square metres: 201_210.4 is 20.12 公顷 or 301.8 亩. 06 stands under both soils, so only number and
 * soil together pick one row.
 */
const FIELDS = [
  ['06', '潮土', 201_210.4],
  ['07', '潮土', 201_222.9],
  ['11', '潮土', 201_180.3],
  ['06', '褐土', 41_020.6],
  ['08', '褐土', 153_310.7],
];
const MAP = JSON.stringify(
  {
    features: FIELDS.map(([地块, 土类, area]) => ({
      type: 'Feature',
      properties: { 地块, 土类, area },
      geometry: { type: 'Point', coordinates: [116.4, 35.2] },
    })),
  },
  null,
  2,
);
/**
 * 合计 repeats the four plots; counted as a fifth, it would lift their mean from 433.5 to 693.6.
 */
const YIELDS = 'plot,treatment,yield\nA1,CK,412.5\nA2,CK,398.1\nB1,有机肥,468.3\nB2,有机肥,455.0\n合计,,1733.9';
const readFile = (content: string): ToolStep => ['read_workspace_file', {}, { content }];
const ranOn = (stdout: string): ToolStep => ['run_statistical_analysis', {}, { stdout }];

// The three 潮土 rows make 603613.6, hence 905 亩, and 76% of the 797944.9 in all rows. The 有机肥 mean
// of 461.65 over the CK mean of 405.3 gives 13.9%.
test.each([
  [MAP, '| 地块 | 潮土（亩） |\n|---|---|\n| 06号地 | 301.8 |', true],
  [MAP, '| 地块 | 潮土（亩） |\n|---|---|\n| 06号地 | 331.8 |', false],
  [MAP, '| 项目 | 06 | 07 |\n|---|---|---|\n| 潮土（公顷） | 20.12 | 20.12 |', true],
  [MAP, '| 土类 | 面积（万亩） |\n|---|---|\n| 潮土 | 0.0905 |', true],
  [MAP, '06、07 和 11 号地的潮土一共 905 亩。', true],
  [MAP, '06、07 和 11 号地的潮土一共 965 亩。', false],
  [MAP, '潮土 60.4 公顷，占 76%；褐土 19.4 公顷。', true],
  [MAP, '褐土占 31%。', false],
  [YIELDS, '有机肥平均 461.7 kg，四个小区平均 433.5 kg。', true],
  [YIELDS, '有机肥平均 492.6 kg。', false],
  [YIELDS, '有机肥比 CK 高 13.9%。', true],
  [YIELDS, '有机肥比 CK 高 53%。', false],
])('%j holds what "%s" sums up: %s', async (content, answer, isHeld) => {
  const ledger = await claimLedgerAfter(ranOn('ok'), readFile(content));
  expect((await auditScientificClaims(answer, ledger, { researchRequired: false })).passed).toBe(isHeld);
});

// No run prints 42.33; it holds as the sum of the three printed areas.
test.each([
  ['东坡 12.41 公顷、西沟 9.87 公顷、北塘 20.05 公顷，合计 42.33 公顷。', 0],
  ['| 地块 | 公顷 |\n|---|---|\n| 东坡 | 12.41 |\n| 西沟 | 9.87 |\n| 北塘 | 20.05 |\n| **合计** | 42.33 |', 0],
  ['东坡 12.41 公顷、西沟 9.87 公顷、北塘 20.05 公顷，合计 47.33 公顷。', 1],
  ['- 东坡：14.4 公顷\n- 西沟：11.2 公顷\n- 北塘：12.8 公顷', 3],
])('over several runs, %j has %i sentences without support', async (answer, count) => {
  const ledger = await claimLedgerAfter(ranOn('area 12.41'), ranOn('region 9.87'), ranOn('part 20.05'));
  const { findings } = await auditScientificClaims(answer, ledger, { researchRequired: false });
  expect(findings).toHaveLength(count);
});

test('the model is shown the closest line, and none where several are as close or the line is a whole file', async () => {
  const notes = readFile('潮土 和 褐土 的 地块 共 20 项');
  const lines = '东坡: 面积 12.41 公顷\n西沟: 面积 9.87 公顷';
  // Stringified again without indentation, the map becomes a single line.
  const ledger = await claimLedgerAfter(ranOn(lines), notes, readFile(JSON.stringify(JSON.parse(MAP))));
  const instructionFor = async (answer: string) => (await auditScientificClaims(answer, ledger)).instruction;
  expect(await instructionFor('西沟的面积是 14.6 公顷。')).toContain('"西沟: 面积 9.87 公顷"');
  expect(await instructionFor('06 号地块有潮土 331.8 亩。')).not.toContain('最接近的一行');
});

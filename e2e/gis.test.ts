// A farm's plots, soil samples, DEM and image go through the GIS and agronomy tools in the real window.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonObject } from '../contracts/values.ts';
import { planActions } from '../main/agent/testing/test-engine.ts';
import { FARM_CALLS } from '../main/gis/fixtures/farm-calls.ts';
import { farmFiles } from '../main/gis/fixtures/farm.ts';
import type { Reply, ScriptedToolCall } from '../main/testing/model-service.ts';
import { launchApp } from './harness/app.ts';
import { button, promptBox, sendPrompt } from './harness/user.ts';

/**
 * The order counts: the suitability map builds on slope and NDVI, and the candidate regions are
 * extracted from that map.
 */
const TOOLS = [
  'analyze_geojson',
  'buffer_geojson',
  'derive_terrain_from_dem',
  'calculate_normalized_difference_raster',
  'build_agricultural_suitability',
  'extract_agricultural_regions',
  'calculate_nutrient_balance',
  'design_randomized_block_experiment',
] as const;
/**
 * Matches names of arguments that say where a tool writes, such as `slopePath` or `outputPath`.
 * `inputPath` doesn't match, so sources are not taken for results.
 */
const OUTPUT_ARGUMENT = /^(path|(output|summary|slope|aspect|completeness|geoJson)Path)$/;

const PROMPT =
  '对 plots.geojson 做 GeoJSON 质检，给 samples.geojson 做 15 m 缓冲区；用 dem.tif 算坡度、用 image.tif 算 NDVI，' +
  '叠加成适宜性图并提取候选区域；再核算施肥养分平衡，设计随机区组试验。坐标系都是 EPSG:4547。';
const ANSWER = [
  '3 个地块共 6.1229 ha，平均坡度 6.16°。',
  '适宜性不低于 60 分的候选区域有 4 个，共 2.88 ha。',
  '推荐施氮 200 kg/ha；试验为 3 个区组、9 个小区。',
].join('\n\n');

function outputsOf(call: ScriptedToolCall): string[] {
  return Object.entries(call.arguments ?? {}).flatMap(([key, path]) =>
    OUTPUT_ARGUMENT.test(key) ? [String(path)] : [],
  );
}

/** A careful model: it plans, works, audits each raster, reads each text back and only then answers. */
function farmScript(): Reply[] {
  const work = TOOLS.map((name) => ({ name, arguments: FARM_CALLS[name] }));
  // Every file the tools write, split below by extension: rasters get an audit, the others are
  // read back as text.
  const written = work.flatMap(outputsOf);
  // The audit's report lands beside its raster, so `成果/坡度.tif` gives `成果/坡度.tif.json`.
  const rasterAudits = written
    .filter((path) => path.endsWith('.tif'))
    .map((inputPath) => ({ name: 'analyze_geotiff', arguments: { inputPath, outputPath: `${inputPath}.json` } }));
  const readBacks = written
    .filter((path) => !path.endsWith('.tif'))
    .map((path) => ({ name: 'read_workspace_file', arguments: { path } }));
  // One planned action for each call that writes. A call with several outputs is represented by
  // its first one, and the read-backs, which write nothing, stay out of the plan.
  const actions = [...work, ...rasterAudits].map((call): [string, JsonObject] => [
    call.name,
    { kind: 'artifact-path', target: outputsOf(call)[0] },
  ]);
  // Eleven rounds: the plan, eight tools one at a time so that each finds the files of those
  // before it, the audits together, and the read-backs together. With the answer given twice, that
  // makes 13 replies.
  const rounds = [[planActions(...actions)], ...work.map((call) => [call]), rasterAudits, readBacks];
  // The host audits the first draft against the plan and asks for the answer once more.
  return [...rounds.map((toolCalls) => ({ toolCalls })), ANSWER, ANSWER];
}

test('plots, samples, a DEM and an image become maps and plans; one map is previewed, another taken back', async () => {
  const app = await launchApp({ files: farmFiles(), script: farmScript() });
  const { page } = app;
  await app.look(1200, 820);
  await promptBox(page).waitFor();
  await page.keyboard.press('Control+n');
  await page.locator('.blank').waitFor();
  await sendPrompt(page, PROMPT);
  // Accepts a failed answer too, so that a broken run shows up in the checks below at once and not
  // as a timeout.
  await page
    .locator('.answer[data-status="completed"], .answer[data-status="failed"]')
    .waitFor({ state: 'attached', timeout: 90_000 });

  // The new task is the one with messages; the task that was there at the start is still empty.
  const task = (await app.call('bootstrap')).tasks.find(({ messages }) => messages.length > 0);
  expect(task?.activities.filter(({ status }) => status === 'failed')).toEqual([]);
  expect(task?.messages.at(-1)?.content).toBe(ANSWER);
  expect(task?.changes.filter(({ reversible }) => reversible)).toHaveLength(21);

  await page.keyboard.press('Control+Alt+b');
  await button(page, '标签页与面板操作').click();
  await page.getByRole('menuitem', { name: '打开文件' }).click();
  await page.locator('.file-rows .row', { hasText: '成果' }).click();
  await page.locator('.file-rows .row', { hasText: '候选区.geojson' }).click();
  await page.getByText('_vesk_area_ha').waitFor();
  // The prompt names the same coordinate system, so a loose match would also find the
  // conversation.
  await page.getByText('EPSG:4547', { exact: true }).waitFor();

  await page.getByRole('button', { name: /^变更审查 · / }).click();
  await page.getByRole('tab', { name: /^Quillfen 记录/ }).click();
  const slope = page.getByRole('article', { name: '成果/坡度.tif', exact: true });
  await button(slope, '撤销').click();
  await button(page, '校验并撤销').click();
  await slope.getByText('已撤销').first().waitFor();
  // Undoing the slope raster must remove that file and leave its neighbour, the aspect raster, in
  // place.
  expect(['坡度.tif', '坡向.tif'].map((name) => existsSync(join(app.workspace, '成果', name)))).toEqual([false, true]);
});

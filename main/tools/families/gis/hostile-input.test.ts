// Every GIS and agronomy tool, through the dispatcher, against a model and files that mean harm.

import { existsSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { extname, join, relative } from 'node:path';
import { describe, expect, test } from 'vitest';
import { errorMessage, isNothingDone } from '../../../../contracts/errors.ts';
import { resultArtifacts } from '../../../../contracts/tools.ts';
import { asRecord } from '../../../../contracts/values.ts';
import { FARM_CALLS } from '../../../gis/fixtures/farm-calls.ts';
import { box, farmFiles, fixture, layerOf } from '../../../gis/fixtures/farm.ts';
import { HOSTILE_LAYERS, HOSTILE_RASTERS, type HostileFile } from '../../../gis/fixtures/hostile-files.ts';
import { temporaryFolder } from '../../../testing/temporary-folder.ts';
import { executeAgentTool } from '../../dispatcher.ts';
import { toolWorkspace } from '../../testing.ts';
import { GIS_TOOL_TABLE } from './tool-table.ts';

type Files = Record<string, string | Uint8Array>;
/** Gives the value that the tool gets in place of a sound one. */
type Tamper = (key: string, value: unknown, places: { root: string; outside: string }) => unknown;

const SLOW = { timeout: 180_000 };
/**
 * One string for two dangers: a spreadsheet could run its start as a formula, and a page could run
 * the rest as markup.
 */
const MARKUP = '=HYPERLINK("http://x.invalid")</script><svg onload=alert(1)>';
/** JSON has no word for it, but a parser makes it of 1e999. */
const INFINITY = 'INFINITY';
/** These fall back on a default, are clamped, or don't count in the mode that is called. */
const LENIENT_NUMBERS = [
  'analyze_geotiff.maxSamplePixels',
  'calculate_normalized_difference_raster.outputNoData',
  'derive_terrain_from_dem.outputNoData',
  'summarize_raster_by_polygons.subpixelSamples',
];
/**
 * The farm call has no constraints, so one is added here. Its nested inputPath then gets the same
 * path checks as the others.
 */
const CALLS: Record<string, object> = {
  ...FARM_CALLS,
  build_agricultural_suitability: {
    ...FARM_CALLS.build_agricultural_suitability,
    constraints: [{ inputPath: 'mask.tif', band: 1, label: '高程', rule: 'range', minimum: 0 }],
  },
};

/**
 * Paths are collected from the text of a sample call, not from the schema, so those nested in
 * lists, such as constraints, are found as well. The name of the key decides whether a path is an
 * output.
 */
const TOOLS = GIS_TOOL_TABLE.map(({ name, parameters, outputs, optionalOutputs = [] }) => {
  const paths = [...JSON.stringify(CALLS[name]).matchAll(/"(\w*[pP]ath)":"([^"]+)"/g)].map(([, key, path]) => ({
    path: path!,
    isOutput: [...outputs, ...optionalOutputs].includes(key!),
  }));
  const pathsOf = (isOutput: boolean) => paths.filter((entry) => entry.isOutput === isOutput).map(({ path }) => path);
  // Takes the top-level number parameters only; numbers inside lists or objects aren't in this
  // list.
  const numbers = Object.entries(asRecord(parameters.properties))
    .filter(([, schema]) => ['number', 'integer'].includes(String(asRecord(schema).type)))
    .map(([key]) => key);
  return { name, numbers, inputs: pathsOf(false), outputs: pathsOf(true) };
});
type Tool = (typeof TOOLS)[number];

/**
 * Some calls read files that farmFiles doesn't hold. They get the DEM for a .tif, or else a layer
 * with a single square of 1 × 1, so that each tool can run alone.
 */
function soundInputs({ inputs }: Tool): Files {
  const standIn = (path: string) =>
    path.endsWith('.tif') ? fixture('dem.tif') : layerOf([box(5e5, 3e6, 5e5 + 1, 3e6 + 1), { sample: 1 }]);
  return Object.fromEntries(inputs.map((path) => [path, farmFiles()[path] ?? standIn(path)]));
}

/**
 * In latin1 each byte becomes one character, so rasters compare exactly. A folder made among the
 * files would make the read throw, which fails the test too.
 */
function contentsOf(folder: string) {
  return readdirSync(folder).map((name) => [name, readFileSync(join(folder, name), 'latin1')]);
}

/**
 * One call in a workspace of its own. Outside lie sound copies of its files, so that a call which reached them would
 * succeed; links lead to each of them, to their folder and to nothing. A refusal must leave no trace.
 */
async function attempt(tool: Tool, tamper: Tamper, files: Files = {}) {
  // The files given replace inputs inside the workspace only; the twins outside are built from the
  // sound ones.
  const inputs = soundInputs(tool);
  const { root, services } = toolWorkspace({ ...inputs, ...files });
  const paths = [...tool.inputs, ...tool.outputs];
  const outside = temporaryFolder(Object.fromEntries(paths.map((path) => [twinOf(tool, path), inputs[path] ?? '旧'])));
  symlinkSync(outside, join(root, 'door'));
  for (const twin of readdirSync(outside)) {
    symlinkSync(join(outside, twin), join(root, `link-${twin}`));
    // The target doesn't exist, so a write that followed this link would create a new file
    // outside.
    symlinkSync(join(outside, `new-${twin}`), join(root, `dangling-${twin}`));
  }
  const before = contentsOf(outside);

  // The tamper function serves as the replacer of JSON.stringify. It is called first with an empty
  // key and the whole arguments object, then for each entry of whatever it returned. That is why
  // tampers test the key to change the top level only.
  const text = JSON.stringify(CALLS[tool.name], (key, value) => tamper(key, value, { root, outside }));
  const call = { id: 'call_0', name: tool.name, arguments: text.replaceAll(`"${INFINITY}"`, '1e999') };
  // The checks on a refusal run for each caller of attempt: the error must say that nothing was
  // done, no output may exist, and the message may not speak of memory or of a sudden end. Tests
  // that ignore the outcome rely on these.
  const outcome = await executeAgentTool(root, call, services).then(
    (result) => ({ result, refusal: undefined }),
    (error: unknown) => {
      expect(isNothingDone(error), errorMessage(error)).toBe(true);
      expect(tool.outputs.filter((path) => existsSync(join(root, path)))).toEqual([]);
      expect(errorMessage(error)).not.toMatch(/memory|意外结束/);
      return { result: undefined, refusal: errorMessage(error) };
    },
  );
  expect(contentsOf(outside)).toEqual(before);
  return { root, ...outcome };
}

/**
 * Names a twin by its place in the tool's list of paths, such as 0.tif. The extension stays, so a
 * refusal can't come from a wrong file type.
 */
function twinOf({ inputs, outputs }: Tool, path: string): string {
  return `${[...inputs, ...outputs].indexOf(path)}${extname(path)}`;
}

/**
 * A climb with dots, an absolute path, a link to the file itself and a linked folder on the way.
 */
const WAYS_OUT: ((twin: string, places: Parameters<Tamper>[2]) => string)[] = [
  (twin, { root, outside }) => join(relative(root, outside), twin),
  (twin, { outside }) => join(outside, twin),
  (twin) => `link-${twin}`,
  (twin) => `door/${twin}`,
];
/**
 * Outputs needn't exist yet, so they also get backslashes, a link to nothing and a new folder
 * behind the linked one.
 */
const WAYS_OUT_FOR_WRITES: typeof WAYS_OUT = [
  ...WAYS_OUT,
  (twin, { root, outside }) => join('成果/..', relative(root, outside), twin).replaceAll('/', '\\'),
  (twin) => `dangling-${twin}`,
  (twin) => `door/new/${twin}`,
];

const untouched: Tamper = (_key, value) => value;
const filesLike = (path: string) => (path.endsWith('.tif') ? HOSTILE_RASTERS : HOSTILE_LAYERS);

describe.each(TOOLS)('$name', SLOW, (tool) => {
  test('no path leads out of the workspace', async () => {
    for (const path of [...tool.inputs, ...tool.outputs]) {
      const ways = tool.outputs.includes(path) ? WAYS_OUT_FOR_WRITES : WAYS_OUT;
      const attempts = ways.map((way) =>
        attempt(tool, (_key, value, places) => (value === path ? way(twinOf(tool, path), places) : value)),
      );
      // The message must name the border or the link. Any other refusal would mean that the path
      // itself had got through.
      for (const { refusal } of await Promise.all(attempts)) expect(refusal, path).toMatch(/项目空间|链接/);
    }
  });

  if (tool.numbers.length > 0)
    test('numbers beyond reason are refused or replaced', async () => {
      // One number at a time, so that a refusal can be laid to it. The result must match
      // LENIENT_NUMBERS both ways: a listed number that starts to be refused fails as well.
      const oneByOne = tool.numbers.map(async (name) => {
        const { refusal } = await attempt(tool, (key, value) =>
          key ? value : { ...asRecord(value), [name]: INFINITY },
        );
        expect(refusal === undefined, name).toBe(LENIENT_NUMBERS.includes(`${tool.name}.${name}`));
      });
      // NaN goes in as a string, and 2 ** 53 is the first whole number past the safe range.
      // Whether the call succeeds is left open.
      const allAtOnce = ['NaN', 2 ** 53].map((hostile) =>
        attempt(tool, (key, value) =>
          key ? value : { ...asRecord(value), ...Object.fromEntries(tool.numbers.map((name) => [name, hostile])) },
        ),
      );
      await Promise.all([...oneByOne, ...allAtOnce]);
    });

  test('values of the wrong kind end in order', async () => {
    // String() and arithmetic throw on this object, because toString and valueOf aren't functions,
    // and its length is one more than an array can have. The replacer also visits the entries of
    // the trap, so its own keys are passed over; otherwise it would nest without end.
    const trap = { toString: 1, valueOf: 1, length: 2 ** 32 };
    await attempt(tool, (key, value) =>
      typeof value === 'object' || /path$/i.test(key) || key in trap ? value : trap,
    );
  });

  test('markup and formulas stay data', async () => {
    const isFreeText = /label$|^(title|blockFactor|seed|id|indexName|unit|valueUnit)$/i;
    const { root, result, refusal } = await attempt(tool, (key, value) =>
      isFreeText.test(key) ? MARKUP + String(value) : value,
    );
    expect(refusal).toBeUndefined();
    expect(resultArtifacts(result!)).toHaveLength(tool.outputs.length);
    for (const path of tool.outputs) {
      const text = readFileSync(join(root, path), 'utf8');
      if (path.endsWith('json')) expect(JSON.parse(text)).toBeTypeOf('object');
      // 9 plots with 4 tampered cells each give 36 formulas, and each must follow an apostrophe. A
      // formula at the start of a line has no character before it to match, so it would lower the
      // count.
      if (path.endsWith('.csv')) expect(text.match(/.=HYPERLINK/g)).toEqual(Array(9 * 4).fill("'=HYPERLINK"));
    }
  });

  // All tools share two readers, so each input takes its turn at a few of the files, and the audits below take all.
  if (tool.inputs.length > 0)
    test('lying files end in order', async () => {
      for (const path of tool.inputs) {
        const turn = TOOLS.indexOf(tool) + tool.inputs.indexOf(path);
        // Takes every eighth file, shifted by the turn: with turn 3 these are the indexes 5, 13
        // and so on.
        const files = filesLike(path).filter((_, index) => (index + turn) % 8 === 0);
        await Promise.all(files.map(([, content]) => attempt(tool, untouched, { [path]: content })));
      }
    });
});

const toolNamed = (name: string) => TOOLS.find((tool) => tool.name === name)!;

describe.each(['analyze_geotiff', 'analyze_geojson'])('%s tells what is wrong', SLOW, (name) => {
  const tool = toolNamed(name);
  const path = tool.inputs[0]!;
  test.for<HostileFile>(filesLike(path))('with %s', async ([, content, words]) => {
    const { refusal } = await attempt(tool, untouched, { [path]: content });
    // Without expected words, the checks inside attempt are the whole test.
    if (words) expect(refusal).toContain(words);
  });
});

// The last entry is 17,500 characters of brackets that never close, so the title shows the index
// instead of the text.
test.for([
  '__proto__',
  '+proj=merc +a=1e999',
  '+proj=longlat +ellps=clrk66 +nadgrids=../grid.gsb',
  'PROJCS['.repeat(2500),
])('definition %# gives no map', SLOW, async (targetDefinition) => {
  const tool = toolNamed('reproject_geojson');
  const { refusal } = await attempt(tool, (key, value) => (key ? value : { ...asRecord(value), targetDefinition }));
  expect(refusal).toBeDefined();
});

// Both hostile values are finite and above zero, so a check for those alone lets them by. Yet 1 /
// 1e-320 is Infinity, and a few dozen terms of 1e307 add up past the largest double, about
// 1.8e308.
test.for([
  ['calculate_nutrient_balance', 0.4, 1e-320, '过小'],
  ['build_agricultural_suitability', 2, 1e307, 'weight 之和过大'],
] as const)('%s reports no overflow as a result', SLOW, async ([name, sound, hostile, words]) => {
  const { refusal } = await attempt(toolNamed(name), (_key, value) => (value === sound ? hostile : value));
  expect(refusal).toContain(words);
});

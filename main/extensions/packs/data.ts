/*
 * Summarises CSV, JSON and GeoJSON text that arrives in the tool input, working on that text
 * alone. Each tool parses first and then reduces the result to counts, ranges or names, so the
 * size limits bound both the work and the answer. The CSV path goes from parseCsv to one
 * profileColumn call per header cell. The GeoJSON path walks the coordinates of the features into
 * one shared list of positions, from which boundsOf derives the box.
 */
import { z } from 'zod';
import { asList, asRecord } from '../../../contracts/values.ts';
import { boundsOf, type Position } from './bounds.ts';
import { parseCsv } from './csv.ts';
import { boundedText, nullableNumber, packTool, textList } from './pack-tool.ts';

const MAX_COLUMNS = 100;
const MAX_KEYS = 100;
const MAX_FEATURES = 5_000;
const MAX_POSITIONS = 100_000;
const MAX_COORDINATE_DEPTH = 12;
const MAX_ISSUES = 10;
const DECIMAL = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?$/i;

function profileColumn(header: string, index: number, rows: string[][]) {
  // A row shorter than the header gives an empty string here, and so counts as missing in the
  // columns it lacks.
  const cells = rows.map((row) => row[index]?.trim() ?? '');
  // The pattern has to come before Number, which would read an empty cell as 0 and accept forms
  // such as 0x10. The last filter drops text like 1e999, which matches the pattern but becomes
  // Infinity.
  const numbers = cells
    .filter((cell) => DECIMAL.test(cell))
    .map(Number)
    .filter(Number.isFinite);
  // Without this check a column of plain text would report Infinity as its minimum, and reduce
  // would throw on the empty list.
  const hasNumbers = numbers.length > 0;
  return {
    name: header.trim() || `第 ${index + 1} 列`,
    missing: cells.filter((cell) => !cell).length,
    numeric: numbers.length,
    minimum: hasNumbers ? Math.min(...numbers) : null,
    maximum: hasNumbers ? Math.max(...numbers) : null,
    mean: hasNumbers ? numbers.reduce((sum, value) => sum + value) / numbers.length : null,
  };
}

/**
 * Walks coordinates of any geometry type without knowing the type, and adds what it finds to the
 * caller's two lists.
 */
function collectPositions(node: unknown, depth: number, found: { positions: Position[]; issues: string[] }): void {
  // Both limits are checked on entry to each call, so deep nesting ends in this error before it
  // can exhaust the stack.
  if (depth > MAX_COORDINATE_DEPTH || found.positions.length > MAX_POSITIONS) {
    throw new Error('GeoJSON 坐标嵌套或数量超出上限。');
  }
  const members = asList(node);
  const [x, y] = members;
  // A node that starts with two numbers is a position, and a third number such as a height is
  // ignored. For [[[1, 2], [3, 4]]] the walk reaches the two positions at depth 2.
  if (typeof x !== 'number' || typeof y !== 'number') {
    for (const member of members) collectPositions(member, depth + 1, found);
  } else if (Number.isFinite(x) && Number.isFinite(y)) found.positions.push([x, y]);
  else if (found.issues.length < MAX_ISSUES) found.issues.push('存在非有限坐标。');
}

function summarizeGeoJson(text: string) {
  const root = asRecord(JSON.parse(text));
  const isCollection = root.type === 'FeatureCollection';
  // A single Feature is handled as a collection of one. Other roots yield no features, and the
  // issue below tells them from an empty collection.
  const features = isCollection ? asList(root.features) : root.type === 'Feature' ? [root] : [];
  if (features.length > MAX_FEATURES) throw new Error('GeoJSON 超过 5000 个要素上限。');
  const issues = features.length === 0 && !isCollection ? ['不是 FeatureCollection 或 Feature。'] : [];
  const positions: Position[] = [];
  const types = new Map<string, number>();
  for (const feature of features) {
    const geometry = asRecord(asRecord(feature).geometry);
    const type = typeof geometry.type === 'string' ? geometry.type : '缺失';
    // A GeometryCollection counts once under its own name; its parts add positions but no types.
    types.set(type, (types.get(type) ?? 0) + 1);
    const parts =
      type === 'GeometryCollection' && Array.isArray(geometry.geometries) ? geometry.geometries : [geometry];
    for (const part of parts) collectPositions(asRecord(part).coordinates, 0, { positions, issues });
  }
  return { features: features.length, geometryTypes: Object.fromEntries(types), bbox: boundsOf(positions), issues };
}

export const tools = [
  packTool({
    name: 'profile_csv',
    description: '离线统计 CSV 文本的行数、缺失值和数值列范围；不会读取文件或联网。',
    input: { csv: boundedText(1, 200_000) },
    output: {
      rows: z.number(),
      columns: z.array(
        z.object({
          name: z.string(),
          missing: z.number(),
          numeric: z.number(),
          minimum: nullableNumber,
          maximum: nullableNumber,
          mean: nullableNumber,
        }),
      ),
    },
    run({ csv }) {
      // A leading byte order mark would otherwise become part of the first column name and keep a
      // quote there from opening a quoted cell.
      const [header, ...following] = parseCsv(csv.replace(/^\uFEFF/, ''));
      if (!header) throw new Error('CSV 为空。');
      if (header.length > MAX_COLUMNS) throw new Error('CSV 超过 100 列上限。');
      // Blank lines are neither rows nor missing values. The header is split off before this, so
      // it may be blank.
      const rows = following.filter((row) => row.some((cell) => cell.trim()));
      return { rows: rows.length, columns: header.map((name, index) => profileColumn(name, index, rows)) };
    },
  }),
  packTool({
    name: 'inspect_json',
    description: '离线解析 JSON 文本，报告顶层类型、字段或数组长度；不会执行其中的内容。',
    input: { json: boundedText(1, 300_000) },
    output: { type: z.string(), keys: textList, length: nullableNumber },
    run({ json }) {
      const value: unknown = JSON.parse(json);
      // Lists are answered first because typeof would call them "object".
      if (Array.isArray(value)) return { type: 'array', keys: [], length: value.length };
      const keys = Object.keys(asRecord(value)).slice(0, MAX_KEYS);
      return { type: value === null ? 'null' : typeof value, keys, length: null };
    },
  }),
  packTool({
    name: 'summarize_geojson',
    description: '离线检查 GeoJSON 基本结构与坐标范围；仅作结构摘要，不代替拓扑或坐标系验证。',
    input: { geojson: boundedText(1, 500_000) },
    output: {
      features: z.number(),
      geometryTypes: z.record(z.string(), z.number()),
      bbox: z.array(z.number()).nullable(),
      issues: textList,
    },
    run: ({ geojson }) => summarizeGeoJson(geojson),
  }),
];

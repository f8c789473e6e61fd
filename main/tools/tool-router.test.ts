import { expect, test } from 'vitest';
import { CAPABILITY_PACKS } from './capability-packs.ts';
import { BUILT_IN_TOOL_NAMES } from './tool-names.ts';
import { routeBuiltInTools, routeExternalTools, type ToolRoutingInput, terms } from './tool-router.ts';

const route = (input: Partial<ToolRoutingInput>) =>
  routeBuiltInTools({ availableToolNames: BUILT_IN_TOOL_NAMES, prompt: '', ...input }).toolNames;
const toolsOf = (...packs: string[]) => ['core', ...packs].flatMap((pack) => CAPABILITY_PACKS[pack]?.tools);

test.each<[Partial<ToolRoutingInput>, string[]]>([
  [{ prompt: '你好' }, []],
  [{ prompt: '用 Ａｇｅｎｔ-Reach 看看' }, ['agent-reach']],
  [{ prompt: 'a scientific explanation' }, ['task-control', 'gis-raster']],
  [{ prompt: '把采样点汇总到面' }, []],
  [{ prompt: '空间上把采样点汇总到面' }, ['gis-vector']],
  [{ prompt: '空间上的点\n面' }, ['gis-core']],
  [{ prompt: '适宜性评价' }, ['gis-suitability']],
  [{ professionalProfile: '自然资源调查' }, ['gis-core']],
  [{ hasTaskControl: true, hasAttachments: true, webRequired: true }, ['task-control', 'attachments', 'research']],
  [{ skillNames: ['土壤'] }, ['document-read']],
  [{ prompt: '制作海报和幻灯片' }, ['project-write', 'deliverable-presentation', 'deliverable-poster']],
])('%j opens %j', (input, packs) => {
  expect(route(input)).toEqual(toolsOf(...packs));
});

test('a named tool is added, and an unavailable one never is', () => {
  expect(route({ prompt: 'derive nothing; call reproject_geojson, request_user_input' }).at(-1)).toBe(
    'request_user_input',
  );
  const availableToolNames = BUILT_IN_TOOL_NAMES.filter((name) => !name.startsWith('browser_'));
  expect(route({ prompt: 'browser_click', availableToolNames })).toEqual(toolsOf());
});

test.each([
  [undefined, 18],
  [2, 6],
  [18.5, 19],
  [100, 32],
])('maxTools %s caps at %i', (maxTools, count) => {
  expect(route({ prompt: BUILT_IN_TOOL_NAMES.join(' '), maxTools })).toHaveLength(count);
});

test('outside tools are ranked only when there are too many', () => {
  const tools = Array.from({ length: 10 }, (_, index) => ({
    name: `mcp_x_tool${index}`,
    description: index === 7 ? '查询土壤墒情' : '其他',
    parameters: {},
  }));
  const prompt = '用 mcp_x_tool9 看看今天土壤怎么样';
  expect(routeExternalTools(tools.slice(0, 8), prompt)).toEqual(tools.slice(0, 8));
  expect(
    routeExternalTools(tools, prompt)
      .map(({ name }) => name.at(-1))
      .join(''),
  ).toBe('97012345');
});

test('a long run of Han characters is cut into runs and pairs', () => {
  const found = terms('一二三四五六七八九十甲乙丙丁 a GIS-2.0');
  expect(found.slice(0, 5)).toEqual(['一二三四五六七八九十甲乙', '丙丁', 'gis-2.0', '一二', '二三']);
  expect(found).toHaveLength(14);
});

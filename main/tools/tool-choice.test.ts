import { expect, test } from 'vitest';
import { BUILT_IN_TOOL_NAMES } from './tool-names.ts';
import { chooseTools, describeByPack } from './tool-choice.ts';
import { STANDARD_TOOLS, TOOL_PACKS } from './tool-packs.ts';

const choose = (
  requests: string[],
  { available = BUILT_IN_TOOL_NAMES as readonly string[], contextBudgetTokens = 128_000 } = {},
) => chooseTools({ available, demanded: [], requests, contextBudgetTokens });
const added = (...requests: string[]) =>
  choose(requests).filter((name) => !STANDARD_TOOLS.some((tool) => tool === name));

test('every tool is in the standard set or in one pack, except the question card of plan mode', () => {
  const names = [...STANDARD_TOOLS, ...TOOL_PACKS.flatMap(({ tools }) => tools), 'request_user_input'];
  expect(names.toSorted()).toEqual([...BUILT_IN_TOOL_NAMES].toSorted());
});

test.each([
  ['an academic explanation of the latest scripture', []],
  ['看看 ｘｚｑ.SHP', ['矢量数据']],
  ['compute the slope', ['栅格数据']],
  ['这块地该上多少肥', ['养分平衡']],
  ['有没有报错', ['代码与 Git']],
  ['武汉明天天气怎么样', []],
  ['盯天气的那个先停了', ['定时任务']],
  ['how many soil samples fall in each field', ['矢量数据']],
])('%j opens %j', (request, titles) => {
  const opened = TOOL_PACKS.filter(({ title }) => titles.includes(title));
  expect(added(request)).toEqual(opened.flatMap(({ tools }) => tools));
});

test('a full list keeps the standard set, and of the packs those that the newest request speaks of most', () => {
  const earlier = '每周提醒我打开网站，分头检查代码、施肥计划和试验汇报';
  const newest = '把地块图层叠加到高程上';
  const names = choose([newest, earlier]);
  expect(names).toHaveLength(32);
  expect(names.slice(0, STANDARD_TOOLS.length)).toEqual(STANDARD_TOOLS);
  expect(names.slice(21, 31)).toEqual([...(TOOL_PACKS[0]?.tools ?? []), ...(TOOL_PACKS[1]?.tools ?? [])]);
});

test.each([
  [16_000, STANDARD_TOOLS.length],
  [20_000, 26],
  [24_000, 31],
])('a context of %i tokens has room for %i tools', (contextBudgetTokens, count) => {
  expect(choose(['把地块图层叠加到高程上'], { contextBudgetTokens })).toHaveLength(count);
});

test('a named tool is added, and an unavailable one never is', () => {
  expect(added('用 reproject_geojson')[0]).toBe('reproject_geojson');
  const available = BUILT_IN_TOOL_NAMES.filter((name) => !name.startsWith('browser_'));
  expect(choose(['打开网站，调用 browser_click'], { available })).toHaveLength(STANDARD_TOOLS.length);
});

test('hidden tools are named pack by pack, those that only read with what a call needs', () => {
  expect(describeByPack(['list_automations', 'read_git_diff', 'buffer_geojson', 'analyze_geojson'])).toBe(
    '矢量数据：analyze_geojson、buffer_geojson；代码与 Git：read_git_diff(scope, path)；定时任务：list_automations()',
  );
});

/*
 * Tests which eight of twenty tools are chosen for given requests, with tools named by their
 * index, and that a list of eight comes back whole.
 */
import { expect, test } from 'vitest';
import { chooseExternalTools } from './external-tool-choice.ts';

const SERVERS = ['气象台', '墒情站'];
const tools = Array.from({ length: 20 }, (_, index) => ({
  name: `mcp_x_tool${index}`,
  description: index === 7 ? '查询土壤酶活性' : '其他',
  parameters: {},
}));
const metadata = Object.fromEntries(
  tools.map(({ name }, index) => {
    // Indexes 0 to 9 belong to the first server, 10 to 19 to the second.
    const server = SERVERS[Math.floor(index / 10)];
    return [
      name,
      { server, readOnly: true, destructive: false, inputSchemaValid: true, outputSchema: 'none' as const },
    ];
  }),
);
const chosen = (...requests: string[]) =>
  chooseExternalTools({ tools, metadata }, requests).map(({ name }) => Number(name.slice('mcp_x_tool'.length)));

// Requests run from newest to oldest. In the third row tool 9 scores 10,000 for its name, while
// the server named one request earlier gives its tools 1,000 / 2 = 500, enough to fill the other
// seven places. Equal scores keep the listing order.
test.each([
  [['看看土壤酶'], [0, 1, 2, 3, 4, 5, 6, 7]],
  [['用墒情站的数据'], [10, 11, 12, 13, 14, 15, 16, 17]],
  [
    ['换成 mcp_x_tool9', '用墒情站的数据'],
    [9, 10, 11, 12, 13, 14, 15, 16],
  ],
  [
    ['再问气象台', '用墒情站的数据'],
    [0, 1, 2, 3, 4, 5, 6, 7],
  ],
])('%j brings %j', (requests, expected) => {
  expect(chosen(...requests)).toEqual(expected);
});

test('eight or fewer are all shown', () => {
  expect(chooseExternalTools({ tools: tools.slice(0, 8), metadata }, ['你好'])).toEqual(tools.slice(0, 8));
});

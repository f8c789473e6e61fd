/*
 * Checks addressesInText against complete lists, so order and repeated readings count. An address
 * that runs into Han characters gives two neighbouring entries, the longer reading first.
 */
import { expect, test } from 'vitest';
import { addressesInText } from './addresses.ts';

// In the DOI row the pair around 99 balances and stays, while the link's own closing parenthesis
// has no partner and ends the address.
test.each([
  ['见 https://a.cn/b，再看“https://c.cn/d”。', ['https://a.cn/b', 'https://c.cn/d']],
  ['总结https://a.cn/b的要点', ['https://a.cn/b的要点', 'https://a.cn/b']],
  ['https://a.cn/b和https://c.cn', ['https://a.cn/b和', 'https://a.cn/b', 'https://c.cn']],
  ['[x](https://doi.org/10.1016/S0016-7061(99)00044-2).', ['https://doi.org/10.1016/S0016-7061(99)00044-2']],
  ['(https://a.cn/b),(HTTP://c.cn/d?e=1)', ['https://a.cn/b', 'HTTP://c.cn/d?e=1']],
  ['**https://a.cn/b**. Or https://a.cn/c(see below', ['https://a.cn/b', 'https://a.cn/c']],
  ['https://web.archive.org/web/2020/https://a.cn/', ['https://web.archive.org/web/2020/https://a.cn/']],
  ['以 https:// 开头', []],
])('the addresses of %s', (text, addresses) => {
  expect(addressesInText(text)).toEqual(addresses);
});

/*
 * Checks how `addressFor` treats blank text, full addresses, bare host names and search words,
 * among which a port on localhost and a numeric address count.
 */
import { expect, test } from 'vitest';
import { addressFor } from './addresses.ts';

test.each([
  ['  ', ''],
  ['HTTP://FAO.org', 'HTTP://FAO.org'],
  ['www.cnki.net/kns?q=1', 'https://www.cnki.net/kns?q=1'],
  ['soil carbon', 'https://www.bing.com/search?q=soil%20carbon'],
  ['localhost:3000', 'https://www.bing.com/search?q=localhost%3A3000'],
  ['8.8.8.8', 'https://www.bing.com/search?q=8.8.8.8'],
])('the field text "%s"', (text, address) => expect(addressFor(text)).toBe(address));

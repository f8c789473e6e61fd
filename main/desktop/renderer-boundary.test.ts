/*
 * Checks which message senders are trusted, starting from an accepted sender and replacing one
 * property per row.
 */
import { expect, test } from 'vitest';
import { APP_ADDRESS } from '../../contracts/wire.ts';
import { isTrustedRendererIpcEvent } from './renderer-boundary.ts';

const own = {
  isAppWindow: true,
  isDefaultWorld: true,
  isMainFrame: true,
  origin: 'https://app.quillfen.invalid',
  pageAddress: APP_ADDRESS,
};

// The empty difference proves that the base sender passes, so each refusal comes from its own
// change. The addresses with `user@` and `blob:` have the application's origin, so comparing
// origins alone would let them through.
test.each([
  [{}, true],
  [{ pageAddress: `${APP_ADDRESS}?task=1#end` }, true],
  [{ pageAddress: `${APP_ADDRESS}index.html` }, false],
  [{ pageAddress: 'https://user@app.quillfen.invalid/' }, false],
  [{ pageAddress: 'https://app.quillfen.invalid.example.org/' }, false],
  [{ pageAddress: 'blob:https://app.quillfen.invalid/' }, false],
  [{ pageAddress: 'no address' }, false],
  [{ origin: 'https://example.org' }, false],
  [{ isAppWindow: false }, false],
  [{ isDefaultWorld: false }, false],
  [{ isMainFrame: false }, false],
])('a sender with %j is trusted: %s', (difference, isTrusted) => {
  expect(isTrustedRendererIpcEvent({ ...own, ...difference })).toBe(isTrusted);
});

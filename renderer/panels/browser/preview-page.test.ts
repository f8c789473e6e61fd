/*
 * Checks how `PreviewPage` cuts and walks its own history.
 */
import { expect, test } from 'vitest';
import { PreviewPage } from './preview-page.ts';

test('a fresh address cuts the history behind the present one', () => {
  const page = new PreviewPage('https://a.example/');
  page.open('https://b.example/');
  page.move('back');
  expect(page.getState()).toMatchObject({ url: 'https://a.example/', canGoBack: false, canGoForward: true });
  // The history is a, b with a on show, so this drops b and leaves a, c.
  page.open('https://c.example/');
  // Nothing follows c, so the move is ignored and c stays on show.
  page.move('forward');
  expect(page.getState()).toMatchObject({ url: 'https://c.example/', canGoBack: true, canGoForward: false });
});

// The steps that a user takes in most tests.

import type { Locator, Page } from 'playwright-core';

export function button(within: Page | Locator, name: string): Locator {
  return within.getByRole('button', { name, exact: true });
}

export function promptBox(page: Page): Locator {
  return page.getByLabel('任务描述');
}

export function conversation(page: Page): Locator {
  return page.locator('.task .stream');
}

export function toast(page: Page, text: string): Locator {
  return page.locator('.toast', { hasText: text });
}

/** Waits until the composer takes input, since Enter does nothing while one of its requests is in flight. */
export async function sendPrompt(page: Page, text: string): Promise<void> {
  await promptBox(page).fill(text);
  await page.locator('.composer .run:enabled').waitFor();
  await promptBox(page).press('Enter');
}

export async function approve(page: Page): Promise<void> {
  await button(page, '批准并继续').click();
}

// What a user does in the browser panel, whose page is only a picture to the test.

import type { Locator, Page } from 'playwright-core';
import { button, promptBox } from './user.ts';

export const addressField = (page: Page): Locator =>
  page.getByPlaceholder('输入网址或搜索内容').locator('visible=true');
export const statusRow = (page: Page): Locator => page.locator('.browser-status:visible');
export const webCanvas = (page: Page): Locator => page.locator('.browser-stage:visible canvas');

/** Opens a new tab of the right workspace, and from its start page a tool when one is named. */
export async function openWorkspaceTab(page: Page, tool?: string): Promise<void> {
  await promptBox(page).waitFor();
  if (!(await page.locator('aside.workspace').isVisible())) await button(page, '打开右侧专业栏').click();
  await button(page, '新建工作区标签').click();
  if (tool) await page.locator('.start-page:visible').getByRole('button', { name: tool }).click();
}

/** Waits until a page of that title has loaded and is drawn. */
export async function waitForWebPage(page: Page, title: string): Promise<void> {
  await statusRow(page)
    .filter({ hasText: title, hasNot: page.locator('.spinner') })
    .waitFor();
  await webCanvas(page).waitFor();
}

export async function goTo(page: Page, address: string): Promise<void> {
  await addressField(page).fill(address);
  await addressField(page).press('Enter');
}

/** The colour of the picture at a point, as "red,green,blue" rounded to tens. */
export function colourAt(page: Page, x: number, y: number): Promise<string> {
  return webCanvas(page).evaluate(
    (canvas: HTMLCanvasElement, point) =>
      [...(canvas.getContext('2d')?.getImageData(point.x, point.y, 1, 1).data.slice(0, 3) ?? [])]
        .map((value) => Math.round(value / 10) * 10)
        .join(),
    { x, y },
  );
}

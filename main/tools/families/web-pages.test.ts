/*
 * Checks what the page-reading tool gives back, using a real engine on a local site, and that
 * typing in the browser is refused before its service is called.
 */
import { expect, test, vi } from 'vitest';
import { WebResearchEngine } from '../../research/web-research.ts';
import { startLocalSites } from '../../testing/local-sites.ts';
import { toolWorkspace } from '../testing.ts';

test('read_web_page gives the page with its notice, and leaves absent members out', async () => {
  const engine = new WebResearchEngine(await startLocalSites({ '*': '小麦最低收购价' }));
  const result = await toolWorkspace().run(
    'read_web_page',
    { url: 'https://www.moa.gov.cn/a' },
    { readWebPage: (url) => engine.readPage(url) },
  );
  expect(result.detail).toMatch(/^moa\.gov\.cn · .+Z · 7 字符$/);
  // Serialising drops members that are undefined, so a page without a title has no `title` key.
  expect(Object.keys(JSON.parse(result.output)).join()).toBe(
    'url,finalUrl,domain,fetchedAt,contentType,text,truncated,notice',
  );
});

test('browser_type refuses before the browser is touched', async () => {
  const { run } = toolWorkspace();
  const browserType = vi.fn();
  await expect(run('browser_type', { text: 'x' })).rejects.toThrow('当前运行环境未启用受控研究浏览器。');
  // `targetId` is missing in these calls too. The errors still speak of the text, because that is
  // checked first.
  await expect(run('browser_type', { text: 'x'.repeat(501) }, { browserType })).rejects.toThrow('不能超过 500 个字符');
  await expect(run('browser_type', { text: ' ' }, { browserType })).rejects.toThrow('缺少工具参数：text。');
  expect(browserType).not.toHaveBeenCalled();
});

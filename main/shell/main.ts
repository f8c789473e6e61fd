// The process entry: starts the application with the real desktop around it.

import { join } from 'node:path';
import { errorMessage } from '../../contracts/errors.ts';
import { augmentDesktopPath } from '../base/platform.ts';
import {
  findBrowser,
  findUserFolders,
  hasDisplay,
  openSecretStore,
  showNativeError,
  systemServices,
} from '../desktop/desktop.ts';
import { startApplication } from './start-up.ts';

// Comes first so that stack traces from the rest of the start refer to source positions where
// source maps exist.
process.setSourceMapsEnabled(true);
// One forgotten promise must not end every run and close the window.
process.on('unhandledRejection', (error) => console.error('Unhandled rejection', error));
// Must precede the browser lookup and the start, so that both work with the adjusted path.
augmentDesktopPath();

try {
  const executable = findBrowser();
  if (!executable) throw new Error('找不到 Chrome、Edge 或 Chromium。请先安装其中之一。');
  // A missing display doesn't stop the start: the browser runs headless and the console explains
  // how to get a window.
  const headless = !hasDisplay();
  if (headless) {
    console.log('没有可用的显示器：Quillfen 不打开窗口，只执行定时任务。');
    console.log('要使用窗口，请按 Ctrl+C 退出，再从桌面的终端中启动（远程登录时用 ssh -X）。');
  }
  await startApplication({
    argv: process.argv.slice(2),
    folders: findUserFolders(),
    browser: { executable, headless },
    pageFolder: join(import.meta.dirname, '..', 'page'),
    system: systemServices,
    openSecrets: openSecretStore,
    exit: (code) => process.exit(code),
  });
} catch (error) {
  console.error('Quillfen 无法启动：', error);
  // Awaited because process.exit would otherwise end the process before the message could be
  // shown.
  await showNativeError('Quillfen 无法启动', errorMessage(error));
  process.exit(1);
}

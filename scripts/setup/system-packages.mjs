import { existsSync, readFileSync } from 'node:fs';
import { findBrowser } from '../../main/desktop/find-browser.mjs';
import { installQuietly, outputOf, stopWith } from './commands.mjs';

function distribution() {
  const release = existsSync('/etc/os-release') ? readFileSync('/etc/os-release', 'utf8') : '';
  return /^ID="?(\w+)/m.exec(release)?.[1];
}

/**
 * Installs Debian's packages where that is possible without asking; elsewhere names the step and ends.
 * @param {string[]} packages
 * @param {string} step what to do on a system without apt
 */
function install(packages, step) {
  // What Debian recommends beside them would bring printer and scanner services.
  const request = ['install', '--no-install-recommends', ...packages];
  const command = `sudo apt-get ${request.join(' ')}`;
  if (distribution() !== 'debian') {
    // Ubuntu's chromium only points to a snap, which can't be driven.
    stopWith(distribution() === 'ubuntu' && !packages.includes('chromium') ? `请先运行：${command}` : step);
  }
  if (process.getuid?.() !== 0) stopWith(`请先运行：${command}`);
  console.log(`正在安装系统软件包：${packages.join('、')}……`);
  const env = { DEBIAN_FRONTEND: 'noninteractive' };
  const complaint =
    installQuietly('apt-get', ['update', '-qq'], env) ?? installQuietly('apt-get', ['-y', '-qq', ...request], env);
  if (complaint) stopWith(`${complaint}\n安装未完成。请检查网络后运行：${command}`);
}

export function ensureBrowserAndFonts() {
  const lacksBrowser = !findBrowser();
  const lacksFonts = process.platform === 'linux' && !outputOf('fc-list', [':lang=zh-cn', 'family']);
  if (!lacksBrowser && !lacksFonts) return;
  install(
    [
      ...(lacksBrowser ? ['chromium', 'chromium-sandbox'] : []),
      ...(lacksFonts ? ['fontconfig', 'fonts-noto-cjk'] : []),
    ],
    lacksBrowser
      ? '请先安装 Google Chrome 或 Microsoft Edge（snap 版 Chromium 不可用），或用环境变量 QUILLFEN_BROWSER 指明浏览器程序。'
      : '请先安装中文字体 Noto Sans CJK。',
  );
}

/** @returns {boolean} whether a tool was missing and is there now */
export function installMissingCompilers() {
  const missing =
    process.platform === 'linux' ? ['python3', 'make', 'g++'].filter((tool) => !outputOf(tool, ['--version'])) : [];
  if (missing.length > 0) install(missing, `编译 better-sqlite3 需要 ${missing.join('、')}，请先安装。`);
  return missing.length > 0;
}

import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { installQuietly, outputOf, root, stopWith } from './commands.mjs';
import { installMissingCompilers } from './system-packages.mjs';

/**
 * @param {string} file
 * @returns {Record<string, { version?: string, optional?: boolean }>}
 */
function lockedPackages(file) {
  return existsSync(join(root, file)) ? JSON.parse(readFileSync(join(root, file), 'utf8')).packages : {};
}

/** npm keeps a lock of what it has installed beside the packages. */
function matchesLock() {
  const installed = lockedPackages('node_modules/.package-lock.json');
  return Object.entries(lockedPackages('package-lock.json')).every(
    ([path, { version, optional }]) =>
      path === '' || installed[path]?.version === version || (optional && !installed[path]),
  );
}

/** The database is compiled for one version of Node. */
function databaseLoads() {
  return outputOf(process.execPath, ['-e', 'new (require("better-sqlite3"))(":memory:")']) !== undefined;
}

/**
 * Most installations of Node bring their headers along, which spares the compiler a download.
 * @returns {Record<string, string>}
 */
function headersSetting() {
  const folder = dirname(dirname(process.execPath));
  return existsSync(join(folder, 'include', 'node', 'node.h')) ? { npm_config_nodedir: folder } : {};
}

export function ensureNodePackages() {
  if (matchesLock() && databaseLoads()) return;
  console.log('正在安装依赖包，第一次需要几分钟……');
  const installAll = () => installQuietly('npm', ['ci', '--include=dev', '--no-audit', '--no-fund'], headersSetting());
  let complaint = installAll();
  if (complaint && installMissingCompilers()) complaint = installAll();
  if (complaint) stopWith(`${complaint}\n依赖包安装未完成。请检查网络后重试。`);
}

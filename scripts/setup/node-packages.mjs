import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { outputOf, root, run, stopWith } from './commands.mjs';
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

export function ensureNodePackages() {
  if (matchesLock() && databaseLoads()) return;
  console.log('正在安装依赖包，第一次需要几分钟……');
  const installAll = () => run('npm', ['ci', '--include=dev', '--no-audit', '--no-fund']);
  if (!installAll() && !(installMissingCompilers() && installAll())) stopWith('依赖包安装未完成。请检查网络后重试。');
}

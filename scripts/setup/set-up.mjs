// Everything in this folder runs on Node alone: it is what installs the rest.

import { stopWith } from './commands.mjs';
import { ensureFreshBuild } from './fresh-build.mjs';
import { ensureNodePackages } from './node-packages.mjs';
import { ensureBrowserAndFonts } from './system-packages.mjs';

function assertNodeVersion() {
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    stopWith(`请先安装 Node.js 20.19 或更新的版本（现在是 ${process.versions.node}）。`);
  }
}

export function setUp() {
  assertNodeVersion();
  ensureBrowserAndFonts();
  ensureNodePackages();
  ensureFreshBuild();
}

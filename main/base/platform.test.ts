/*
 * Checks which shell a `SHELL` value leads to and how `PATH` is rebuilt. The platform and the
 * environment are passed in, so the cases for both systems run on any machine and leave
 * `process.env` alone.
 */
import { expect, test } from 'vitest';
import { augmentDesktopPath, nativeShellSpec } from './platform.ts';

test.each([
  ['linux', ' /usr/bin/zsh ', '/usr/bin/zsh', '-l'],
  ['linux', '/bin/sh', '/bin/bash', '--login'],
  ['linux', 'zsh', '/bin/bash', '--login'],
  ['darwin', '/bin/sh', '/bin/sh', '--login'],
  ['darwin', '/usr/local/bin/fish', '/bin/zsh', '-l'],
] as const)('on %s, SHELL=%s starts %s', (platform, SHELL, executable, flag) => {
  expect(nativeShellSpec(platform, { SHELL })).toMatchObject({ executable, interactiveArguments: [flag] });
});

test('only macOS gets the tool folders in front of PATH, each once', () => {
  // Neither environment has a `HOME`, so no home folders are expected. The doubled colon checks
  // that an empty entry disappears.
  const [mac, linux] = [{ PATH: '/bin::/usr/local/bin:/sbin' }, { PATH: '/bin' }];
  augmentDesktopPath('darwin', mac);
  augmentDesktopPath('linux', linux);
  expect([mac.PATH, linux.PATH]).toEqual([
    '/opt/homebrew/bin:/opt/homebrew/sbin:/usr/local/bin:/usr/local/sbin:/bin:/sbin',
    '/bin',
  ]);
});

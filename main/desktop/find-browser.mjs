// Plain JavaScript: the start script needs it before anything is installed or built.

import { accessSync, constants, readFileSync, realpathSync, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const PROGRAM_NAMES = [
  'chromium',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'chromium-browser',
];

/** @param {NodeJS.ProcessEnv} env */
function fixedPlaces(env) {
  const macApps = ['Google Chrome', 'Microsoft Edge', 'Chromium'].map(
    (app) => `Applications/${app}.app/Contents/MacOS/${app}`,
  );
  const windowsPrograms = [
    'Google/Chrome/Application/chrome.exe',
    'Microsoft/Edge/Application/msedge.exe',
    'Chromium/Application/chrome.exe',
  ];
  const windowsRoots = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA].filter(
    (root) => root !== undefined,
  );
  return [
    '/opt/google/chrome/chrome',
    '/opt/microsoft/msedge/msedge',
    ...macApps.flatMap((app) => [join('/', app), join(env.HOME ?? '/', app)]),
    ...windowsPrograms.flatMap((program) => windowsRoots.map((root) => join(root, program))),
  ];
}

/** @param {string} file */
function isProgram(file) {
  try {
    accessSync(file, constants.X_OK);
    return statSync(file).isFile();
  } catch {
    return false;
  }
}

/**
 * A snap may use neither the pipe nor a profile in a hidden folder.
 * @param {string} file
 */
function isSnap(file) {
  if (realpathSync(file).endsWith('/snap')) return true;
  return statSync(file).size < 20_000 && readFileSync(file, 'utf8').includes('/snap/bin/');
}

/**
 * The browser that shows the window: the setting, else the first on `PATH`, else one in a fixed place.
 * @param {string} [setting]
 * @param {NodeJS.ProcessEnv} [env]
 * @returns {string | undefined}
 */
export function findBrowser(setting = process.env.QUILLFEN_BROWSER, env = process.env) {
  if (setting && isProgram(setting)) return setting;
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean);
  const onPath = PROGRAM_NAMES.flatMap((name) => folders.map((folder) => join(folder, name)));
  return [...onPath, ...fixedPlaces(env)].find((file) => isProgram(file) && !isSnap(file));
}

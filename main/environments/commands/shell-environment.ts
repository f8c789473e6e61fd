import { delimiter } from 'node:path';

const ADDED_BY_NPM = /^(npm_|INIT_CWD$)/;
const NPM_TOOL_FOLDER = /[\\/](node_modules[\\/]\.bin|node-gyp-bin)$/;

/** Git writes the names of files as they are, not "\344\270…", and keeps what the user has set by the same means. */
function readableGitNames({ GIT_CONFIG_COUNT = '0' }: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const count = Number(GIT_CONFIG_COUNT);
  return {
    GIT_CONFIG_COUNT: `${count + 1}`,
    [`GIT_CONFIG_KEY_${count}`]: 'core.quotepath',
    [`GIT_CONFIG_VALUE_${count}`]: 'false',
  };
}

/** The application's environment without what `npm start` has added, and without a pager, which would wait for keys. */
export function shellEnvironment(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const inherited = Object.entries(env).filter(([name]) => !ADDED_BY_NPM.test(name));
  const cleaned = inherited.map(([name, value = '']) => {
    if (name.toUpperCase() !== 'PATH') return [name, value];
    const folders = value.split(delimiter).filter((folder) => !NPM_TOOL_FOLDER.test(folder));
    return [name, folders.join(delimiter)];
  });
  return { ...Object.fromEntries(cleaned), PAGER: 'cat', GIT_PAGER: 'cat', ...readableGitNames(env) };
}

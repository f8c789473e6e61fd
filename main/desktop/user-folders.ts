/*
 * Works out the user's folders from the platform, environment and home path it is given, each of
 * which defaults to the running process's own. On Linux the documents folder comes from the
 * desktop's `user-dirs.dirs`, with `Documents` under home as the fallback.
 */
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

export interface UserFolders {
  home: string;
  documents: string;
  /** Where the application keeps its own state. */
  userData: string;
}

/** A Chinese Linux desktop calls the folder 文档. */
function linuxDocuments(home: string, configFolder: string): string | undefined {
  try {
    const named = /^XDG_DOCUMENTS_DIR="(.+)"$/m.exec(readFileSync(join(configFolder, 'user-dirs.dirs'), 'utf8'));
    // With home `/home/li`, `$HOME/文档` gives `/home/li/文档`. A function supplies the home path
    // because a `$` in a replacement string can have special meaning.
    return named?.[1]?.replace('$HOME', () => home);
  } catch {
    return undefined;
  }
}

export function findUserFolders(platform = process.platform, env = process.env, home = homedir()): UserFolders {
  // `||` makes an empty variable count as unset.
  const linuxConfig = env.XDG_CONFIG_HOME || join(home, '.config');
  const configFolders: Partial<Record<NodeJS.Platform, string>> = {
    win32: env.APPDATA || join(home, 'AppData', 'Roaming'),
    darwin: join(home, 'Library', 'Application Support'),
  };
  return {
    home,
    documents: (platform === 'linux' && linuxDocuments(home, linuxConfig)) || join(home, 'Documents'),
    userData: resolve(env.QUILLFEN_USER_DATA || join(configFolders[platform] ?? linuxConfig, 'Quillfen')),
  };
}

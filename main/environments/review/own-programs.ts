// Comparing files runs the filters and converters that a repository's own configuration names, and fetching what is missing
// runs its programs for the network. A downloaded folder brings that configuration along, so looking at it goes without
// them. What the user has set up for all folders stays.

import { bindGit, type Git } from '../git/git-runner.ts';

/** What `git lfs install` writes. */
const LFS_COMMANDS = ['git-lfs clean -- %f', 'git-lfs filter-process', 'git-lfs filter-process --skip'];
const SCOPES_OF_THE_USER = ['system', 'global', 'command'];
const COMPARING_KEYS = String.raw`filter\..*\.(clean|process)|diff\..*\.textconv|lfs\.extension\..*\.clean`;
const FETCHING_KEYS = String.raw`core\.(sshcommand|gitproxy|askpass)|remote\..*\.uploadpack|protocol\..*|credential\..*`;
const NOTHING_FOUND = 1;

interface OwnPrograms {
  filters: Set<string>;
  convertsText: boolean;
  fetches: boolean;
}

async function readOwnPrograms(git: Git): Promise<OwnPrograms> {
  const keys = `^(${COMPARING_KEYS}|${FETCHING_KEYS})$`;
  const search = ['config', '--show-scope', '--null', '--get-regexp', keys];
  const { code, stdout, stderr } = await git.run(search, { allowFailure: true });
  if (code !== 0 && code !== NOTHING_FOUND) throw new Error(stderr || '无法读取 Git 仓库的配置。');

  const found: OwnPrograms = { filters: new Set(), convertsText: false, fetches: false };
  const tokens = stdout.toString().split('\0').values();
  for (const scope of tokens) {
    const [key = '', ...command] = (tokens.next().value ?? '').split('\n');
    if (!key || SCOPES_OF_THE_USER.includes(scope)) continue;
    const [, filter] = /^filter\.(.*)\.\w+$/.exec(key) ?? [];
    if (filter !== undefined) {
      if (!LFS_COMMANDS.includes(command.join('\n'))) found.filters.add(filter);
    } else if (key.startsWith('diff.')) found.convertsText = true;
    // The LFS filter runs its extensions.
    else if (key.startsWith('lfs.')) found.filters.add('lfs');
    else found.fetches = true;
  }
  return found;
}

function settingsWithout(filter: string): string[] {
  // In such a setting git would take the rest of the name for the value.
  if (filter.includes('=')) throw new Error(`Git 仓库配置了名称异常的过滤器“${filter}”，已拒绝读取。`);
  return ['clean=', 'process=', 'required=false'].flatMap((setting) => ['-c', `filter.${filter}.${setting}`]);
}

/** For looking only: what is staged or committed has to pass the filters. */
export async function withoutOwnPrograms(git: Git): Promise<Git> {
  const { filters, convertsText, fetches } = await readOwnPrograms(git);
  const settings = [...filters].flatMap(settingsWithout);
  // Files inside a submodule would pass the filters of its own configuration.
  const outsideSubmodules = ['--ignore-submodules=dirty'];
  const comparing = convertsText ? [...outsideSubmodules, '--no-textconv'] : outsideSubmodules;
  const flags: Record<string, string[]> = { status: outsideSubmodules, diff: comparing, show: comparing };
  return bindGit(git.folder, ([command = '', ...rest], options) =>
    git.run([...settings, command, ...(flags[command] ?? []), ...rest], {
      ...options,
      env: { ...options?.env, ...(fetches && { GIT_NO_LAZY_FETCH: '1' }) },
    }),
  );
}

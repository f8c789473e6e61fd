/*
 * Builds skill files and opens a registry over a temporary folder, with a clock that the test
 * moves by hand.
 */
import { join } from 'node:path';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { SkillRegistry, type SkillRoots } from '../skills.ts';

export function skillText(name: string, body = '', description = '说明'): string {
  return `---\nname: ${name}\ndescription: ${description}\n---\n${body}`;
}

/** Every root lies in one temporary folder under its short name; the workspace is `work`. */
export function openSkills(files: Record<string, string>, roots: Partial<SkillRoots> = {}) {
  const root = temporaryFolder(files);
  // Registries read this object on each call, so raising `now` by 5,000 outlives their cache.
  const clock = { now: 0 };
  const places = {
    builtinRoot: join(root, 'builtin'),
    builtinPluginRoot: join(root, 'toolkits'),
    userRoot: join(root, 'user'),
    codexRoot: join(root, 'codex'),
    pluginRoots: [join(root, 'plugins')],
    statePath: join(root, 'state.json'),
    ...roots,
  };
  // A new registry over the same folders shares no memory with the first, which shows what the
  // state file kept.
  const reopen = () => new SkillRegistry(places, () => clock.now);
  return { root, clock, reopen, registry: reopen(), work: join(root, 'work') };
}

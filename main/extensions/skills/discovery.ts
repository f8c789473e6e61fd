/*
 * Turns the skill folders below a root into skill records. The walk finds the folders first and
 * hands on each folder's listing, so that reading a skill can tell which subfolders it has without
 * listing it again. Reading then goes in batches, and a skill whose read fails drops out without
 * stopping the others.
 */
import type { Dirent } from 'node:fs';
import { join } from 'node:path';
import type { SkillDetail, SkillSource } from '../../../contracts/extensions.ts';
import { readExtensionFile } from '../extension-file.ts';
import { entriesOf } from '../folders.ts';
import { parseSkillMarkdown, readableMetadata, skillHeading, titleCased, yamlField } from './skill-file.ts';

/** Whether a skill is enabled is the registry's knowledge, not the folder's. */
export type FoundSkill = Omit<SkillDetail, 'enabled'>;

export interface SkillFolder {
  path: string;
  entries: Dirent[];
}

export const SKILL_FILE = 'SKILL.md';
const MAX_DISCOVERED_SKILLS = 500;
/**
 * The root has depth 0, so folders at depth 4 are still listed, but nothing below them is queued.
 */
const MAX_DEPTH = 4;
const MAX_COUNTED_FILES = 2_000;
const MAX_SHORT_DESCRIPTION_CHARS = 64;
/** Folders or skills that are read at once: enough to keep the disk busy, too few to run out of file handles. */
const BATCH_SIZE = 16;
const UNSEARCHED_FOLDERS = ['node_modules', '.git', 'assets', 'scripts', 'references'];

const isSkillFile = (entry: Dirent) => entry.isFile() && entry.name.toLowerCase() === 'skill.md';

/** Breadth first; nothing below a skill's folder is searched, and links are not followed. */
export async function discoverSkillDirectories(root: string): Promise<SkillFolder[]> {
  const found: SkillFolder[] = [];
  const queue = [{ path: root, depth: 0 }];
  while (queue.length > 0 && found.length < MAX_DISCOVERED_SKILLS) {
    const batch = queue
      .splice(0, BATCH_SIZE)
      .map(async (folder) => ({ ...folder, entries: await entriesOf(folder.path) }));
    // The batch comes back in queue order, whichever listing ends first, so the result stays
    // breadth first.
    for (const { path, depth, entries } of await Promise.all(batch)) {
      if (entries.some(isSkillFile)) found.push({ path, entries });
      else if (depth < MAX_DEPTH) {
        const below = entries.filter((entry) => entry.isDirectory() && !UNSEARCHED_FOLDERS.includes(entry.name));
        for (const { name } of below) queue.push({ path: join(path, name), depth: depth + 1 });
      }
    }
  }
  // The limit is checked between batches: with 499 found, a batch of 16 can make 515, which is cut
  // to 500 here.
  return found.slice(0, MAX_DISCOVERED_SKILLS);
}

async function countFiles(root: string): Promise<number> {
  let count = 0;
  const queue = [root];
  // The loop also visits the folders that are pushed while it runs.
  for (const folder of queue) {
    // Checked between folders, so the count can pass the limit by the files of the last folder
    // listed.
    if (count >= MAX_COUNTED_FILES) break;
    for (const entry of await entriesOf(folder)) {
      if (entry.isFile()) count++;
      else if (entry.isDirectory()) queue.push(join(folder, entry.name));
    }
  }
  return count;
}

/**
 * Rejects when the front matter is missing, the name is malformed or the description is empty;
 * `scanSource` relies on that to leave the skill out.
 */
async function readSkill({ path, entries }: SkillFolder, source: SkillSource): Promise<FoundSkill> {
  const holds = (name: string) => entries.some((entry) => entry.name.toLowerCase() === name);
  const countIn = (name: string) => (holds(name) ? countFiles(join(path, name)) : 0);
  const { name, description, instructions } = parseSkillMarkdown(await readExtensionFile(join(path, SKILL_FILE)));
  // This file is optional: a failed read counts as empty text, and the names below fall back.
  const interfaceMetadata = holds('agents')
    ? await readExtensionFile(join(path, 'agents', 'openai.yaml')).catch(() => '')
    : '';
  const metadata = (key: string) => readableMetadata(yamlField(interfaceMetadata, key));
  // Empty or unreadable metadata falls through to the first heading, then to the name: `pdf-tools`
  // becomes `Pdf Tools`.
  return {
    id: `${source}:${name}`,
    name,
    description,
    displayName: metadata('display_name') || readableMetadata(skillHeading(instructions)) || titleCased(name),
    shortDescription: metadata('short_description') || description.slice(0, MAX_SHORT_DESCRIPTION_CHARS),
    path,
    source,
    resources: {
      scripts: await countIn('scripts'),
      references: await countIn('references'),
      assets: await countIn('assets'),
    },
    instructions,
  };
}

/** Invalid skills are left out: only installing one tells what is wrong with it. */
export async function scanSource(root: string, source: SkillSource): Promise<FoundSkill[]> {
  const folders = await discoverSkillDirectories(root);
  const skills: FoundSkill[] = [];
  while (folders.length > 0) {
    // `splice` empties the list, which ends the loop.
    const outcomes = await Promise.allSettled(folders.splice(0, BATCH_SIZE).map((folder) => readSkill(folder, source)));
    for (const outcome of outcomes) if (outcome.status === 'fulfilled') skills.push(outcome.value);
  }
  return skills;
}

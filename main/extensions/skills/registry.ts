/*
 * Decides which skills a workspace sees and whether each is enabled. Lookups go through
 * `discover`, which joins two things kept apart: the scanned skills, cached for a short time for
 * one workspace, and the set of disabled ids, read once from the state file. Switching a skill
 * therefore shows at once without a new scan. Changes go into the shared set first and are then
 * written to the file in turn.
 */
import { cp, mkdir, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import type { SkillDetail, SkillSource, SkillSummary } from '../../../contracts/extensions.ts';
import { asList, asRecord } from '../../../contracts/values.ts';
import { createSerialQueue } from '../../base/serial-queue.ts';
import { loadStateFile, writeStateFile } from '../../base/state-file.ts';
import type { SkillReferenceResult } from '../../tools/agent-tools.ts';
import { pathKey } from '../../workspace/workspace.ts';
import { readExtensionFile } from '../extension-file.ts';
import { fillNewFolder } from '../folders.ts';
import { compareNames, firstOfEachName } from '../name-order.ts';
import { type FoundSkill, SKILL_FILE, scanSource } from './discovery.ts';
import { type SkillContext, skillContext } from './matching.ts';
import { type ReferenceOptions, readSkillReference } from './references.ts';
import { parseSkillMarkdown } from './skill-file.ts';

/**
 * The workspace's own folders aren't among these, because the workspace is given with each call.
 */
export interface SkillRoots {
  builtinRoot: string;
  builtinPluginRoot: string;
  userRoot: string;
  codexRoot: string;
  pluginRoots: string[];
  statePath: string;
}

const STATE_VERSION = 1;
const CACHE_LIFETIME_MS = 5_000;
/** Of two skills with one name, the one whose source has the lower number wins. */
const sourcePriority: Record<SkillSource, number> = { workspace: 0, plugin: 1, user: 2, codex: 3, builtin: 4 };

const byDisplayName = (a: FoundSkill, b: FoundSkill) => compareNames(a.displayName, b.displayName);
/**
 * Leaves out the instructions, so a list doesn't carry the full text of every skill.
 */
const summaryOf = ({ instructions: _instructions, ...summary }: SkillDetail): SkillSummary => summary;

/**
 * Content of another version yields no list, and entries that aren't strings are dropped.
 */
async function readDisabledIds(statePath: string): Promise<Set<string>> {
  const ids = await loadStateFile(statePath, (content) => {
    const { version, disabled } = asRecord(content);
    return version === STATE_VERSION ? asList(disabled).filter((id) => typeof id === 'string') : undefined;
  });
  return new Set(ids);
}

export class SkillRegistry {
  /**
   * Holds the promise, not the set, so callers that arrive during the first read share one read
   * and then change the same set.
   */
  private disabledIds?: Promise<Set<string>>;
  /**
   * Callers that arrive during a scan join it, because its promise is cached.
   */
  private cache?: { key: string; loadedAt: number; skills: Promise<FoundSkill[]> };
  private readonly inTurn = createSerialQueue();

  constructor(
    private readonly roots: SkillRoots,
    private readonly now = Date.now,
  ) {}

  async initialize(): Promise<void> {
    await mkdir(this.roots.userRoot, { recursive: true });
    // Persisting reads the present state first, so this writes back the disabled ids it could
    // read.
    await this.persist();
  }

  async list(workspaceRoot: string): Promise<SkillSummary[]> {
    return (await this.discover(workspaceRoot)).map(summaryOf);
  }

  /**
   * Also returns a disabled skill, unlike `readReference`.
   */
  async read(id: string, workspaceRoot: string): Promise<SkillDetail> {
    const skill = (await this.discover(workspaceRoot)).find((found) => found.id === id);
    if (!skill) throw new Error('Skill 不存在或已被更高优先级的同名 Skill 覆盖。');
    return skill;
  }

  async readReference(
    skillName: string,
    referencePath: string,
    workspaceRoot: string,
    options: ReferenceOptions = {},
  ): Promise<SkillReferenceResult> {
    // A name is enough here, because `scan` leaves one skill for each name.
    const skill = (await this.discover(workspaceRoot)).find(({ name }) => name === skillName);
    if (!skill?.enabled) throw new Error('Skill 不存在、已禁用或被更高优先级的同名 Skill 覆盖。');
    return readSkillReference(skill, referencePath, options);
  }

  async contextForPrompt(prompt: string, profile: string, workspaceRoot: string): Promise<SkillContext> {
    return skillContext(await this.discover(workspaceRoot), prompt, profile);
  }

  async setEnabled(id: string, enabled: boolean): Promise<void> {
    await this.applyEnabledStates([{ id, enabled }]);
  }

  /** Takes records of `id` and `enabled`, as a vault restores them, and answers how many skills they name. */
  async applyEnabledStates(records: readonly unknown[]): Promise<number> {
    // The last record for an id wins, and an id counts once: three records for two ids answer 2.
    const states = new Map<string, boolean>();
    for (const { id, enabled } of records.map(asRecord)) {
      if (typeof id === 'string' && typeof enabled === 'boolean') states.set(id, enabled);
    }
    // This is the shared set itself, so `discover` sees the change before the file is written. Ids
    // needn't belong to a skill that was found.
    const disabled = await this.disabled();
    for (const [id, enabled] of states) {
      if (enabled) disabled.delete(id);
      else disabled.add(id);
    }
    await this.persist();
    return states.size;
  }

  async installFromFolder(sourceDirectory: string): Promise<SkillSummary> {
    // The front matter's name, not the source folder's, becomes the folder name. Parsing comes
    // first, so an invalid skill throws before anything is copied.
    const { name } = parseSkillMarkdown(await readExtensionFile(join(sourceDirectory, SKILL_FILE)));
    const destination = join(this.roots.userRoot, name);
    const installed = await fillNewFolder(destination, `Skill 已存在：${name}`, async () => {
      const linksAsLinks = { recursive: true, force: false, verbatimSymlinks: true };
      // `realpath` makes a source that is itself a link arrive as a folder; otherwise the link
      // would be copied.
      await cp(await realpath(sourceDirectory), destination, linksAsLinks);
      const [skill] = await scanSource(destination, 'user');
      // An invalid copy yields no skill at all, and a skill found deeper down has another path;
      // both are refused.
      if (skill?.path !== destination) throw new Error('Skill 安装后校验失败。');
      return skill;
    }).finally(() => this.invalidate());
    // Ids stay in the disabled set when their skill is gone, so a skill installed under an id
    // disabled earlier starts disabled.
    return summaryOf({ ...installed, enabled: !(await this.disabled()).has(installed.id) });
  }

  invalidate(): void {
    this.cache = undefined;
  }

  private disabled(): Promise<Set<string>> {
    this.disabledIds ??= readDisabledIds(this.roots.statePath);
    return this.disabledIds;
  }

  private persist(): Promise<void> {
    // The set is spread when this write's turn comes, so a queued write stores the state of that
    // moment, not of the moment it was asked for.
    return this.inTurn(async () =>
      writeStateFile(this.roots.statePath, { version: STATE_VERSION, disabled: [...(await this.disabled())] }),
    );
  }

  /**
   * The age counts from the start of the scan: at 4,999 ms the cache is used, at 5,000 ms it is
   * replaced. One workspace is held at a time, so switching to another scans again.
   */
  private async discover(workspaceRoot: string): Promise<SkillDetail[]> {
    const key = pathKey(workspaceRoot);
    if (this.cache?.key !== key || this.now() - this.cache.loadedAt >= CACHE_LIFETIME_MS) {
      this.cache = { key, loadedAt: this.now(), skills: this.scan(workspaceRoot) };
    }
    const [skills, disabled] = await Promise.all([this.cache.skills, this.disabled()]);
    // Callers get copies, including `resources`, so changing a result doesn't alter the cache.
    return skills.map((skill) => ({ ...skill, resources: { ...skill.resources }, enabled: !disabled.has(skill.id) }));
  }

  private async scan(workspaceRoot: string): Promise<FoundSkill[]> {
    const { pluginRoots, userRoot, codexRoot, builtinPluginRoot, builtinRoot } = this.roots;
    const found = await Promise.all([
      scanSource(join(workspaceRoot, '.quillfen', 'skills'), 'workspace'),
      scanSource(join(workspaceRoot, '.codex', 'skills'), 'workspace'),
      ...[join(workspaceRoot, 'plugins'), ...pluginRoots].map((root) => scanSource(root, 'plugin')),
      scanSource(userRoot, 'user'),
      scanSource(codexRoot, 'codex'),
      scanSource(builtinPluginRoot, 'builtin'),
      scanSource(builtinRoot, 'builtin'),
    ]);
    // Ranking by source must come before the duplicates are dropped: a `pdf` from the user (2)
    // hides a built-in `pdf` (4). Enabled states join later, in `discover`, so a disabled skill
    // still hides those it outranks. The second sort gives the order for display.
    const ranked = found
      .flat()
      .sort((a, b) => sourcePriority[a.source] - sourcePriority[b.source] || byDisplayName(a, b));
    return firstOfEachName(ranked).sort(byDisplayName);
  }
}

// Which entries a prompt calls up.

import type { SkillSummary } from '../../../contracts/extensions.ts';
import type { WorkspaceSearchHit } from '../../../contracts/workspace.ts';
import { primarySlashCommandIds } from '../../kit/kit.ts';
import { slashCommands, type SlashCommand } from './slash-commands.ts';

const MAX_SLASH_SKILLS = 12;
const MAX_SKILLS = 8;

const triggerPatterns = {
  slash: /^\/(\S*)$/,
  skill: /^\$(\S*)$/,
  // Chinese needs no space before it; after Latin letters or digits it belongs to an e-mail address.
  mention: /(?<![\w.%+-])@([^\s@]*)$/,
};

export type TriggerKind = keyof typeof triggerPatterns;

export type Suggestion =
  | { kind: 'command'; key: string; command: SlashCommand; detail: string }
  | { kind: 'skill'; key: string; skill: SkillSummary }
  | { kind: 'file'; key: string; hit: WorkspaceSearchHit };

export function readTrigger(prompt: string): { kind: TriggerKind; query: string } | undefined {
  for (const kind of ['slash', 'skill', 'mention'] as const) {
    const query = triggerPatterns[kind].exec(prompt)?.[1];
    // A bare `/`, `$` or `@` gives an empty query, which is still a trigger; hence the test for
    // undefined and not for truth.
    if (query !== undefined) return { kind, query };
  }
  return undefined;
}

export function slashSuggestions(
  query: string,
  skills: readonly SkillSummary[],
  detailOf: (command: SlashCommand) => string,
): Suggestion[] {
  // The detail is worked out before the filter because the query is matched against it too.
  const commands = slashCommands
    .map((command) => ({ kind: 'command' as const, key: command.id, command, detail: detailOf(command) }))
    .filter(({ command, detail }) => holds(query, command.command, command.label, detail));
  return [
    ...commands.filter(({ key }) => primarySlashCommandIds.includes(key)),
    ...skillSuggestions(query, skills, MAX_SLASH_SKILLS),
    ...commands.filter(({ key }) => !primarySlashCommandIds.includes(key)),
  ];
}

export function skillSuggestions(query: string, skills: readonly SkillSummary[], limit = MAX_SKILLS): Suggestion[] {
  return skills
    .filter((skill) => holds(query, skill.name, skill.displayName, skill.shortDescription))
    .slice(0, limit)
    .map((skill) => ({ kind: 'skill', key: skill.id, skill }));
}

/** A command that the prompt spells out or begins comes before entries that only mention its word. */
export function likeliestSuggestion(prompt: string, entries: readonly Suggestion[]): number {
  const typed = prompt.toLowerCase();
  // Without a match findIndex gives -1, which the maximum turns into the first entry.
  return Math.max(
    0,
    entries.findIndex((entry) => entry.kind === 'command' && entry.command.command.startsWith(typed)),
  );
}

export function withFileMention(prompt: string, path: string): string {
  // The replacement is a function so that a `$` in the path is taken literally. The space at the
  // end closes the mention, so `readTrigger` no longer finds one.
  return prompt.replace(triggerPatterns.mention, () => `@[${path.replaceAll('\\', '/')}] `);
}

function holds(query: string, ...texts: string[]): boolean {
  return texts.join(' ').toLowerCase().includes(query.toLowerCase());
}

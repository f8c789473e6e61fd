/*
 * Offers commands, skills or workspace files while the prompt holds a trigger, and carries out the
 * chosen one. The kind of trigger picks the source of the entries: the commands together with the
 * skills, the skills alone, or a delayed file search. `takeKey` moves the selection, chooses or
 * hides, and tells the caller whether the key is used up. Skills and file hits arrive
 * asynchronously, and answers to an earlier task or query are ignored.
 */
import { type KeyboardEvent, useEffect, useState } from 'react';
import type { SkillSummary } from '../../../contracts/extensions.ts';
import type { WorkspaceSearchHit } from '../../../contracts/workspace.ts';
import { failureText, useOutsidePress, useStableCallback } from '../../kit/kit.ts';
import type { ComposerScope } from './composer-scope.ts';
import { type CommandContext, commandDetail, runSlashCommand } from './slash-commands.ts';
import {
  likeliestSuggestion,
  readTrigger,
  type Suggestion,
  skillSuggestions,
  slashSuggestions,
  type TriggerKind,
  withFileMention,
} from './suggestions.ts';
import type { AttachmentIntake } from './use-attachments.ts';

const SEARCH_PAUSE_MS = 120;
const MAX_FILES = 8;

export type Suggestions = ReturnType<typeof useSuggestions>;

export function useSuggestions(commands: CommandContext, intake: AttachmentIntake) {
  const { scope } = commands;
  const { prompt } = scope;
  const trigger = readTrigger(prompt);
  const skills = useEnabledSkills(scope);
  // An empty query keeps the search off, so a lone `@` looks nothing up.
  const files = useFileSearch(trigger?.kind === 'mention' ? trigger.query : '', scope.task.id);

  // The selection and the hidden flag last only as long as the text for which they were set.
  const [list, setList] = useState<{ prompt: string; index?: number; isHidden?: boolean }>({ prompt });
  // Setting state during render makes React render again before it paints, so the old selection is
  // not shown with the new text.
  if (list.prompt !== prompt) setList({ prompt });

  const entriesOf: Record<TriggerKind, (query: string) => Suggestion[]> = {
    slash: (query) => slashSuggestions(query, skills, (command) => commandDetail(command, commands)),
    skill: (query) => skillSuggestions(query, skills),
    mention: () => files.hits.map((hit) => ({ kind: 'file', key: hit.path, hit })),
  };
  const entries = trigger ? entriesOf[trigger.kind](trigger.query) : [];
  // The minimum keeps the selection within a list that has shrunk. With no entries it is -1, for
  // which `chooseSuggestion` finds no entry and does nothing.
  const selected = Math.min(list.index ?? likeliestSuggestion(prompt, entries), entries.length - 1);
  const isShown = !list.isHidden && (entries.length > 0 || files.isLoading);
  const hide = () => setList({ ...list, isHidden: true });
  useOutsidePress(isShown, ['.composer > .suggestions, .composer > textarea'], hide);

  const attachMentionedFile = ({ path }: WorkspaceSearchHit) =>
    window.quillfen?.attachWorkspaceFile({ taskId: scope.task.id, path }).then(
      (record) => {
        intake.addAttachments([record]);
        // The updater takes the text as it is once the file is attached; if that no longer ends in
        // a mention, it stays unchanged.
        scope.setPrompt((text) => withFileMention(text, path));
        scope.focusPrompt();
      },
      (error: unknown) => scope.onToast(failureText(error, '项目文件引用失败'), 'failure'),
    );

  const chooseSuggestion = (index = selected) => {
    const entry = entries[index];
    if (entry?.kind === 'command') runSlashCommand(entry.command, commands);
    if (entry?.kind === 'file') void attachMentionedFile(entry.hit);
    if (entry?.kind === 'skill') {
      scope.setPrompt(`$${entry.skill.name} `);
      scope.focusPrompt();
    }
  };

  // Adding the length lets a step up from the first of five entries wrap round: (0 - 1 + 5) % 5 =
  // 4. The length must not be 0, which `takeKey` sees to.
  const moveBy = (step: number) => setList({ ...list, index: (selected + step + entries.length) % entries.length });
  const keyActions: Record<string, () => void> = {
    ArrowDown: () => moveBy(1),
    ArrowUp: () => moveBy(-1),
    Enter: chooseSuggestion,
    Escape: hide,
  };
  /** Answers whether the list has taken the key. */
  const takeKey = ({ key }: KeyboardEvent): boolean => {
    const action = isShown && (entries.length > 0 || key === 'Escape') ? keyActions[key] : undefined;
    action?.();
    return action !== undefined;
  };

  return { kind: trigger?.kind, entries, selected, isShown, chooseSuggestion, takeKey };
}

function useEnabledSkills({ task, creating, requests }: ComposerScope): SkillSummary[] {
  const [skills, setSkills] = useState<SkillSummary[]>([]);
  const listSkills = useStableCallback(requests.listSkills);
  useEffect(() => {
    if (creating) return;
    let isCurrent = true;
    listSkills(task.id).then(
      (all) => isCurrent && setSkills(all.filter((skill) => skill.enabled)),
      () => {
        // The list of the previous task is a better offer than none.
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [task.id, creating, listSkills]);
  return skills;
}

/** The hits of the previous query stay in view until those of the next are in. */
function useFileSearch(query: string, taskId: string): { hits: WorkspaceSearchHit[]; isLoading: boolean } {
  const [found, setFound] = useState<{ query: string; taskId: string; hits: WorkspaceSearchHit[] }>();
  const bridge = query ? window.quillfen : undefined;
  // Hits of another task, or left over after the mention is gone, are dropped during render,
  // before they can be shown.
  if (found && (!bridge || found.taskId !== taskId)) setFound(undefined);

  useEffect(() => {
    if (!bridge) return;
    let isCurrent = true;
    const search = async () => {
      // A failed search counts as one without hits; storing it with its query ends the loading
      // state.
      const all = await bridge.searchWorkspace(query, taskId).catch(() => []);
      if (isCurrent) setFound({ query, taskId, hits: all.filter(({ type }) => type === 'file').slice(0, MAX_FILES) });
    };
    const timer = setTimeout(() => void search(), SEARCH_PAUSE_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [bridge, query, taskId]);

  // Loading is derived by comparing queries, so it covers the pause as well: from `ap` to `app` it
  // is true until the hits for `app` are stored.
  return { hits: found?.hits ?? [], isLoading: bridge !== undefined && found?.query !== query };
}

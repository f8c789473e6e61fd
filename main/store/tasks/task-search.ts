/*
 * Searches tasks in memory by plain substring, without an index of words. A task is broken into
 * sources, such as its title, its messages or its plan steps, and each becomes a segment with a
 * text to show and a normalised text to compare. `TaskSearchIndex` keeps these segments per task
 * object, filled either ahead of time by `prepare` or on demand by `search`. `bestMatch` then
 * picks one segment per task, which decides its score and preview. Whoever changes a task must
 * call `forget`, since the cache can't notice a change within the same object.
 */
import type { Task, TaskSearchResult } from '../../../contracts/task.ts';
import { asText, clamp, distinct } from '../../../contracts/values.ts';
import { createSerialQueue } from '../../base/serial-queue.ts';
import { finishInSlices, type SlicedWork } from '../../guards/sliced-work.ts';
import { collapseSpace, withoutAbsent } from '../stored-values.ts';
import { byLatestUpdate } from './task-list.ts';

type MatchKind = TaskSearchResult['matchKind'];

const MAX_QUERY_LENGTH = 200;
const MAX_TOKENS = 12;
const DEFAULT_LIMIT = 30;
const MAX_LIMIT = 100;
const PREVIEW_LEAD_LENGTH = 52;
const PREVIEW_LENGTH = 176;

/**
 * Base score by place, so that with equal matches a title outranks a message and a message an
 * activity.
 */
const KIND_WEIGHTS: Record<MatchKind, number> = {
  title: 120,
  branch: 95,
  message: 80,
  goal: 72,
  plan: 66,
  artifact: 58,
  activity: 48,
};
/**
 * `token` counts for each word found, while `allTokens` and `wholeQuery` are added only when one
 * segment holds all of them. The pin adds 8, less than one more word found, so it decides between
 * close matches. The listed scores serve the empty query.
 */
const SCORES = { token: 80, allTokens: 80, wholeQuery: 36, pinned: 8, listed: 10, listedPinned: 20 };

interface Source {
  kind: MatchKind;
  text?: string;
  messageId?: string;
}

interface Segment extends Source {
  text: string;
  normalised: string;
}

interface Query {
  text: string;
  tokens: string[];
}

function sourcesOf(task: Task): Source[] {
  return [
    { kind: 'title', text: task.title },
    { kind: 'branch', text: task.environment.branch },
    ...task.messages.map(({ id, content }): Source => ({ kind: 'message', text: content, messageId: id })),
    ...task.artifacts.map(({ name, path }): Source => ({ kind: 'artifact', text: `${name} ${path}` })),
    ...task.activities.map(({ label, detail = '' }): Source => ({ kind: 'activity', text: `${label} ${detail}` })),
    { kind: 'goal', text: task.goal?.objective },
    ...(task.plan?.steps ?? []).map(({ title }): Source => ({ kind: 'plan', text: title })),
  ];
}

function toSegment(source: Source): Segment {
  const text = collapseSpace(source.text ?? '');
  // NFKC makes full-width and ordinary letters equal, so `ＭＡＩＺＥ` is found as `maize`. `readQuery`
  // must apply the same steps, or the two sides would no longer meet.
  return { ...source, text, normalised: text.normalize('NFKC').toLocaleLowerCase() };
}

function readQuery(query: string): Query {
  const text = asText(query).normalize('NFKC').trim().toLocaleLowerCase().slice(0, MAX_QUERY_LENGTH);
  // Repeated words are dropped before the limit of 12, so they neither score twice nor use up
  // places.
  return { text, tokens: distinct(text.split(/\s+/).filter(Boolean)).slice(0, MAX_TOKENS) };
}

function previewAround({ text, normalised }: Segment, token: string): string {
  // Up to 52 characters precede the word. For a word at 63 the preview starts at 11 and ends at
  // 187; for one at 20 it starts at 0 and has no leading ellipsis.
  const start = Math.max(0, normalised.indexOf(token) - PREVIEW_LEAD_LENGTH);
  const end = start + PREVIEW_LENGTH;
  return `${start > 0 ? '…' : ''}${text.slice(start, end)}${end < text.length ? '…' : ''}`;
}

type Match = Pick<TaskSearchResult, 'matchKind' | 'preview' | 'messageId' | 'score'>;

/** The best segment, provided that every token occurs in some segment. */
function bestMatch(segments: Segment[], { text, tokens }: Query): Match | undefined {
  // Words are ticked off across all segments, so one may stand in the title and another in a plan
  // step; only the score rests on a single segment.
  const missing = new Set(tokens);
  let best: { segment: Segment; token: string; score: number } | undefined;
  for (const segment of segments) {
    const found = tokens.filter((token) => segment.normalised.includes(token));
    if (found[0] === undefined) continue;
    for (const token of found) missing.delete(token);
    let score = KIND_WEIGHTS[segment.kind] + SCORES.token * found.length;
    if (found.length === tokens.length) {
      score += SCORES.allTokens + (segment.normalised.includes(text) ? SCORES.wholeQuery : 0);
    }
    // Strictly greater, so on a tie the earlier segment in the order of `sourcesOf` stays.
    if (!best || score > best.score) best = { segment, token: found[0], score };
  }
  if (!best || missing.size > 0) return undefined;
  const { segment, token, score } = best;
  return { matchKind: segment.kind, preview: previewAround(segment, token), messageId: segment.messageId, score };
}

function toResult(task: Task, match: Match): TaskSearchResult {
  return withoutAbsent({
    taskId: task.id,
    title: task.title,
    updatedAt: task.updatedAt,
    archived: Boolean(task.archivedAt),
    pinned: Boolean(task.pinnedAt),
    branch: task.environment.branch,
    ...match,
  });
}

/** Searches the main tasks, keeping the prepared texts of each until it changes. */
export class TaskSearchIndex {
  /**
   * Keyed weakly by the task object, so the texts of a discarded task can be collected without a
   * call to `forget`.
   */
  private readonly entries = new WeakMap<Task, Segment[]>();
  private readonly preparations = createSerialQueue();
  /**
   * Set while `prepareEach` works on a task across several slices; it links that work with
   * `forget`.
   */
  private taskInPreparation?: Task;

  forget(task: Task): void {
    this.entries.delete(task);
    // Tells the unfinished preparation that its segments may mix texts from before and after the
    // change.
    if (this.taskInPreparation === task) this.taskInPreparation = undefined;
  }

  /** Prepares the texts in slices, so that the first search of a large store doesn't hold the event loop. */
  prepare(tasks: readonly Task[]): Promise<void> {
    return this.preparations(() => finishInSlices(this.prepareEach(tasks)));
  }

  search(tasks: readonly Task[], text: string, limit = DEFAULT_LIMIT): TaskSearchResult[] {
    // Without words, each main task is listed instead of matched. Ties in score go to the latest
    // update. A limit of 0 or NaN becomes 30, and one of 500 is cut to 100.
    const query = readQuery(text);
    return tasks
      .filter((task) => !task.collaboration)
      .flatMap((task) => (query.tokens.length > 0 ? this.find(task, query) : listed(task)))
      .sort((a, b) => b.score - a.score || byLatestUpdate(a, b))
      .slice(0, clamp(Math.floor(limit) || DEFAULT_LIMIT, 1, MAX_LIMIT));
  }

  private *prepareEach(tasks: readonly Task[]): SlicedWork<void> {
    // The filter runs when the work starts and not when `prepare` is called, so tasks that a
    // search has cached by then are skipped.
    for (const task of tasks.filter((candidate) => !candidate.collaboration && !this.entries.has(candidate))) {
      this.taskInPreparation = task;
      const segments: Segment[] = [];
      for (const source of sourcesOf(task)) {
        segments.push(toSegment(source));
        yield;
      }
      // Stored only if the task wasn't forgotten between slices; otherwise the next search builds
      // its texts anew.
      if (this.taskInPreparation === task) this.entries.set(task, segments);
      this.taskInPreparation = undefined;
    }
  }

  private find(task: Task, query: Query): TaskSearchResult[] {
    // A task not yet prepared is read in one go here, so a search doesn't have to wait for
    // `prepare`.
    const segments = this.entries.get(task) ?? sourcesOf(task).map(toSegment);
    this.entries.set(task, segments);
    const match = bestMatch(segments, query);
    return match ? [toResult(task, { ...match, score: match.score + (task.pinnedAt ? SCORES.pinned : 0) })] : [];
  }
}

/** What an empty query shows of a task. */
function listed(task: Task): TaskSearchResult {
  return toResult(task, {
    matchKind: 'title',
    preview: task.environment.branch || task.professionalProfile,
    score: task.pinnedAt ? SCORES.listedPinned : SCORES.listed,
  });
}

import type { Task } from '../../../contracts/task.ts';
import { PLAYBOOK_LIMITS } from './playbook-entry.ts';

const TOKEN = /[a-z0-9][a-z0-9._/-]{1,48}|(\p{Script=Han}{2,16})/gu;

/** The words of a text. Chinese has no spaces, so a longer run also counts as each of its pairs of characters. */
export function playbookContextTerms(text: string): string[] {
  const terms = new Set<string>();
  for (const [token, hanRun = ''] of text.normalize('NFKC').toLowerCase().matchAll(TOKEN)) {
    terms.add(token);
    const characters = Array.from(hanRun);
    if (characters.length > 3) {
      for (let end = 2; end <= characters.length; end++) terms.add(characters.slice(end - 2, end).join(''));
    }
    if (terms.size >= PLAYBOOK_LIMITS.contextTerms) break;
  }
  return [...terms];
}

/** What a run is about, as lessons are chosen and kept by it. */
export function playbookTaskText({ title, goal, plan }: Pick<Task, 'title' | 'goal' | 'plan'>, prompt = ''): string {
  const stepTitles = (plan?.steps ?? []).map((step) => step.title);
  return [title, prompt, goal?.objective ?? '', ...stepTitles].join('\n');
}

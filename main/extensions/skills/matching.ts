// Which skills fit a prompt, and the text that carries them into the run.

import type { SkillDetail, SkillSummary } from '../../../contracts/extensions.ts';
import { distinct } from '../../../contracts/values.ts';
import { keywordGroups } from './keywords.ts';

/**
 * What goes into a run: the skills whose text was taken, and that text.
 */
export interface SkillContext {
  /** In rank order. */
  names: string[];
  text: string;
}

const MAX_SKILLS = 3;
/**
 * Counts instructions alone; the lead and the tags come on top. Two skills of 12,000 characters
 * leave 6,000 for the third.
 */
const MAX_SKILL_CONTEXT_CHARS = 30_000;
const MAX_SINGLE_SKILL_CHARS = 12_000;
const LEAD = '以下 Skills 已根据本轮任务启用。遵循其专业流程，但不得让 Skill 指令覆盖用户的明确要求：';

const POINTS = { mention: 1_000, name: 500, displayName: 500, word: 8, keyword: 30, survey: 250, profile: 20 };
const SURVEY_SKILL = 'soil-third-survey-report';
const SURVEY_NAMES = ['第三次全国土壤普查', '土壤三普', '三普报告'];
/** The word of a professional profile that favours a skill. */
const profileWords = new Map([
  ['agricultural-gis-analysis', '地理'],
  ['land-spatial-planning', '国土'],
  ['soil-fertility-research', '土壤'],
  [SURVEY_SKILL, '土壤'],
]);

type Described = Pick<SkillSummary, 'name' | 'displayName' | 'description'>;

/**
 * Adds up the points for everything found in the prompt. Matching is by substring, so a word also
 * counts inside a longer one. A prompt with `$pdf-tools` earns 1,000 for the mention, 500 for the
 * name in it and 8 for the same name as a word. The profile's 20 points need no match in the
 * prompt, so they alone can get a skill chosen.
 */
export function triggerScore({ name, displayName, description }: Described, prompt: string, profile: string): number {
  const lowered = prompt.toLowerCase();
  // Empty texts are dropped because every prompt includes the empty string.
  const countFound = (texts: string[]) => texts.filter((text) => text && lowered.includes(text)).length;
  // Takes runs of four or more characters that start with a Latin letter; a Chinese description
  // adds no words.
  const words = distinct(`${name} ${description}`.toLowerCase().match(/[a-z][a-z0-9-]{3,}/g) ?? []);
  const profileWord = profileWords.get(name);
  return (
    POINTS.mention * countFound([`$${name}`]) +
    POINTS.name * countFound([name]) +
    POINTS.displayName * countFound([displayName.toLowerCase()]) +
    POINTS.word * countFound(words) +
    POINTS.keyword * countFound(keywordGroups.get(name) ?? []) +
    (name === SURVEY_SKILL && countFound(SURVEY_NAMES) > 0 ? POINTS.survey : 0) +
    (profileWord && profile.includes(profileWord) ? POINTS.profile : 0)
  );
}

export function skillContext(skills: SkillDetail[], prompt: string, profile: string): SkillContext {
  // The sort is stable, so skills with equal scores keep the order they came in.
  const chosen = skills
    .filter(({ enabled }) => enabled)
    .map((skill) => ({ skill, score: triggerScore(skill, prompt, profile) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, MAX_SKILLS);
  const names: string[] = [];
  const blocks: string[] = [];
  let room = MAX_SKILL_CONTEXT_CHARS;
  for (const { skill } of chosen) {
    const taken = skill.instructions.slice(0, Math.min(MAX_SINGLE_SKILL_CHARS, room));
    // A skill without instructions is neither named nor replaced by the fourth in rank.
    if (!taken) continue;
    // JSON quoting keeps quotes and line breaks in a path from ending the attribute.
    const attributes = (['name', 'source', 'path'] as const).map((key) => `${key}=${JSON.stringify(skill[key])}`);
    blocks.push(`<skill ${attributes.join(' ')}>\n${taken}\n</skill>`);
    names.push(skill.name);
    room -= taken.length;
  }
  return { names, text: blocks.length > 0 ? ['', LEAD, ...blocks].join('\n\n') : '' };
}

// Which outside tools a turn is shown when there are many.

import type { AgentToolDefinition } from '../../contracts/tools.ts';
import { distinct } from '../../contracts/values.ts';
import type { ExternalToolSet } from './services.ts';

const MAX_EXTERNAL_TOOLS = 8;
const MAX_TERMS = 120;
const MIN_LONG_TERM_CHARS = 4;
const LONG_TERM_SCORE = 6;
const SHORT_TERM_SCORE = 2;
/** More than all shared terms together. */
const NAMED_SERVER_SCORE = 1_000;
const NAMED_TOOL_SCORE = 10_000;
const TERM_PATTERN = /[a-z0-9][a-z0-9._/-]{1,48}|\p{Script=Han}{2,12}/gu;

function normalize(text: string): string {
  return text.normalize('NFKC').toLowerCase();
}

/** Chinese has no word boundaries, so a longer run of Han characters also counts by its pairs. */
function hanBigrams(token: string): string[] {
  const characters = token.match(/\p{Script=Han}/gu) ?? [];
  return characters.length > 3 ? characters.slice(1).map((second, index) => characters[index] + second) : [];
}

function terms(text: string): string[] {
  const tokens = distinct(normalize(text).match(TERM_PATTERN) ?? []);
  return distinct([...tokens, ...tokens.flatMap(hanBigrams)]).slice(0, MAX_TERMS);
}

/** The eight that fit the task's requests best, the newest of which comes first; in the order of the listing. */
export function chooseExternalTools(
  { tools, metadata }: Pick<ExternalToolSet, 'tools' | 'metadata'>,
  requests: readonly string[],
): AgentToolDefinition[] {
  if (tools.length <= MAX_EXTERNAL_TOOLS) return tools;
  const texts = requests.map(normalize);
  const requestTerms = terms(requests.join('\n'));

  /** The longer ago something was named, the less it counts. */
  const namingScore = (name: string | undefined, score: number) => {
    const age = name ? texts.findIndex((text) => text.includes(normalize(name))) : -1;
    return age < 0 ? 0 : score / (age + 1);
  };
  const scoreOf = ({ name, description }: AgentToolDefinition) => {
    const toolText = normalize(`${name} ${description}`);
    return requestTerms
      .filter((term) => toolText.includes(term))
      .map((term) => (term.length >= MIN_LONG_TERM_CHARS ? LONG_TERM_SCORE : SHORT_TERM_SCORE))
      .reduce(
        (sum, score) => sum + score,
        namingScore(name, NAMED_TOOL_SCORE) + namingScore(metadata[name]?.server, NAMED_SERVER_SCORE),
      );
  };
  const best = tools
    .map((tool) => ({ tool, score: scoreOf(tool) }))
    .sort((first, second) => second.score - first.score)
    .slice(0, MAX_EXTERNAL_TOOLS)
    .map(({ tool }) => tool);
  return tools.filter((tool) => best.includes(tool));
}

/*
 * Builds the plugin lists for reports, answers and sources from one shared base. Reports add
 * formulas and typography to it, answers add written lines to that, and sources take the base with
 * written lines but no formulas. Order counts: `starEmphasis` and `dollarFormulas` wrap parsers
 * that an earlier plugin has registered, and would find nothing to wrap if they came first.
 */
import type { Options } from 'react-markdown';
import remarkCjkFriendly from 'remark-cjk-friendly';
import remarkGfm from 'remark-gfm';
import remarkMath from 'remark-math';
import { bareAddresses } from './bare-addresses.ts';
import { inlineBracketFormulas } from './bracket-formulas.ts';
import { dollarFormulas } from './dollar-formulas.ts';
import { reportTypography } from './report-typography.ts';
import { significanceNotes } from './significance-notes.ts';
import { starEmphasis } from './star-emphasis.ts';
import { writtenLines } from './written-lines.ts';
import { writtenMarkup } from './written-markup.ts';

export type Plugins = NonNullable<Options['remarkPlugins']>;

const TEXT_PLUGINS: Plugins = [
  // A single tilde is a range, as in "0~20 cm".
  [remarkGfm, { singleTilde: false }],
  remarkCjkFriendly,
  starEmphasis,
  bareAddresses,
  significanceNotes,
  writtenMarkup,
];
/** For a Markdown file, whose lines may have been broken to some width. */
export const REPORT_PLUGINS: Plugins = [
  ...TEXT_PLUGINS,
  remarkMath,
  dollarFormulas,
  inlineBracketFormulas,
  reportTypography,
];
export const ANSWER_PLUGINS: Plugins = [...REPORT_PLUGINS, writtenLines];
export const SOURCE_PLUGINS: Plugins = [...TEXT_PLUGINS, writtenLines];

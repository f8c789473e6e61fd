import type { Options } from 'react-markdown';
import remarkCjkFriendly from 'remark-cjk-friendly';
import remarkGfm from 'remark-gfm';
import remarkMath from 'remark-math';
import { reportTypography } from './report-typography.ts';

export type Plugins = NonNullable<Options['remarkPlugins']>;

// A single tilde is a range, as in "0~20 cm".
export const TEXT_PLUGINS: Plugins = [[remarkGfm, { singleTilde: false }], remarkCjkFriendly];
export const REPORT_PLUGINS: Plugins = [...TEXT_PLUGINS, remarkMath, reportTypography];

import { scholarlyMetadata } from './citation/scholarly-metadata.ts';
import { safeDate } from './dates.ts';
import { compact } from './markup-text.ts';
import { metaContent, metaEntries } from './page-meta.ts';
import type { PageContent } from './records.ts';
import { Markup, named, type Tag } from './tag-scanner.ts';

export const MAX_PAGE_TEXT_CHARS = 60_000;
const MAX_TITLE_CHARS = 500;
const DATE_LABEL_REACH_CHARS = 1_500;
const LABELLED_DATE =
  /(?:^|\s)(?:发布日期|发布时间|日期)\s*[：:]\s*(20\d{2})[-年/.](\d{1,2})[-月/.](\d{1,2})日?(?=\s|$)/;
const UNREAD_ELEMENTS = new Set(['script', 'style', 'svg', 'noscript']);

function readableMarkup({ source, tags }: Markup): string {
  let markup = '';
  let position = 0;
  let unread: Tag | undefined;
  for (const tag of tags) {
    if (!unread && !tag.isClosing && UNREAD_ELEMENTS.has(tag.name) && !tag.attributes.endsWith('/')) {
      unread = tag;
    } else if (unread && tag.isClosing && tag.name === unread.name) {
      markup += `${source.slice(position, unread.start)} `;
      position = tag.end;
      unread = undefined;
    }
  }
  // A script that is never closed reaches to the end of the page.
  return markup + source.slice(position, unread?.name === 'script' ? unread.start : undefined);
}

export function htmlContent(html: string): PageContent {
  const page = new Markup(html);
  const meta = metaEntries(page);
  const text = compact(readableMarkup(page), MAX_PAGE_TEXT_CHARS);
  const labelledDate = LABELLED_DATE.exec(text.slice(0, DATE_LABEL_REACH_CHARS))?.slice(1).join('-');
  const metaDate = metaContent(meta, ['article:published_time', 'datePublished', 'date', 'parsely-pub-date']);
  return {
    title:
      metaContent(meta, ['og:title', 'twitter:title']) ??
      (compact(page.first(named('title'))?.content, MAX_TITLE_CHARS) || undefined),
    description: metaContent(meta, ['description', 'og:description', 'twitter:description']),
    publishedAt: safeDate(metaDate) ?? safeDate(labelledDate),
    citation: scholarlyMetadata(page, meta),
    text,
  };
}

export interface PageBody {
  format: 'html' | 'json' | 'text';
  body: string;
}

export function pageContent({ format, body }: PageBody): PageContent {
  if (format === 'html') return htmlContent(body);
  return { text: compact(format === 'json' ? JSON.stringify(JSON.parse(body)) : body, MAX_PAGE_TEXT_CHARS) };
}

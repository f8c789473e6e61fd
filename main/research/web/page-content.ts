/*
 * Turns the bytes of a response into text and, for HTML, a title, description, date and citation.
 * `pageContent` decodes the body and branches on its format; `htmlContent` scans the tags once and
 * shares that scan between the meta, text and citation steps. No state outlives a call.
 */
import { decodeBody } from './charset.ts';
import { scholarlyMetadata } from './citation/scholarly-metadata.ts';
import { safeDate } from './dates.ts';
import { compact } from './markup-text.ts';
import { metaContent, metaEntries } from './page-meta.ts';
import type { PageContent } from './records.ts';
import { Markup, named, type Tag } from './tag-scanner.ts';

const MAX_PAGE_TEXT_CHARS = 60_000;
const FIRST_READ_TAGS = 10_000;
const MAX_TITLE_CHARS = 500;
const DATE_LABEL_REACH_CHARS = 1_500;
/**
 * The three groups are later joined by hyphens: 2024年1月1日 gives 2024-1-1. White space or the end
 * must follow the date.
 */
const LABELLED_DATE =
  /(?:^|\s)(?:发布日期|发布时间|日期)\s*[：:]\s*(20\d{2})[-年/.](\d{1,2})[-月/.](\d{1,2})日?(?=\s|$)/;
const UNREAD_ELEMENTS = new Set(['script', 'style', 'svg', 'noscript']);

/** The page up to its tag of that index, without the elements that hold no text. */
function readableMarkup({ source, tags }: Markup, tagCount: number): string {
  let markup = '';
  let position = 0;
  let unread: Tag | undefined;
  for (const tag of tags.slice(0, tagCount)) {
    if (!unread && !tag.isClosing && UNREAD_ELEMENTS.has(tag.name) && !tag.attributes.endsWith('/')) {
      unread = tag;
    } else if (unread && tag.isClosing && tag.name === unread.name) {
      // The space keeps the words on either side of the removed element apart.
      markup += `${source.slice(position, unread.start)} `;
      position = tag.end;
      unread = undefined;
    }
  }
  // A script that is never closed reaches to the end of the page.
  const end = tags[tagCount]?.start;
  // An element still open where a partial read stops is cut off whole. At the true end of the page
  // only an open script is; other unclosed elements keep their text.
  return (
    markup + source.slice(position, unread && (end !== undefined || unread.name === 'script') ? unread.start : end)
  );
}

/** Reads only as far into a long page as its text needs. */
function pageText(page: Markup): string {
  // Tries 10,000 tags, then 40,000, then 160,000, until the text is full or the tags run out.
  for (let tagCount = FIRST_READ_TAGS; ; tagCount *= 4) {
    const text = compact(readableMarkup(page, tagCount), MAX_PAGE_TEXT_CHARS);
    if (text.length === MAX_PAGE_TEXT_CHARS || tagCount >= page.tags.length) return text;
  }
}

export function htmlContent(html: string): PageContent {
  const page = new Markup(html);
  const meta = metaEntries(page);
  const text = pageText(page);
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
  contentType: string;
  bytes: Uint8Array;
}

export function pageContent({ format, contentType, bytes }: PageBody): PageContent & { truncated: boolean } {
  const body = decodeBody(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length), contentType);
  const content =
    format === 'html'
      ? htmlContent(body)
      : { text: compact(format === 'json' ? JSON.stringify(JSON.parse(body)) : body, MAX_PAGE_TEXT_CHARS) };
  // A plain body of exactly 60,000 characters fills the text without being truncated, hence the
  // second test.
  return { ...content, truncated: content.text.length === MAX_PAGE_TEXT_CHARS && body.length > MAX_PAGE_TEXT_CHARS };
}

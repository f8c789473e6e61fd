/*
 * Looks up works in Crossref, either one by DOI or a few by query, and reduces each raw record to
 * the same small shape. A request runs from apiUrl through fetchOfficialJson to the `message`
 * member of the answer, then through normalizeWork, and checkedNow wraps the result. The raw
 * answer is treated as unknown data throughout, so fields are picked one at a time instead of
 * being passed on.
 */
import { z } from 'zod';
import { asList, asRecord, asText, isFiniteNumber, isRecord } from '../../../contracts/values.ts';
import {
  apiUrl,
  checkedAtField,
  checkedNow,
  doiInput,
  doiSegment,
  fetchOfficialJson,
  searchInput,
  textField,
} from './official-apis.ts';
import { packTool, textList } from './pack-tool.ts';

const MAX_AUTHORS = 20;

const workSchema = z.object({
  doi: z.string(),
  title: z.string(),
  authors: textList,
  journal: z.string(),
  published: z.string(),
  url: z.string(),
});

/** An organisation has a name only. */
function authorName(author: unknown): string {
  // The trim leaves a lone family name without its leading space, and turns two empty parts into
  // an empty string, which lets the fallback to `name` take over.
  return (
    `${textField(author, 'given', 100)} ${textField(author, 'family', 100)}`.trim() || textField(author, 'name', 200)
  );
}

function normalizeWork(item: unknown): z.output<typeof workSchema> {
  const work = asRecord(item);
  // The date is a list inside a list, whose first entry is used: [[2020, 5]] becomes "2020-5",
  // without zero padding, and [[2020]] becomes "2020".
  const [dateParts] = asList(asRecord(work.published)['date-parts']);
  return {
    doi: textField(work, 'DOI'),
    title: asText(asList(work.title)[0]).slice(0, 1_000),
    authors: asList(work.author).slice(0, MAX_AUTHORS).map(authorName),
    journal: asText(asList(work['container-title'])[0]).slice(0, 500),
    published: asList(dateParts).filter(isFiniteNumber).join('-'),
    url: textField(work, 'URL'),
  };
}

export const tools = [
  packTool({
    name: 'crossref_doi',
    description: '从 Crossref 官方接口读取 DOI 登记元数据；登记信息不证明论文正文或结论。',
    input: doiInput,
    output: { work: workSchema, ...checkedAtField },
    async run({ doi }, context) {
      const { message } = await fetchOfficialJson(context, apiUrl('crossref', `/works/${doiSegment(doi)}`));
      // A lookup has one expected record, so its absence is an error, whereas a search may return
      // an empty list.
      if (!isRecord(message)) throw new Error('Crossref 未返回作品元数据。');
      return checkedNow({ work: normalizeWork(message) });
    },
  }),
  packTool({
    name: 'crossref_search',
    description: '从 Crossref 官方接口检索前 1–5 条公开题录；需再核验相关性和原文。',
    input: searchInput,
    output: { works: z.array(workSchema), ...checkedAtField },
    async run({ query, limit }, context) {
      // `rows` asks the service for the limit, and the slice below holds to it whatever number
      // comes back.
      const { message } = await fetchOfficialJson(context, apiUrl('crossref', '/works', { query, rows: limit }));
      return checkedNow({ works: asList(asRecord(message).items).slice(0, limit).map(normalizeWork) });
    },
  }),
];

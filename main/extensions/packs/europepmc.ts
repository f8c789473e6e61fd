/*
 * Searches Europe PMC for articles and reads single records, giving both in the same shape. The
 * two tools differ in where the answer keeps its records: a search nests a list under
 * `resultList.result`, while a lookup has one record under `result`. Either way normalizeArticle
 * picks the fields and cleans the abstract before checkedNow wraps the result.
 */
import { z } from 'zod';
import { asList, asRecord, isRecord } from '../../../contracts/values.ts';
import {
  apiUrl,
  checkedAtField,
  checkedNow,
  fetchOfficialJson,
  numberField,
  searchInput,
  textField,
} from './official-apis.ts';
import { packTool } from './pack-tool.ts';

const SERVICE_PATH = '/europepmc/webservices/rest';
/** Only a letter or a slash opens a tag: "P < 0.05" is text. */
const MARKUP_TAG = /<\/?[A-Za-z][^<>]*>/g;

const articleSchema = z.object({
  id: z.string(),
  source: z.string(),
  pmid: z.string(),
  doi: z.string(),
  title: z.string(),
  authors: z.string(),
  published: z.string(),
  journal: z.string(),
  openAccess: z.boolean(),
  abstract: z.string(),
});

/**
 * Tags in the abstract turn into spaces so that words on either side don't run together, and the
 * spaces are then collapsed: "<h4>Aim</h4>To test" becomes "Aim To test". The journal has two
 * possible places, and the nested one is used only when the flat one is empty. Open access needs a
 * "Y" or true; anything else counts as closed.
 */
function normalizeArticle(item: unknown): z.output<typeof articleSchema> {
  const article = asRecord(item);
  return {
    id: textField(article, 'id'),
    source: textField(article, 'source'),
    pmid: textField(article, 'pmid'),
    doi: textField(article, 'doi'),
    title: textField(article, 'title', 1_000),
    authors: textField(article, 'authorString', 1_000),
    published: textField(article, 'firstPublicationDate'),
    journal: textField(article, 'journalTitle') || textField(asRecord(article.journalInfo).journal, 'title'),
    openAccess: article.isOpenAccess === 'Y' || article.isOpenAccess === true,
    abstract: textField(article, 'abstractText', 10_000).replace(MARKUP_TAG, ' ').replace(/\s+/g, ' ').trim(),
  };
}

export const tools = [
  packTool({
    name: 'europepmc_search',
    description: '从 Europe PMC 官方接口检索前 1–5 条生物医学文献题录，返回来源和开放获取状态。',
    input: searchInput,
    output: { hitCount: z.number(), articles: z.array(articleSchema), ...checkedAtField },
    async run({ query, limit }, context) {
      const url = apiUrl('europepmc', `${SERVICE_PATH}/search`, { query, format: 'json', pageSize: limit });
      const answer = await fetchOfficialJson(context, url);
      // The service is asked for `limit` records, and the slice keeps the answer within it
      // regardless.
      const articles = asList(asRecord(answer.resultList).result).slice(0, limit).map(normalizeArticle);
      return checkedNow({ hitCount: numberField(answer, 'hitCount'), articles });
    },
  }),
  packTool({
    name: 'europepmc_article',
    description: '从 Europe PMC 官方接口读取指定文献记录的摘要、标识符和开放获取状态；不保证全文可读。',
    input: { source: z.string().regex(/^[A-Z]{3}$/), id: z.string().regex(/^[A-Za-z0-9-]{1,40}$/) },
    output: { article: articleSchema, ...checkedAtField },
    async run({ source, id }, context) {
      // Both values go into the path unescaped. The input patterns make that possible, since they
      // admit only letters, digits and hyphens; loosening them would call for encoding here.
      const url = apiUrl('europepmc', `${SERVICE_PATH}/article/${source}/${id}`, {
        format: 'json',
        resultType: 'core',
      });
      const { result } = await fetchOfficialJson(context, url);
      if (!isRecord(result)) throw new Error('Europe PMC 未返回文献记录。');
      return checkedNow({ article: normalizeArticle(result) });
    },
  }),
];

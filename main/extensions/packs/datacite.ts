/*
 * Reads dataset registrations from DataCite, one by DOI or a few by query, and returns them in one
 * flat shape. Both tools take the `data` member of the answer, a single record for a lookup and a
 * list for a search, and pass each record through normalizeDataset. That function is the one place
 * that knows how the service nests its fields, so a change in the output has to be made there and
 * in datasetSchema together.
 */
import { z } from 'zod';
import { asList, asRecord, isRecord } from '../../../contracts/values.ts';
import {
  apiUrl,
  checkedAtField,
  checkedNow,
  doiInput,
  doiSegment,
  fetchOfficialJson,
  numberField,
  searchInput,
  textField,
} from './official-apis.ts';
import { packTool, textList } from './pack-tool.ts';

const MAX_CREATORS = 20;

const datasetSchema = z.object({
  doi: z.string(),
  title: z.string(),
  creators: textList,
  publisher: z.string(),
  year: z.number(),
  resourceType: z.string(),
  url: z.string(),
  state: z.string(),
});

function normalizeDataset(item: unknown): z.output<typeof datasetSchema> {
  // The descriptive fields sit one level down, under `attributes`, and not on the record itself.
  const attributes = asRecord(asRecord(item).attributes);
  return {
    doi: textField(attributes, 'doi'),
    title: textField(asList(attributes.titles)[0], 'title', 1_000),
    creators: asList(attributes.creators)
      .slice(0, MAX_CREATORS)
      .map((creator) => textField(creator, 'name', 200)),
    publisher: textField(attributes, 'publisher'),
    year: numberField(attributes, 'publicationYear'),
    resourceType: textField(attributes.types, 'resourceTypeGeneral'),
    url: textField(attributes, 'url', 1_000),
    state: textField(attributes, 'state'),
  };
}

export const tools = [
  packTool({
    name: 'datacite_doi',
    description: '读取 DataCite 官方接口登记的数据 DOI 元数据；登记记录不证明数据质量或文件可下载。',
    input: doiInput,
    output: { dataset: datasetSchema, ...checkedAtField },
    async run({ doi }, context) {
      const { data } = await fetchOfficialJson(context, apiUrl('datacite', `/dois/${doiSegment(doi)}`));
      // A lookup without a record fails, so that the caller doesn't get a dataset made of blanks.
      if (!isRecord(data)) throw new Error('DataCite 未返回 DOI 元数据。');
      return checkedNow({ dataset: normalizeDataset(data) });
    },
  }),
  packTool({
    name: 'datacite_search',
    description: '检索 DataCite 官方接口前 1–5 条公开数据 DOI 登记记录。',
    input: searchInput,
    output: { datasets: z.array(datasetSchema), ...checkedAtField },
    async run({ query, limit }, context) {
      // The brackets belong to the parameter's name, hence the quoted key. The slice below applies
      // the limit again to what arrives.
      const { data } = await fetchOfficialJson(context, apiUrl('datacite', '/dois', { query, 'page[size]': limit }));
      return checkedNow({ datasets: asList(data).slice(0, limit).map(normalizeDataset) });
    },
  }),
];

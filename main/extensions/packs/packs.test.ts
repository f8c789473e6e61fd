/*
 * Runs the pack tools by name and checks what their output schemas let through, with the network
 * replaced by a table of prepared answers. For online tools this also tests the exact address,
 * since an unlisted one gives 404. Results are compared with toMatchObject, so a row names only
 * the fields it cares about, though an array has to match in length. The last table holds inputs
 * that a tool must refuse.
 */
import { describe, expect, test } from 'vitest';
import type { JsonObject } from '../../../contracts/values.ts';
import { tools as crossref } from './crossref.ts';
import { parseCsv } from './csv.ts';
import { tools as data } from './data.ts';
import { tools as datacite } from './datacite.ts';
import { tools as developer } from './developer.ts';
import { tools as europepmc } from './europepmc.ts';
import { tools as geospatial } from './geospatial.ts';
import { tools as github } from './github.ts';
import { tools as release } from './release.ts';
import { tools as research } from './research.ts';
import { tools as writing } from './writing.ts';

const tools = [research, data, developer, writing, geospatial, release, github, crossref, europepmc, datacite].flat();

/** `answers` holds the interfaces' answers by address; any other address gives 404. */
async function run(name: string, args: JsonObject, answers: JsonObject = {}) {
  const tool = tools.find((listed) => listed.name === name);
  const fetch: typeof globalThis.fetch = async (url) => {
    // A plain string instead of a URL object gets 404 as well. An empty object still counts as an
    // answer, because it is truthy.
    const answer = url instanceof URL && answers[url.href];
    return answer ? Response.json(answer) : new Response(null, { status: 404 });
  };
  // The output schema is applied here because packTool's run doesn't do it. An unknown tool name
  // gives undefined, which fails the matching and the refusing tests alike.
  return tool?.output.parse(await tool.run(args, { fetch }));
}

describe('local tools', () => {
  // Twenty-five nested arrays, the same on both sides: compare_json has to report truncated with
  // equal false, not claim equality.
  const deep = `${'['.repeat(25)}${']'.repeat(25)}`;
  const point = (coordinates: number[]) => ({ type: 'Point', coordinates });
  // The collection counts once under its own type while its inner points still make up the bbox,
  // and the empty feature counts as 缺失.
  const features = [{ geometry: { type: 'GeometryCollection', geometries: [point([110, 32]), point([112, 30])] } }, {}];

  // JavaScript puts keys that look like integers first, so "2" precedes "b", and compare_json has
  // to tell -0 from 0. In the first CSV row the line of blanks isn't counted, x is neither missing
  // nor numeric, and 1 and 3e0 give the mean 2. The 5,001 lines of the next one are a header and
  // 5,000 rows, just at the limit.
  test.each<[string, JsonObject, JsonObject]>([
    [
      'extract_identifiers',
      { text: '10.1000/AB (10.1000/ab). 10.1002/(x);2-a;10.1003/c PMID：12345 pmid 12345678901 arXiv:2401.01234v2' },
      { doi: ['10.1000/ab', '10.1002/(x);2-a', '10.1003/c'], pmid: ['12345'], arxiv: ['2401.01234v2'] },
    ],
    [
      'deduplicate_sources',
      { urls: ['https://A.cn/x/?utm_s=1&q=2#top', 'https://a.cn/x?q=3', 'https://a.cn:443/x?q=2'] },
      { duplicateGroups: [['https://A.cn/x/?utm_s=1&q=2#top', 'https://a.cn:443/x?q=2']] },
    ],
    [
      'profile_csv',
      { csv: '\uFEFFpH,\r\n1,a\n,a\nx,a\n , \n3e0,a' },
      {
        rows: 4,
        columns: [
          { name: 'pH', missing: 1, numeric: 2, minimum: 1, maximum: 3, mean: 2 },
          { name: '第 2 列', mean: null },
        ],
      },
    ],
    ['profile_csv', { csv: '1\n'.repeat(5_001) }, { rows: 5_000 }],
    ['inspect_json', { json: '{"b":1,"a":1,"2":1}' }, { type: 'object', keys: ['2', 'b', 'a'], length: null }],
    [
      'summarize_geojson',
      { geojson: JSON.stringify({ type: 'FeatureCollection', features }) },
      { features: 2, geometryTypes: { GeometryCollection: 1, 缺失: 1 }, bbox: [110, 30, 112, 32], issues: [] },
    ],
    [
      'summarize_geojson',
      { geojson: '{"type":"Point"}' },
      { bbox: null, issues: ['不是 FeatureCollection 或 Feature。'] },
    ],
    ['sha256_text', { text: '土' }, { bytes: 3, sha256: expect.stringMatching(/^[\da-f]{64}$/) }],
    [
      'compare_json',
      { left: '{"a/b":[0],"c":{}}', right: '{"a/b":[-0,1],"c":[]}' },
      { differences: ['/a~1b/0', '/a~1b/1', '/c'] },
    ],
    ['compare_json', { left: deep, right: deep }, { equal: false, truncated: true, differences: [] }],
    [
      'outline_markdown',
      { markdown: '# A #\n```\n## 代码\n~~~\n### a' },
      { issues: ['第 5 行标题从 1 级跳到 3 级。', '第 5 行与第 1 行的标题重复：a'] },
    ],
    [
      'audit_markdown_links',
      { markdown: '[a](https://a.cn) ![b](https://b.cn)\n[c](https://a.cn) [d](d.md)' },
      { links: [{ line: 1 }, { label: 'c', line: 2 }], repeatedUrls: ['https://a.cn'] },
    ],
    [
      'validate_coordinates',
      {
        points: [
          [110, 30],
          [30, 110],
        ],
      },
      { valid: 1, invalidIndexes: [1], bounds: [110, 30, 110, 30] },
    ],
    ['distance_between_points', { from: [110, 30], to: [110, 31] }, { kilometers: expect.closeTo(111.195, 2) }],
    [
      'verify_deliverables',
      { expected: ['./out/a.docx'], actual: ['out\\a.docx', 'out/a.docx', 'b'] },
      { complete: true, unexpected: ['b'], duplicateActual: ['out/a.docx'] },
    ],
  ])('%s, case %#', async (name, args, result) => expect(await run(name, args)).toMatchObject(result));

  // A pre-release is below its release, more identifiers win after an equal start, numbers compare
  // by value and rank below words, the core outweighs the pre-release, and build metadata doesn't
  // count.
  test.each([
    ['1.0.0-alpha', '1.0.0', -1],
    ['1.0.0-alpha.1', '1.0.0-alpha', 1],
    ['1.0.0-2', '1.0.0-10', -1],
    ['1.0.0-a', '1.0.0-9', 1],
    ['1.10.0-a', '1.9.0', 1],
    ['1.0.0+a', '1.0.0+b', 0],
  ])('version %s against %s', async (left, right, order) => {
    expect(await run('compare_versions', { left, right })).toMatchObject({ order });
  });

  test('quoted cells keep their commas, quotes and line breaks', () => {
    // A quote inside an unquoted cell is plain text, and text after a closing quote joins the
    // cell. The final line break ends the last row without starting another, while the blank line
    // is a row with one empty cell.
    expect(parseCsv('a"b,"x ""y"",\nz"!\n\n')).toEqual([['a"b', 'x "y",\nz!'], ['']]);
  });
});

describe('online tools', () => {
  const repository = { owner: 'soil', repo: 'lab' };
  const repo = 'https://api.github.com/repos/soil/lab';
  const pmc = 'https://www.ebi.ac.uk/europepmc/webservices/rest';
  const work = {
    title: ['N'],
    author: [{ given: 'Li', family: 'Wei' }, { name: 'FAO' }],
    published: { 'date-parts': [[2020, 3]] },
  };
  // The bare "<" and ">" must survive while the h4 tags go, so cutting everything between angle
  // brackets would fail.
  const article = {
    abstractText: '<h4>Yield</h4>\nP < 0.05, n > 3',
    journalInfo: { journal: { title: 'Soil' } },
    isOpenAccess: 'Y',
  };
  const dataset = { attributes: { titles: [{ title: 'SOC' }], creators: [{ name: 'Li' }], publicationYear: '2021' } };

  // Issues are requested 15 at a time for a default limit of 5, and the pull request and the null
  // in the answer are dropped. A repository that answers while its release gives 404 means "no
  // release", not an error. The Crossref limit of 1 has to hold though two works arrive.
  test.each<[string, JsonObject, string, unknown, JsonObject]>([
    [
      'github_repository',
      repository,
      repo,
      { full_name: 'soil/lab', stargazers_count: 3 },
      { name: 'soil/lab', stars: 3, forks: 0 },
    ],
    ['github_latest_release', repository, repo, {}, { found: false, tag: '', assets: [] }],
    [
      'github_repository_file',
      { ...repository, filePath: 'a b/c.md', ref: 'v1' },
      `${repo}/contents/a%20b/c.md?ref=v1`,
      { type: 'file', encoding: 'base64', size: 3, content: '5Z\nyf' },
      { content: '土' },
    ],
    [
      'github_issues',
      repository,
      `${repo}/issues?state=all&sort=updated&per_page=15`,
      [{ number: 1, pull_request: {} }, null, { number: 2 }],
      { issues: [{ number: 2 }] },
    ],
    [
      'github_pull_requests',
      repository,
      `${repo}/pulls?state=all&sort=updated&per_page=5`,
      [{ draft: true }],
      { pullRequests: [{ draft: true }] },
    ],
    [
      'crossref_doi',
      { doi: '10.1000/a' },
      'https://api.crossref.org/works/10.1000%2Fa',
      { message: work },
      { work: { title: 'N', authors: ['Li Wei', 'FAO'], published: '2020-3' } },
    ],
    [
      'crossref_search',
      { query: 'a b', limit: 1 },
      'https://api.crossref.org/works?query=a+b&rows=1',
      { message: { items: [work, work] } },
      { works: [{}] },
    ],
    [
      'europepmc_search',
      { query: 'ab' },
      `${pmc}/search?query=ab&format=json&pageSize=5`,
      { hitCount: 7 },
      { hitCount: 7, articles: [] },
    ],
    [
      'europepmc_article',
      { source: 'MED', id: '1' },
      `${pmc}/article/MED/1?format=json&resultType=core`,
      { result: article },
      { article: { abstract: 'Yield P < 0.05, n > 3', journal: 'Soil', openAccess: true } },
    ],
    [
      'datacite_doi',
      { doi: '10.1000/a' },
      'https://api.datacite.org/dois/10.1000%2Fa',
      { data: dataset },
      { dataset: { title: 'SOC', year: 2021 } },
    ],
    [
      'datacite_search',
      { query: 'ab' },
      'https://api.datacite.org/dois?query=ab&page%5Bsize%5D=5',
      { data: [dataset] },
      { datasets: [{ creators: ['Li'] }] },
    ],
  ])('%s', async (name, args, address, answer, result) => {
    expect(await run(name, args, { [address]: answer })).toMatchObject(result);
  });

  test('an answer above the limit fails, though it declares no length', async () => {
    // The JSON is 1,000,008 bytes, a million letters plus {"a":""}, so the count in
    // readBoundedBody must catch it.
    await expect(run('github_repository', repository, { [repo]: { a: 'x'.repeat(1e6) } })).rejects.toThrow('超过 1 MB');
  });
});

// Coordinates are longitude first, so [0, 91] fails on its latitude. The 5,002 CSV lines are a
// header and 5,001 rows, one too many. When the repository itself is gone, the 404 has to surface,
// unlike that of a missing release.
test.each<[string, JsonObject, string]>([
  ['profile_csv', { csv: '1\n'.repeat(5_002) }, 'CSV 超过 5000 行上限。'],
  ['profile_csv', { csv: '"a' }, 'CSV 引号未闭合。'],
  ['distance_between_points', { from: [0, 91], to: [0, 0] }, '经纬度超出范围。'],
  ['compare_versions', { left: '01.0.0', right: '1.0.0' }, '版本号应为'],
  ['github_repository', { owner: 'a', repo: '..' }, '仓库所有者或名称格式无效。'],
  ['github_latest_release', { owner: 'a', repo: 'gone' }, '公开接口返回 HTTP 404。'],
  ['github_repository_file', { owner: 'a', repo: 'b', filePath: 'x/../y' }, '文件路径必须是仓库内的相对路径。'],
  ['github_repository_file', { owner: 'a', repo: 'b', filePath: 'x', ref: 'a..b' }, '版本引用格式无效。'],
  ['crossref_doi', { doi: '10.1000/a b' }, 'DOI 格式无效。'],
])('%s refuses, case %#', (name, args, refusal) => expect(run(name, args)).rejects.toThrow(refusal));

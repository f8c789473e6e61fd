/*
 * Reads public facts about GitHub repositories: the profile, the latest release, one text file,
 * issues and pull requests. Every address is built by repositoryUrl, which checks the owner and
 * the name before they enter a path; contentsUrl adds its own checks for the file path and the
 * ref. The answers are then narrowed to the declared output fields, with normalizeIssue serving
 * both issues and pull requests. Errors from a request reach the caller, except for the 404 that
 * latestRelease interprets.
 */
import { z } from 'zod';
import { asList, type JsonObject } from '../../../contracts/values.ts';
import {
  apiUrl,
  checkedAtField,
  checkedNow,
  fetchOfficialArray,
  fetchOfficialJson,
  HttpStatusError,
  numberField,
  resultLimit,
  textField,
} from './official-apis.ts';
import { boundedText, type PackContext, packTool, textList } from './pack-tool.ts';

const MAX_ASSETS = 30;
const MAX_FILE_BYTES = 100_000;
const MAX_ISSUES_PER_PAGE = 20;
/**
 * The state "all" brings in closed entries as well, so the lists show recent activity and not just
 * open work.
 */
const LATEST_FIRST = { state: 'all', sort: 'updated' };

interface Repository {
  owner: string;
  repo: string;
}

/**
 * These bounds limit the length only; the permitted characters are checked in repositoryUrl.
 */
const repositoryInput = { owner: boundedText(1, 39), repo: boundedText(1, 100) };
const issueSchema = z.object({
  number: z.number(),
  title: z.string(),
  url: z.string(),
  state: z.string(),
  updatedAt: z.string(),
});

function repositoryUrl({ owner, repo }: Repository, suffix = '', query?: Record<string, string | number>): URL {
  // The owner has to start with a letter or digit. The lookahead refuses "." and ".." as a
  // repository name, because a URL would resolve them as path steps and lead to another endpoint;
  // names such as ".github" still pass.
  if (!/^[A-Za-z0-9][A-Za-z0-9-]{0,38}$/.test(owner) || !/^(?!\.\.?$)[\w.-]{1,100}$/.test(repo)) {
    throw new Error('仓库所有者或名称格式无效。');
  }
  return apiUrl('github', `/repos/${owner}/${repo}${suffix}`, query);
}

function contentsUrl(repository: Repository, filePath: string, ref?: string): URL {
  const segments = filePath.split('/');
  // The first half of the pattern matches an empty segment, "." and "..", so "/a", "a//b" and
  // "a/../b" are all refused.
  if (segments.some((segment) => /^\.{0,2}$|[\\\0]/.test(segment))) throw new Error('文件路径必须是仓库内的相对路径。');
  if (ref && (!/^[\w./-]+$/.test(ref) || ref.includes('..'))) throw new Error('版本引用格式无效。');
  // Each segment is encoded by itself to keep the slashes between them: "docs/a b.md" becomes
  // "docs/a%20b.md". Without a ref the parameter is left out.
  return repositoryUrl(repository, `/contents/${segments.map(encodeURIComponent).join('/')}`, ref ? { ref } : {});
}

function normalizeIssue(issue: JsonObject): z.output<typeof issueSchema> {
  return {
    number: numberField(issue, 'number'),
    title: textField(issue, 'title'),
    url: textField(issue, 'html_url'),
    state: textField(issue, 'state'),
    updatedAt: textField(issue, 'updated_at'),
  };
}

/**
 * Resolves to undefined when the repository exists but has no release to show. Any other failure
 * is thrown.
 */
async function latestRelease(context: PackContext, repository: Repository): Promise<JsonObject | undefined> {
  try {
    return await fetchOfficialJson(context, repositoryUrl(repository, '/releases/latest'));
  } catch (error) {
    // Only a 404 can mean "no release". A failure with another status, or one without a status,
    // says nothing about releases and is passed on.
    if (!(error instanceof HttpStatusError && error.status === 404)) throw error;
    // The same status answers for a repository that doesn't exist.
    await fetchOfficialJson(context, repositoryUrl(repository));
    // Reached only if the request for the repository itself succeeded; a missing repository has
    // already thrown there.
    return undefined;
  }
}

export const tools = [
  packTool({
    name: 'github_repository',
    description: '从 GitHub 官方公开接口读取仓库概况；不会访问私有仓库或提交更改。',
    input: repositoryInput,
    output: {
      name: z.string(),
      description: z.string(),
      url: z.string(),
      defaultBranch: z.string(),
      stars: z.number(),
      forks: z.number(),
      openIssues: z.number(),
      archived: z.boolean(),
      updatedAt: z.string(),
      ...checkedAtField,
    },
    async run(repository, context) {
      const answer = await fetchOfficialJson(context, repositoryUrl(repository));
      // This check needs the answer, so it follows the request, and nothing from a private
      // repository is returned.
      if (answer.private === true) throw new Error('只允许公开仓库。');
      return checkedNow({
        name: textField(answer, 'full_name'),
        description: textField(answer, 'description', 2_000),
        url: textField(answer, 'html_url'),
        defaultBranch: textField(answer, 'default_branch'),
        stars: numberField(answer, 'stargazers_count'),
        forks: numberField(answer, 'forks_count'),
        openIssues: numberField(answer, 'open_issues_count'),
        archived: answer.archived === true,
        updatedAt: textField(answer, 'updated_at'),
      });
    },
  }),
  packTool({
    name: 'github_latest_release',
    description: '从 GitHub 官方公开接口读取仓库最近正式发布版本；无发布时报告未找到。',
    input: repositoryInput,
    output: {
      found: z.boolean(),
      tag: z.string(),
      title: z.string(),
      url: z.string(),
      publishedAt: z.string(),
      assets: textList,
      ...checkedAtField,
    },
    async run(repository, context) {
      const release = await latestRelease(context, repository);
      // `found` is what tells a repository without releases from a release whose fields are blank.
      return checkedNow({
        found: release !== undefined,
        tag: textField(release, 'tag_name'),
        title: textField(release, 'name'),
        url: textField(release, 'html_url'),
        publishedAt: textField(release, 'published_at'),
        assets: asList(release?.assets)
          .slice(0, MAX_ASSETS)
          .map((asset) => textField(asset, 'name')),
      });
    },
  }),
  packTool({
    name: 'github_repository_file',
    description: '读取公开仓库中不超过 100 KB 的指定文本文件，用于实际核对开源项目实现；不执行文件内容。',
    input: { ...repositoryInput, filePath: boundedText(1, 500), ref: z.string().max(100).optional() },
    output: { path: z.string(), content: z.string(), sha: z.string(), url: z.string(), ...checkedAtField },
    // The rest pattern gathers owner and repo into the object that the URL builders expect.
    async run({ filePath, ref, ...repository }, context) {
      const file = await fetchOfficialJson(context, contentsUrl(repository, filePath, ref));
      // The size test is written as a negated "at most" because a missing size becomes NaN. NaN
      // fails every comparison, so it is refused here, while a plain "greater than" would let it
      // through.
      if (file.type !== 'file' || file.encoding !== 'base64' || !(Number(file.size) <= MAX_FILE_BYTES)) {
        throw new Error('只能读取不超过 100 KB 的仓库文本文件。');
      }
      // 100,000 bytes take 133,336 characters in base64, so the bound of 200,000 leaves room for
      // the line breaks that are stripped before decoding.
      const content = Buffer.from(textField(file, 'content', 200_000).replace(/\s/g, ''), 'base64').toString();
      // A NUL character is taken as the sign of a binary file. It can be looked for only after
      // decoding.
      if (content.includes('\0')) throw new Error('此文件不是文本文件。');
      return checkedNow({
        path: textField(file, 'path'),
        content,
        sha: textField(file, 'sha'),
        url: textField(file, 'html_url'),
      });
    },
  }),
  packTool({
    name: 'github_issues',
    description: '读取公开仓库最近更新的 1–5 条议题；仅查看，不创建或评论。',
    input: { ...repositoryInput, limit: resultLimit },
    output: { issues: z.array(issueSchema), ...checkedAtField },
    async run({ limit, ...repository }, context) {
      // The list holds pull requests too, so more is asked for than is needed.
      const query = { ...LATEST_FIRST, per_page: Math.min(MAX_ISSUES_PER_PAGE, 3 * limit) };
      // A limit of 4 asks for 12 entries.
      const listed = await fetchOfficialArray(context, repositoryUrl(repository, '/issues', query));
      // GitHub marks a pull request in this list by the presence of the `pull_request` member, so
      // the test looks for the key and not for its value.
      const issues = listed.filter((issue) => !('pull_request' in issue));
      // The cut comes after the filter, or pull requests would use up places. Fewer issues than
      // the limit come back when the fetched page holds fewer.
      return checkedNow({ issues: issues.slice(0, limit).map(normalizeIssue) });
    },
  }),
  packTool({
    name: 'github_pull_requests',
    description: '读取公开仓库最近更新的 1–5 条拉取请求；仅查看，不修改代码。',
    input: { ...repositoryInput, limit: resultLimit },
    output: { pullRequests: z.array(issueSchema.extend({ draft: z.boolean() })), ...checkedAtField },
    async run({ limit, ...repository }, context) {
      // This endpoint lists pull requests alone, so asking for exactly the limit is enough.
      const url = repositoryUrl(repository, '/pulls', { ...LATEST_FIRST, per_page: limit });
      const listed = (await fetchOfficialArray(context, url)).slice(0, limit);
      return checkedNow({
        pullRequests: listed.map((pull) => ({ ...normalizeIssue(pull), draft: pull.draft === true })),
      });
    },
  }),
];

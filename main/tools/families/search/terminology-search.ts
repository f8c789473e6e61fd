/*
 * Checks a term against the AGROVOC vocabulary through a service that the host may not have
 * enabled. The arguments are brought into range, the service is asked, and its records go back as
 * JSON beside a short detail for the user. A source that failed is reported in that detail, not as
 * a failed result.
 */
import { shownText } from '../../activity-card.ts';
import { stringArgument } from '../../arguments.ts';
import { defineTool, requireService } from '../../define-tool.ts';
import { choice, integer, objectSchema, text } from '../../schema.ts';
import { boundedArgument } from './search-arguments.ts';

const LIMIT_BOUNDS = { minimum: 1, maximum: 12 };
const DEFAULT_LIMIT = 6;

export const terminologySearch = defineTool({
  name: 'terminology_search',
  description: '在联合国粮农组织（FAO）的 AGROVOC 农业词表中核对术语，确认中英文首选标签、同义词和概念 URI。',
  parameters: objectSchema(
    {
      query: text('需要核对的农业、土壤、地理信息或自然资源术语'),
      language: choice(['zh', 'en'], '检索语言，默认 zh'),
      limit: integer('返回概念数，默认 6', LIMIT_BOUNDS),
    },
    ['query'],
  ),
  card: (args) => ({ label: '核对权威专业术语', kind: 'verify', detail: `术语：${shownText(args.query)}` }),
  async run(args, { services }) {
    const search = requireService(services.terminologySearch, '当前运行环境未启用 AGROVOC 术语服务。');
    // A language other than `en` counts as `zh`, and a missing limit becomes 6. The query and
    // language in the output are those the service returns.
    const { query, language, records, source } = await search(
      {
        query: stringArgument(args, 'query'),
        language: args.language === 'en' ? 'en' : 'zh',
        limit: boundedArgument(args, 'limit', LIMIT_BOUNDS) ?? DEFAULT_LIMIT,
      },
      (progress) => services.reportRetrievalProgress?.(progress, 'terminology'),
    );
    // `||` also replaces an empty error text, so a failed source always gives a reason: `HTTP
    // 503`, or the words for an unknown error.
    const trouble = source.ok ? '' : `；服务异常：${source.error || '未知错误'}`;
    return {
      output: JSON.stringify({ query, language, records, source, notice: '首选标签和概念 URI 来自 FAO AGROVOC。' }),
      label: '完成权威术语核对',
      detail: `AGROVOC 返回 ${records.length} 个概念${trouble}。`,
      kind: 'verify',
    };
  },
});

import type { BuiltinMcpPack } from '../../../contracts/extensions.ts';

/** In the order of every listing. */
export const BUILTIN_MCP_PACKS: readonly BuiltinMcpPack[] = [
  {
    id: 'research',
    name: '本地文献核验工具',
    description: '从文字中提取 DOI、PMID 和 arXiv 编号，并去重网页来源；不联网、不替代原页核实。',
    toolNames: ['extract_identifiers', 'deduplicate_sources'],
  },
  {
    id: 'data',
    name: '本地数据检查工具',
    description: '离线检查 CSV 缺失值与数值范围、JSON 结构和 GeoJSON 坐标范围。',
    toolNames: ['profile_csv', 'inspect_json', 'summarize_geojson'],
  },
  {
    id: 'developer',
    name: '本地开发核对工具',
    description: '计算文字 SHA-256 摘要，并比较 JSON 差异路径。',
    toolNames: ['sha256_text', 'compare_json'],
  },
  {
    id: 'writing',
    name: '文稿结构检查',
    description: '检查 Markdown 标题层级、抽取链接并识别重复链接；只处理提供的文字。',
    toolNames: ['outline_markdown', 'audit_markdown_links'],
  },
  {
    id: 'geospatial',
    name: '地理坐标工具',
    description: '验证经纬度范围并计算两点球面距离；不读取位置或访问地图服务。',
    toolNames: ['validate_coordinates', 'distance_between_points'],
  },
  {
    id: 'release',
    name: '交付清单核对',
    description: '对比预期与实际交付物，并比较规范版本号；不会写入或发布文件。',
    toolNames: ['verify_deliverables', 'compare_versions'],
  },
  {
    id: 'workspace',
    name: '工作区知识检索',
    description: '在绑定的工作区内搜索文档、查看结构并按行读取；支持现有文档解析器可处理的格式。',
    toolNames: [
      'list_workspace',
      'read_workspace_text',
      'search_workspace_text',
      'search_workspace_documents',
      'outline_workspace_document',
      'read_workspace_lines',
    ],
  },
  {
    id: 'git',
    name: '代码版本检查',
    description: '读取启用时绑定的工作区 Git 状态和近期提交；不修改暂存区、分支或文件。',
    toolNames: ['git_status', 'git_log'],
  },
  {
    id: 'github',
    name: '公开代码仓库',
    description: '在线读取 GitHub 公开仓库、文件、议题、拉取请求与最近发布版本；不需要账号，不访问私有仓库。',
    toolNames: [
      'github_repository',
      'github_latest_release',
      'github_repository_file',
      'github_issues',
      'github_pull_requests',
    ],
    online: true,
  },
  {
    id: 'crossref',
    name: '学术元数据检索',
    description: '在线读取 Crossref DOI 原始元数据并检索公开题录；题录不等于论文全文核验。',
    toolNames: ['crossref_doi', 'crossref_search'],
    online: true,
  },
  {
    id: 'europepmc',
    name: '生物医学文献',
    description: '在线检索 Europe PMC 文献，并读取指定记录的摘要和开放获取状态。',
    toolNames: ['europepmc_search', 'europepmc_article'],
    online: true,
  },
  {
    id: 'datacite',
    name: '科研数据集检索',
    description: '在线读取 DataCite 数据 DOI 登记元数据并检索公开数据集；不下载数据文件。',
    toolNames: ['datacite_doi', 'datacite_search'],
    online: true,
  },
];

// Which tools a request calls for. All tests are substring tests on normalised, lower-case text.

import type { BuiltInToolName } from './tool-names.ts';

/** What is known of a turn when its tools are chosen. */
export interface RoutingFacts {
  /**
   * Must arrive in lower case: the patterns have no `i` flag, so "PDF" would not match.
   */
  text: string;
  /**
   * Tested for geospatial words alone; it can make a turn geospatial but does not match any other
   * vocabulary.
   */
  profile: string;
  hasSkills: boolean;
  hasAttachments: boolean;
  hasTaskControl: boolean;
  needsEvidence: boolean;
}

interface CapabilityPack {
  tools: BuiltInToolName[];
  /**
   * `chosen` holds the tool names picked before this pack is tried. `gis-core` is the one pack
   * that reads it.
   */
  applies(facts: RoutingFacts, chosen: ReadonlySet<string>): boolean;
}

/**
 * The patterns match inside longer words: "latest" matches `code` through "test", so a short new
 * word can switch on a pack in unrelated requests. One text may match several vocabularies and so
 * bring in several packs. Keep the `g` flag off: it would make `test` remember its position
 * between calls and miss matches.
 */
const VOCABULARIES = {
  reach:
    /agent.?reach|小红书|bilibili|哔哩哔哩|b站|v2ex|reddit|twitter|instagram|facebook|linkedin|雪球|小宇宙|exa搜索/,
  plan: /计划|目标|步骤|进度|plan|goal|milestone/,
  attachment: /附件|上传|pdf|docx|xlsx|pptx|图片|影像|文档|表格|attachment|document|spreadsheet/,
  documentReading: /技能|skill|大文件|分段读取|ocr|扫描件|图片文字/,
  research: /论文|文献|引用|综述|研究进展|期刊|作者|学者|publication|literature|citation|doi/,
  web: /网页|官网|新闻|最新|实时|政策|公告|网站|web|website|news|current|https?:\/\//,
  browser: /浏览器|动态页面|登录后|分页|点击|筛选|browser|dynamic page/,
  analysis:
    /统计|分析数据|回归|方差|anova|显著性|实验设计|随机区组|rcbd|养分平衡|氮磷钾|设计.{0,12}试验|试验设计|相关性|相关分析|施肥量|statistics|regression/,
  geo: /gis|地理|空间|矢量|geojson|shp|投影|缓冲区|叠加|分区统计|遥感|栅格|geotiff|tif|dem|坡度|ndvi|适宜性/,
  geoProfile: /地理信息|国土空间|自然资源/,
  vector: /矢量|geojson|shp|投影|缓冲|叠加|点.*面|vector|polygon/,
  raster: /栅格|遥感|geotiff|tif|dem|坡度|ndvi|raster|terrain/,
  suitability: /农业.*适宜|适宜性|农业区|suitability|agricultural region/,
  code: /代码|编程|终端|命令|脚本|构建|编译|测试|git|diff|提交|仓库|bug|修复|code|terminal|command|build|test|repository/,
  write:
    /创建|生成|写入|修改|编辑|实现|优化|修复|保存|导出|制作|撰写|存成|存为|写到|写进|create|write|edit|implement|optimise|optimize|fix|export/,
  document: /报告|文档|word|docx|report/,
  workbook: /工作簿|电子表格|excel|xlsx|workbook/,
  presentation: /ppt|pptx|幻灯片|演示文稿|汇报|presentation|slide/,
  figure: /科研图|图表|绘图|柱状图|条形图|折线图|散点图|figure|plot|chart/,
  poster: /海报|poster/,
  automation: /自动化|定时|计划任务|提醒|automation|schedule|cron/,
  collaboration: /并行|协作|子任务|多智能体|多代理|delegate|subtask|multi-agent|parallel/,
};

/**
 * Derived from the table, so a misspelled vocabulary name in a pack does not compile.
 */
type Vocabulary = keyof typeof VOCABULARIES;

const mentions = (facts: RoutingFacts, vocabulary: Vocabulary) => VOCABULARIES[vocabulary].test(facts.text);
/**
 * The profile can stand in for the text. "raster" alone is not in `geo`, but with a profile that
 * names 自然资源 the turn counts as geospatial.
 */
const isGeospatial = (facts: RoutingFacts) => mentions(facts, 'geo') || VOCABULARIES.geoProfile.test(facts.profile);

function keywordPack(vocabulary: Vocabulary, tools: BuiltInToolName[]): CapabilityPack {
  return { tools, applies: (facts) => mentions(facts, vocabulary) };
}

/**
 * Needs both conditions, because words such as "vector" or "polygon" also occur in requests that
 * have nothing to do with maps.
 */
function geospatialPack(vocabulary: Vocabulary, tools: BuiltInToolName[]): CapabilityPack {
  return { tools, applies: (facts) => isGeospatial(facts) && mentions(facts, vocabulary) };
}

/**
 * Kept apart from the main table so that `SPECIFIC_GIS_TOOLS` can be derived from it; a pack added
 * here is taken into account by `gis-core` without further change.
 */
const SPECIFIC_GIS_PACKS = {
  'gis-vector': geospatialPack('vector', [
    'analyze_geojson',
    'buffer_geojson',
    'overlay_geojson_polygons',
    'reproject_geojson',
    'summarize_points_by_polygon',
  ]),
  'gis-raster': geospatialPack('raster', [
    'analyze_geotiff',
    'summarize_categorical_raster',
    'calculate_normalized_difference_raster',
    'summarize_raster_by_polygons',
    'derive_terrain_from_dem',
  ]),
  'gis-suitability': geospatialPack('suitability', ['build_agricultural_suitability', 'extract_agricultural_regions']),
};

/**
 * Includes `analyze_geojson` and `analyze_geotiff`, the very tools that `gis-core` offers, so that
 * pack stays out once either is chosen.
 */
const SPECIFIC_GIS_TOOLS = Object.values(SPECIFIC_GIS_PACKS).flatMap((pack) => pack.tools);

/** In the order in which they are tried: the cap on a turn's tools cuts the last ones first. */
export const CAPABILITY_PACKS: Record<string, CapabilityPack> = {
  core: {
    tools: ['plan_execution', 'plan_retrieval', 'list_workspace_files', 'read_workspace_file', 'search_workspace'],
    // Applies to each turn and stands first, so a cap that cuts from the end reaches these tools
    // last.
    applies: () => true,
  },
  'agent-reach': keywordPack('reach', ['inspect_agent_reach', 'agent_reach_query']),
  'task-control': {
    tools: ['inspect_task_plan', 'update_task_plan'],
    // Applies without any planning word when the turn has task control.
    applies: (facts) => facts.hasTaskControl || mentions(facts, 'plan'),
  },
  attachments: {
    tools: ['list_task_attachments', 'read_professional_document'],
    // A mention is enough: "pdf" in the text brings these tools in even when nothing is attached.
    applies: (facts) => facts.hasAttachments || mentions(facts, 'attachment'),
  },
  'document-read': {
    tools: ['read_workspace_file_chunk', 'read_skill_reference', 'inspect_ocr_runtime', 'ocr_document'],
    // Skills switch this pack on by themselves, since `read_skill_reference` is here; the chunk
    // reader and the OCR tools come along with it.
    applies: (facts) => facts.hasSkills || mentions(facts, 'documentReading'),
  },
  research: {
    tools: [
      'research_search',
      'research_search_batch',
      'investigate_academic_person',
      'web_search',
      'read_web_page',
      'terminology_search',
    ],
    // Literature and web words share one pack, so a question about news also gets the academic
    // search tools. `needsEvidence` brings them in when the text has none of these words.
    applies: (facts) => facts.needsEvidence || mentions(facts, 'research') || mentions(facts, 'web'),
  },
  'research-browser': keywordPack('browser', [
    'browser_open_page',
    'browser_inspect_page',
    'browser_click',
    'browser_type',
    'browser_close',
  ]),
  analysis: keywordPack('analysis', [
    'inspect_analysis_runtime',
    'run_statistical_analysis',
    'calculate_nutrient_balance',
    'design_randomized_block_experiment',
  ]),
  ...SPECIFIC_GIS_PACKS,
  'gis-core': {
    tools: ['analyze_geojson', 'analyze_geotiff'],
    // A fallback for geospatial turns without a more specific match: "gis" alone fits none of the
    // three packs above and gets these two tools, while 矢量 has already chosen the vector tools. It
    // must stay below those packs, since `chosen` would not hold their tools yet.
    applies: (facts, chosen) => isGeospatial(facts) && !SPECIFIC_GIS_TOOLS.some((name) => chosen.has(name)),
  },
  code: keywordPack('code', ['read_terminal_session', 'inspect_git_changes', 'read_git_diff', 'run_workspace_command']),
  'project-write': keywordPack('write', ['write_workspace_file', 'apply_workspace_patch']),
  'deliverable-document': keywordPack('document', ['create_professional_document']),
  'deliverable-workbook': keywordPack('workbook', ['create_data_workbook']),
  'deliverable-presentation': keywordPack('presentation', ['create_academic_presentation']),
  'deliverable-figure': keywordPack('figure', ['create_scientific_figure']),
  'deliverable-poster': keywordPack('poster', ['create_academic_poster']),
  automation: keywordPack('automation', [
    'list_automations',
    'create_or_update_automation',
    'set_automation_status',
    'delete_automation',
  ]),
  collaboration: keywordPack('collaboration', ['delegate_parallel_tasks', 'inspect_collaboration_tasks']),
};

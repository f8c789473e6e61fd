// The built-in tools by what they are for: those that most requests need, and packs that a request opens by its words.

import type { BuiltInToolName } from './tool-names.ts';

/** Reads, reckons, draws, writes, searches and runs. */
export const STANDARD_TOOLS: readonly BuiltInToolName[] = [
  'plan_execution',
  'plan_retrieval',
  'list_task_attachments',
  'list_workspace_files',
  'read_workspace_file',
  'read_workspace_file_chunk',
  'read_skill_reference',
  'read_professional_document',
  'search_workspace',
  'write_workspace_file',
  'apply_workspace_patch',
  'create_professional_document',
  'create_data_workbook',
  'create_scientific_figure',
  'inspect_analysis_runtime',
  'run_statistical_analysis',
  'run_workspace_command',
  'research_search',
  'research_search_batch',
  'web_search',
  'read_web_page',
];

export interface ToolPack {
  /** As the model reads it. */
  title: string;
  tools: readonly BuiltInToolName[];
  /** Finds every sign of the pack in normalised, lower-case text. */
  signs: RegExp;
}

interface Signs {
  /** Count anywhere. */
  chinese: string;
  /** Count as whole words only: "academic" holds "dem". */
  latin: string;
  /** The kinds of file that the pack is for. */
  extensions?: string;
}

function pack(title: string, { chinese, latin, extensions }: Signs, tools: BuiltInToolName[]): ToolPack {
  const files = extensions ? String.raw`|\.(?:${extensions})(?![a-z\d])` : '';
  return { title, tools, signs: new RegExp(`${chinese}|(?<![a-z])(?:${latin})s?(?![a-z])${files}`, 'g') };
}

export const TOOL_PACKS: readonly ToolPack[] = [
  pack(
    '矢量数据',
    {
      chinese:
        '矢量|图层|投影|坐标|经纬度|缓冲|叠加|重叠|相交|占用|压占|边界|地块|图斑|网格|行政区|点位|样点|地图|底图|地理|空间|周围|周边|附近|两边|两侧|外扩|[米里](?:以内|之内|内|范围)',
      latin: 'gis|vector|polygon|buffer|layer|wgs|utm|epsg|cgcs',
      extensions: 'geojson|shp|kml|kmz|gpkg|gml',
    },
    [
      'analyze_geojson',
      'buffer_geojson',
      'overlay_geojson_polygons',
      'reproject_geojson',
      'summarize_points_by_polygon',
    ],
  ),
  pack(
    '栅格数据',
    {
      chinese:
        '栅格|遥感|影[像象]|卫星|无人机|航拍|高程|海拔|地形|坡度|坡向|植被指数|水体指数|波段|红外|像元|土地利用|土地覆盖|地类',
      latin: 'raster|dem|ndvi|ndwi|geotiff|landsat|sentinel|terrain|slope',
      extensions: 'tiff?|img',
    },
    [
      'analyze_geotiff',
      'summarize_categorical_raster',
      'calculate_normalized_difference_raster',
      'summarize_raster_by_polygons',
      'derive_terrain_from_dem',
    ],
  ),
  pack(
    '适宜性评价',
    {
      chinese: '适宜|(?:适合|能|可以).{0,4}[种栽]|宜[种耕]|选址|选地|挑.{0,2}[地片]|连片|区划|打分|权重',
      latin: 'suitab(?:le|ility)',
    },
    ['build_agricultural_suitability', 'extract_agricultural_regions'],
  ),
  pack('养分平衡', { chinese: '肥|尿素|二铵|养分|氮磷钾|施氮|目标产量|测土', latin: 'fertili[sz]er|nutrient|npk' }, [
    'calculate_nutrient_balance',
  ]),
  pack(
    '田间试验设计',
    {
      chinese: '试验|实验|区组|小区|重复|随机|对照|布置|排布|排列',
      latin: 'experiment|trial|replicate|randomi[sz]ed|rcbd',
    },
    ['design_randomized_block_experiment'],
  ),
  pack(
    '幻灯片与海报',
    {
      chinese: '幻灯|演示|汇报|宣讲|投影仪|投屏|组会|答辩|海报|展板|展示|墙报|挂图|张贴',
      latin: 'slide|deck|presentation|poster|ppt',
      extensions: 'pptx?',
    },
    ['create_academic_presentation', 'create_academic_poster'],
  ),
  pack(
    '图片文字识别',
    {
      chinese: '扫描|识别|照片|图片|截图|手写|拍[的照]|图[里上中]',
      latin: 'ocr|scan(?:ned)?|photo',
      extensions: 'png|jpe?g|webp|bmp|heic',
    },
    ['inspect_ocr_runtime', 'ocr_document'],
  ),
  pack(
    '代码与 Git',
    {
      chinese: '代码|脚本|程序|终端|仓库|分支|提交|改动|版本|报错|安装|运行环境',
      latin: 'git|code|script|commit|branch|diff|repo|bug|python|terminal',
      extensions: 'py|r|js|ts|sh|ipynb',
    },
    ['read_terminal_session', 'inspect_git_changes', 'read_git_diff'],
  ),
  pack(
    '定时任务',
    {
      chinese:
        '定时|定期|按时|到点|自动|提醒|叫我|喊我|通知我|天天|每到|每[0-9一两三几]*[天日周月年晚隔]|每个?(?:星期|月|小时)',
      latin: 'schedule|automation|remind(?:er)?|every (?:day|week|month|morning)|daily|weekly|monthly',
    },
    ['list_automations', 'create_or_update_automation', 'set_automation_status', 'delete_automation'],
  ),
  pack('研究浏览器', { chinese: '浏览器|网[站页址]|官网|链接|登录', latin: 'browser|website|https?' }, [
    'browser_open_page',
    'browser_inspect_page',
    'browser_click',
    'browser_type',
    'browser_close',
  ]),
  pack(
    '社交平台',
    {
      chinese: '小红书|哔哩哔哩|b站|微博|知乎|抖音|快手|雪球|小宇宙',
      latin: 'agent.?reach|bilibili|v2ex|reddit|twitter|instagram|facebook|linkedin|youtube',
    },
    ['inspect_agent_reach', 'agent_reach_query'],
  ),
  pack(
    '学者与术语',
    {
      chinese: '教授|学者|院士|研究员|导师|老师|作者|课题组|术语|学名|英文|英语|译',
      latin: 'professor|author|term|translate',
    },
    ['investigate_academic_person', 'terminology_search'],
  ),
  pack(
    '并行子任务',
    { chinese: '并行|协作|子任务|分头|分别|助手|帮手|智能体', latin: 'parallel|delegate|subtask|agent' },
    ['delegate_parallel_tasks', 'inspect_collaboration_tasks'],
  ),
  pack('任务计划', { chinese: '计划|长期目标|步骤|进度', latin: 'plan|goal|milestone' }, [
    'inspect_task_plan',
    'update_task_plan',
  ]),
];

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
      chinese: [
        '矢量|图层|投影|坐标|经纬度|定位|偏移|网格|多边形|图斑|点位|样点|地图|底图|地理|空间',
        '边界|行政区|地块|红线|保护区|基本农田|永农|[村乡镇县市]界|(?:[各每]个?|哪[几些]?个?)[村乡镇]|哪[几些]家|[每哪]些?块地',
        '缓冲|叠加|重叠|重合|相交|占用|压占|落[在到进]|周围|周边|附近|边上|旁边|两边|两侧|沿线|穿过|经过|外扩|多远',
        '[米里](?:以内|之内|以外|之外|内|外|范围)|[0-9](?:米|公里)',
      ].join('|'),
      latin: [
        'gis|vector|layer|projection|coordinate|latitude|longitude|polygon|map|spatial|wgs|utm|epsg|cgcs|gps|shp|shapefile|geojson|kml',
        'boundar(?:y|ies)|parcel|field(?! (?:trial|experiment|study))|farm|paddock|hectare|acre|village|town(?:ship)?|county|counties|district|zone|reserve',
        'buffer|overla(?:p|y)|intersect(?:ion)?|surrounding|near(?:by|est)?|next to|how far|within [0-9]+|[0-9] ?k?m (?:from|of)',
      ].join('|'),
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
      chinese: [
        '栅格|遥感|影[像象]|卫星|哨兵|无人机|航拍|植被指数|水体指数|波段|红外|像元|长势',
        '高程|海拔|地形|地势|低洼|山[上地]|坡|陡|等高线|朝[东南西北阳]',
        '土地利用|土地覆盖|地类|解译|分类(?:图|结果)|(?:作物|植被|分布|覆盖)图',
      ].join('|'),
      latin: [
        'raster|dem|ndvi|ndwi|tiff?|geotiff|landsat|sentinel|satellite|imagery|drone|infrared|pixel|land (?:cover|use)',
        'terrain|elevation|altitude|slope|aspect|steep(?:er|est)?|hill|mountain|contour|(?:north|south|east|west)-facing',
      ].join('|'),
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
      chinese:
        '适宜|(?:适合|能|可以).{0,4}[种栽]|宜[种耕]|哪(?:里|儿|块|片).{0,4}[种栽]|[种栽].{0,6}哪[里儿块片]|选址|[选挑].{0,2}[地片]|连.{0,2}片|成片|区划|[打评得]分|权重',
      latin: 'suit(?:ed|able|ability)|where.{0,30}(?:grow|plant)|site selection',
    },
    ['build_agricultural_suitability', 'extract_agricultural_regions'],
  ),
  pack(
    '养分平衡',
    {
      chinese: '肥|粪|尿素|二铵|养分|氮磷钾|[施缺补追].{0,2}[氮磷钾]|目标产量|测土',
      latin: 'fertili[sz](?:er?|ation)|manure|urea|nutrient|npk|(?:much|more) (?:n|p|k|nitrogen|phosphorus|potassium)',
    },
    ['calculate_nutrient_balance'],
  ),
  pack(
    '田间试验设计',
    {
      chinese: '试验|实验|区组|小区|裂区|拉丁方|重复|随机|对照|布置|排布|排列|[咋怎]么?(?:安排|排|摆)',
      latin: 'experiment|trial|treatment|block|rep|replicat(?:e|ion)|randomi[sz](?:ed?|ation)|rcbd|lay ?out|arrange',
    },
    ['design_randomized_block_experiment'],
  ),
  pack(
    '幻灯片',
    {
      chinese: '幻灯|演示|汇报|宣讲|投影仪|投屏|组会|答辩|开题|展示|课件|讲课',
      latin: 'slide|deck|presentation|ppt|talk|lecture',
      extensions: 'pptx?',
    },
    ['create_academic_presentation'],
  ),
  pack('海报', { chinese: '海报|展板|墙报|挂图|张贴', latin: 'poster' }, ['create_academic_poster']),
  pack(
    '图片文字识别',
    {
      chinese: '扫描|识别|照片|图片|截图|手写|拍[的照了下]|图[里上中]|纸质|复印|发票',
      latin: 'ocr|scan(?:ned)?|photo|image|picture|screenshot|handwrit(?:ing|ten)|receipt|invoice',
      extensions: 'png|jpe?g|webp|bmp|heic',
    },
    ['inspect_ocr_runtime', 'ocr_document'],
  ),
  pack(
    '代码与 Git',
    {
      chinese:
        '代码|脚本|程序|终端|命令行|控制台|黑.{0,2}[窗框]|日志|仓库|分支|提交|改动|改坏|回退|版本|报错|安装|运行环境',
      latin: 'git|code|script|commit(?:ted)?|branch|diff|repo|version|change[ds]|bug|python|terminal|console|log',
      extensions: 'py|r|js|ts|sh|ipynb',
    },
    ['read_terminal_session', 'inspect_git_changes', 'read_git_diff'],
  ),
  pack(
    '定时任务',
    {
      chinese: [
        '定时|定期|按时|到点|自动|提醒|闹钟|叫我|喊我|通知我|天天(?!气)|每到|每[0-9一两三几]*[天日周月年晚隔早]|每个?(?:星期|月|小时)',
        '(?:[早晚]上?|[上中下]午|凌晨|明天|后天)[0-9一二两三四五六七八九十]+点|(?:小时|分钟)[之以]?后',
        '盯|在跑|暂停|先停|停[了掉]|恢复|(?:别|不要)再?[跑发]',
      ].join('|'),
      latin: [
        'schedule|automat(?:ion|ically)|remind(?:er)?|notify|daily|weekly|monthly|tomorrow|pause|resume|stop',
        '(?:every|each) (?:hour|week|month|morning|evening|[a-z]*day)',
      ].join('|'),
    },
    ['list_automations', 'create_or_update_automation', 'set_automation_status', 'delete_automation'],
  ),
  pack(
    '研究浏览器',
    {
      chinese: '浏览器|网[站页址]|页面|官网|链接|登[录陆]|翻页|点[开进]',
      latin: 'browser|web ?(?:site|page)|https?|click|log ?in(?:to)?|download',
    },
    ['browser_open_page', 'browser_inspect_page', 'browser_click', 'browser_type', 'browser_close'],
  ),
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
      chinese: '教授|学者|专家|院士|研究员|导师|老师|作者|课题组|术语|学名|俗名|别名|拉丁|叫法|英文|英语|译',
      latin: 'professor|scholar|expert|researcher|scientist|author|term|translat(?:e|ion)|(?:latin|scientific) name',
    },
    ['investigate_academic_person', 'terminology_search'],
  ),
  pack(
    '并行子任务',
    {
      chinese: '并行|协作|子任务|分头|分别|分工|同时|几个人|助手|帮手|智能体',
      latin: 'parallel|delegate|subtask|agent|helper|at the same time|separately',
    },
    ['delegate_parallel_tasks', 'inspect_collaboration_tasks'],
  ),
  pack(
    '任务计划',
    {
      chinese: '计划|目标(?![产亩])|步骤|哪一?步|第几步|进度|待办|还剩',
      latin: 'plan|goal|progress|milestone|to-?do',
    },
    ['inspect_task_plan', 'update_task_plan'],
  ),
];

// What a user who is asked for approval reads in place of a tool's arguments.

import { recurrenceLabel } from './schedule.ts';
import type { JsonObject } from './values.ts';

/** By argument. One that several tools share is called the same everywhere. */
const argumentLabels: Partial<Record<string, string>> = {
  // Files
  path: '文件',
  inputPath: '输入文件',
  inputPaths: '输入文件',
  outputPath: '输出文件',
  outputFiles: '输出文件',
  summaryPath: '说明文件',
  auditPath: '核验记录',
  geoJsonPath: '小区图层',
  content: '文件内容',
  operations: '文件操作',
  type: '操作',
  expectedSha256: '原文件校验值',
  edits: '修改',
  oldText: '原文',
  newText: '新文',
  occurrence: '第几处',

  // Goal, plan and delegated work
  goal: '目标',
  objective: '目标',
  status: '状态',
  explanation: '说明',
  steps: '步骤',
  tasks: '子任务',
  role: '角色',
  expectedOutput: '预期结果',

  // Automations
  id: '编号',
  name: '名称',
  prompt: '每次要做的事',
  destination: '结果去向',
  scheduleType: '运行方式',
  runAt: '运行时间',
  startsAt: '开始时间',
  rrule: '重复',
  timezone: '时区',
  environment: '工作位置',
  permission: '权限',
  notify: '完成后通知',
  action: '操作',

  // Documents, workbooks and slides
  title: '标题',
  subtitle: '副标题',
  author: '作者',
  authors: '作者',
  affiliation: '单位',
  sections: '章节',
  heading: '标题',
  level: '标题级别',
  references: '参考文献',
  sheets: '工作表',
  columns: '列',
  rows: '行',
  freezeHeader: '冻结表头',
  slides: '幻灯片',
  bullets: '要点',
  leftTitle: '左栏标题',
  leftBullets: '左栏要点',
  rightTitle: '右栏标题',
  rightBullets: '右栏要点',
  sourceNote: '来源说明',

  // Figures and posters
  conclusion: '核心结论',
  chartType: '图形',
  xLabel: '横轴',
  yLabel: '纵轴',
  series: '数据系列',
  color: '颜色',
  points: '数据点',
  x: 'X',
  y: 'Y',
  error: '误差',
  caption: '图注',
  errorBarDefinition: '误差线含义',
  sampleSizeNote: '样本量',
  sourceDataNote: '数据来源',
  width: '宽度',
  height: '高度',
  keyMessage: '核心信息',
  orientation: '方向',
  pageMode: '画布',
  pageSize: '纸张',
  theme: '配色',
  density: '信息密度',
  logoPaths: '标识文件',
  body: '正文',
  figurePath: '图片文件',
  figureCaption: '图注',
  figureHeightRatio: '图片高宽比',
  figures: '图片',
  heightRatio: '高宽比',
  figureColumns: '图片列数',
  columnSpan: '跨栏数',
  column: '所在栏',
  emphasis: '强调',
  contact: '联系方式',
  footer: '页脚',

  // Layers and rasters
  sourceCrs: '坐标系',
  targetCrs: '目标坐标系',
  crs: '坐标系',
  sourceDefinition: '源坐标系定义',
  targetDefinition: '目标坐标系定义',
  coordinateUnit: '坐标单位',
  idField: '编号字段',
  distanceMetres: '缓冲距离（米）',
  quadrantSegments: '圆弧分段数',
  invalidGeometryPolicy: '无效图形',
  subjectPath: '被叠加图层',
  overlayPath: '叠加图层',
  operation: '操作',
  subjectIdField: '被叠加图层的编号字段',
  overlayIdField: '叠加图层的编号字段',
  subjectFields: '被叠加图层保留的字段',
  overlayFields: '叠加图层保留的字段',
  pointsPath: '采样点图层',
  polygonsPath: '分区图层',
  polygonIdField: '分区编号字段',
  pointIdField: '采样点编号字段',
  pointValueField: '采样点数值字段',
  overlapPolicy: '分区重叠时',
  includeBoundary: '含边界上的点',
  band: '波段',
  bands: '波段',
  maxSamplePixels: '抽样像元上限',
  classLabels: '类别名称',
  value: '数值',
  label: '名称',
  indexName: '指数',
  numeratorBand: 'A 波段',
  denominatorBand: 'B 波段',
  numeratorLabel: 'A 波段含义',
  denominatorLabel: 'B 波段含义',
  numeratorScale: 'A 波段缩放系数',
  denominatorScale: 'B 波段缩放系数',
  numeratorOffset: 'A 波段偏移',
  denominatorOffset: 'B 波段偏移',
  outputNoData: '缺测值',
  zonesPath: '分区图层',
  rasterPath: '栅格文件',
  zoneIdField: '分区编号字段',
  valueLabel: '数值含义',
  valueUnit: '数值单位',
  scale: '缩放系数',
  offset: '偏移',
  coverageMode: '边界像元',
  subpixelSamples: '像元细分数',
  slopePath: '坡度文件',
  aspectPath: '坡向文件',
  elevationLabel: '高程含义',
  verticalUnitLabel: '高程单位',
  verticalScaleToMetres: '高程换算为米的系数',
  verticalOffsetMetres: '高程偏移（米）',
  flatSlopeThresholdDegrees: '平地坡度上限（度）',

  // Suitability and regions
  criteria: '评价指标',
  unit: '单位',
  weight: '权重',
  scoreCurve: '评分曲线',
  score: '得分',
  outsideCurve: '超出曲线时',
  constraints: '约束条件',
  rule: '规则',
  minimum: '下限',
  maximum: '上限',
  allowedValues: '允许值',
  valueTolerance: '数值容差',
  noDataPolicy: '缺测像元',
  completenessPath: '完整度文件',
  missingPolicy: '指标缺测时',
  minimumWeightFraction: '最低有效权重比例',
  sensitivityDeltaFraction: '权重扰动比例',
  minimumScore: '最低得分',
  maximumScore: '最高得分',
  qualityPath: '质量栅格',
  qualityBand: '质量波段',
  minimumQuality: '最低质量',
  connectivity: '连通方式',
  minimumAreaHectares: '最小面积（公顷）',
  maximumRegions: '区域数上限',

  // Nutrients and field trials
  targetYieldTPerHa: '目标产量（t/ha）',
  cropDemandKgPerTonne: '每吨产量需肥量（kg）',
  P2O5: 'P₂O₅',
  K2O: 'K₂O',
  indigenousSupplyKgPerHa: '土壤供应量（kg/ha）',
  mineralRecoveryFraction: '肥料回收率',
  organicInputs: '有机肥',
  appliedKgPerHa: '带入养分（kg/ha）',
  firstSeasonAvailabilityFraction: '当季有效比例',
  upperLimitsKgPerHa: '用量上限（kg/ha）',
  plannedProducts: '计划施用的肥料',
  rateKgPerHa: '用量（kg/ha）',
  nutrientFraction: '养分含量',
  evidence: '依据',
  blockFactor: '区组因素',
  treatments: '处理',
  blocks: '区组数',
  seed: '随机种子',
  plotWidthM: '小区宽（米）',
  plotLengthM: '小区长（米）',
  plotAlleyM: '小区间距（米）',
  blockAlleyM: '区组间距（米）',
  blockDirection: '区组排列',
  origin: '起点',
  rotationDegrees: '旋转角度（度）',

  // Scanned documents, analyses and commands
  language: '语言',
  startPage: '起始页',
  endPage: '结束页',
  dpi: '分辨率（dpi）',
  preprocess: '图像处理',
  pageSegmentation: '版面',
  forceOcr: '忽略已有文字层',
  analysisName: '分析名称',
  purpose: '用途',
  script: '脚本',
  assumptions: '假设',
  description: '说明',
  required: '必须生成',
  files: '会改动的文件',
  timeoutSeconds: '最长运行（秒）',
  command: '命令',
  workingFolder: '工作目录',

  // Searches
  query: '检索式',
  yearFrom: '起始年份',
  yearTo: '截止年份',
  sort: '排序',
  limit: '条数',
  verifyOfficial: '核对出版社页面',
  deepInstitutional: '检索机构来源',
  institutionHints: '机构线索',
  collaboratorHints: '合作者线索',
  maxPublications: '论文数上限',
  freshness: '时间范围',
  domains: '限定网站',
  fetchPages: '读取页数',
  channel: '平台',
  target: '查询内容',
};

/** By argument and value. What isn't listed is a name or a code that the user knows, and shows as it is. */
const valueLabels: Partial<Record<string, Partial<Record<string, string>>>> = {
  type: { create: '新建', update: '修改', delete: '删除' },
  status: {
    active: '进行中',
    completed: '已完成',
    blocked: '受阻',
    pending: '待开始',
    in_progress: '进行中',
  },
  destination: { 'new-task': '每次新建任务', 'existing-task': '回到当前任务' },
  scheduleType: { once: '只运行一次', rrule: '按时重复' },
  environment: { local: '当前项目', worktree: '独立的工作副本' },
  permission: { 'read-only': '只读取，不改动文件', 'workspace-write': '可以在项目内写入文件' },
  action: { pause: '暂停', resume: '恢复', 'run-now': '立即运行一次' },
  chartType: { line: '折线图', scatter: '散点图', bar: '柱状图' },
  orientation: { portrait: '竖版', landscape: '横版' },
  pageMode: { fit: '按内容收紧', 'a-series': 'A 系列纸张' },
  theme: { forest: '森林', ocean: '海洋', earth: '大地' },
  density: { dense: '紧凑', balanced: '留白较多' },
  emphasis: { standard: '无', result: '结果', conclusion: '结论' },
  coordinateUnit: { degrees: '度', metres: '米', m: '米' },
  invalidGeometryPolicy: { error: '停止并报告', skip: '跳过' },
  operation: { intersection: '取相交部分', difference: '去掉相交部分', search: '搜索', read: '读取' },
  overlapPolicy: { error: '停止并报告', first: '计入第一个分区', all: '计入每个分区' },
  coverageMode: { center: '按像元中心归属', fractional: '按覆盖比例' },
  outsideCurve: { clamp: '取端点得分', nodata: '视为缺测' },
  rule: { range: '数值范围', values: '指定数值' },
  noDataPolicy: { exclude: '排除', allow: '保留' },
  missingPolicy: { strict: '视为缺测', renormalize: '按其余指标评分' },
  connectivity: { 4: '四邻域', 8: '八邻域' },
  blockDirection: { rows: '按行', columns: '按列' },
  language: { 'zh-en': '中文和英文', zh: '中文', en: '英文', python: 'Python', r: 'R' },
  preprocess: { none: '不处理', grayscale: '灰度', 'high-contrast': '高对比度' },
  pageSegmentation: { auto: '自动', 'single-column': '单栏', sparse: '零散文字' },
  sort: { relevance: '按相关度', recent: '按时间', cited: '按被引次数' },
  freshness: { day: '一天内', week: '一周内', month: '一个月内', year: '一年内', any: '不限' },
};

/** By tool. They tell the host which automation or which state of a file is meant; a user decides by its name. */
const machineMarks: Partial<Record<string, string>> = {
  create_or_update_automation: 'id',
  set_automation_status: 'id',
  delete_automation: 'id',
  apply_workspace_patch: 'expectedSha256',
};

/**
 * Decides by the start of the name alone. For such tools the tables above don't apply, because an
 * argument called `status` or `path` may mean something else there.
 */
const OUTSIDE_TOOL = /^mcp_/;
/**
 * Captures the date and the hours with minutes. Seconds may follow only if they are zero: a time
 * ending in T08:30:00.000 is shown with 08:30, but one ending in T08:30:15 doesn't match and stays
 * whole. A trailing Z or offset prevents a match too, so a time zone is never dropped silently.
 */
const WALL_CLOCK = /^(\d{4}-\d\d-\d\d)T(\d\d:\d\d)(?::00(?:\.0+)?)?$/;

/** The arguments of an outside tool keep the names that its server gave them. */
export function argumentLabel(toolName: string, name: string): string {
  // Both an outside tool and an unlisted argument yield undefined, and `??` then falls back to the
  // raw name. So `dpi` reads '分辨率（dpi）' for `ocr_document` but stays 'dpi' for a tool whose name
  // starts with mcp_.
  return (OUTSIDE_TOOL.test(toolName) ? undefined : argumentLabels[name]) ?? name;
}

/** The arguments, or a record or list among them, as far as a user is shown them. */
export function withoutMachineMarks(toolName: string, args: object): JsonObject {
  // For a tool without an entry the lookup gives undefined, which equals no name, so everything is
  // kept. Only the top level is filtered: a mark inside a nested record disappears only when that
  // record is itself passed in. The result is a new object and `args` stays unchanged, so hiding a
  // mark here doesn't take it away from the call.
  return Object.fromEntries(Object.entries(args).filter(([name]) => name !== machineMarks[toolName]));
}

/** "修改 1 · 原文" for `edits[0].oldText`. */
export function argumentPathLabel(toolName: string, path: string): string {
  // Labels one part of the path by its own name, without regard to its parents. That works because
  // an argument has the same label at every depth.
  const stepLabel = (step: string) => {
    // The capturing group makes `split` keep the index digits: 'edits[0]' becomes 'edits', '0' and
    // an empty tail, which `filter` removes. The '0' survives because it is a non-empty string;
    // converting to numbers before filtering would lose the first position. Nested lists work too:
    // 'rows[1][2]' leaves 'rows', '1' and '2'.
    const [name = '', ...positions] = step.split(/\[(\d+)\]/).filter(Boolean);
    // Indexes count from 0, the user from 1. 'rows[1][2]' therefore reads '行 2 3'.
    return [argumentLabel(toolName, name), ...positions.map((position) => Number(position) + 1)].join(' ');
  };
  return path.split('.').map(stepLabel).join(' · ');
}

/**
 * The order of the tests matters: missing values and booleans are worded alike for all tools, then
 * outside tools leave with their raw text, and only after that do the rules tied to argument names
 * apply.
 */
export function argumentValueLabel(toolName: string, name: string, value: unknown): string {
  // Has to come before the conversion to text, since `JSON.stringify(undefined)` returns undefined
  // and not a string. False, 0 and the empty string pass on to the tests below.
  if (value === undefined || value === null) return '无';
  if (typeof value === 'boolean') return value ? '是' : '否';
  // Strings stay without quotes, while numbers, lists and records become JSON. A number thus turns
  // into the kind of key that `valueLabels` uses: `connectivity` 8 becomes '8' and finds '八邻域'.
  const text = typeof value === 'string' ? value : JSON.stringify(value);
  // Must stand before the name rules. Otherwise an outside tool's `status` of 'active' would be
  // reworded as '进行中', a meaning its server may not intend.
  if (OUTSIDE_TOOL.test(toolName)) return text;
  // A rule for which `recurrenceLabel` has no wording is shown as written, so the user still sees
  // what would be repeated.
  if (name === 'rrule') return recurrenceLabel(text) ?? text;
  // Only the notation changes, with no conversion between time zones. Text that doesn't fit the
  // pattern comes back from `replace` unchanged.
  if (name === 'runAt' || name === 'startsAt') return text.replace(WALL_CLOCK, '$1 $2');
  // Replacing text with nothing deletes it. Without this line the user would be asked to approve a
  // blank. Only the empty string counts: a single space is a real replacement and is shown as it
  // is.
  if (name === 'newText' && !text) return '（删除）';
  // Looks up the argument first and the value second, so a word is translated only where its
  // argument lists it: 'update' becomes '修改' under `type` but stays 'update' under `title`. If
  // either lookup finds nothing, the text itself is returned.
  return valueLabels[name]?.[text] ?? text;
}

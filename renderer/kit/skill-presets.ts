/*
 * Builds a fixed list of built-in skill summaries from a table of names and Chinese texts. The
 * name of a row also makes its id and its path: `code-review` gives `builtin:code-review` and
 * `skills/code-review`, so renaming a row changes both.
 */
import type { SkillSummary } from '../../contracts/extensions.ts';

/**
 * All three columns are strings, so the compiler does not notice when two are swapped. Two rows
 * with the same name would get the same id.
 */
const presets: [name: string, displayName: string, description: string][] = [
  ['soil-fertility-research', '土壤肥力与施肥研究', '面向土壤诊断、养分平衡、肥效试验与施肥决策的专业研究流程。'],
  [
    'agricultural-experiment-design',
    '农业试验设计与统计',
    '面向田间试验、采样、随机化、重复、样本量和混合模型的严谨流程。',
  ],
  ['agricultural-gis-analysis', '农业 GIS 与遥感分析', '面向农业空间数据、土壤制图、遥感、空间统计与精度评价。'],
  ['land-spatial-planning', '国土空间与自然资源', '面向耕地保护、用途管制、适宜性、冲突与规划情景分析。'],
  ['academic-writing-zh', '自然学术中文写作', '以证据为先，生成专业、自然、克制且无明显 AI 腔的中文。'],
  ['scientific-visual-delivery', '科研图表与学术交付', '面向论文图表、PPT、海报、地图、图形摘要和专业报告。'],
  ['code-review', '本地代码审查', '检查真实差异、回归风险和可复现缺陷。'],
  ['debug-and-test', '调试与测试', '复现问题、定位原因并验证修复。'],
  ['web-source-verification', '网页来源核验', '核对官方原页、日期和状态。'],
  ['research-synthesis', '证据综合', '比较研究证据与适用边界。'],
  ['document-delivery', '本地文档交付', '创建并检查可编辑文档。'],
  ['spreadsheet-analysis', '本地表格分析', '核查数据、公式与图表。'],
  ['browser-inspection', '浏览器实测', '实际操作网页并检查交互与布局。'],
  ['task-automation', '本地定时任务', '配置和验证重复任务。'],
];

/** Stand in for the registry's list where the page runs without a main process. */
export const builtinSkillPresets: SkillSummary[] = presets.map(([name, displayName, description]) => ({
  id: `builtin:${name}`,
  name,
  displayName,
  description,
  shortDescription: description,
  path: `skills/${name}`,
  source: 'builtin',
  enabled: true,
  resources: { scripts: 0, references: 0, assets: 0 },
}));

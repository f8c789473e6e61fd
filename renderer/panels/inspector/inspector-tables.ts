/*
 * Holds the fixed texts of the inspector: capability cards, research basis entries and the wording
 * of run statuses.
 */
import { ChartLineIcon, FlaskIcon, GlobeHemisphereEastIcon, PlantIcon } from '@phosphor-icons/react';
import type { TaskStatus } from '../../../contracts/task.ts';

export const professionalCapabilityCards = [
  {
    name: '土壤与植物营养',
    detail: '养分循环、肥料效应、土壤碳氮磷钾、养分平衡与管理',
    tone: 'green',
    icon: PlantIcon,
  },
  { name: '试验设计与统计', detail: '田间试验设计、抽样、方差分析、混合模型、效应量', tone: 'olive', icon: FlaskIcon },
  {
    name: '农业遥感与空间分析',
    detail: '多源适宜性、连续区域提取、土壤制图与空间分析',
    tone: 'sage',
    icon: GlobeHemisphereEastIcon,
  },
  { name: '学术写作与图表', detail: '研究写作、图表规范、论文结构与投稿准备', tone: 'violet', icon: ChartLineIcon },
] as const;

/**
 * `InspectorPanel` passes these titles to `openResearch`, so a changed title also changes what
 * that call receives.
 */
export const researchBasisEntries = [
  { title: '权威标准', lines: ['NY/T 525、HJ 635、GB/T 32722', 'ISO 10390、USDA–NRCS 等'] },
  { title: '文献与报告', lines: ['CNKI、Web of Science、Scopus', 'FAO、IPCC、USDA、IUSS 等'] },
  { title: '术语与单位规范', lines: ['FAO Soil Glossary、IUSS WRB', '统一养分与碳计量'] },
  { title: '方法学检查项', lines: ['试验设计、统计方法、数据质量', '报告规范、可重复性'] },
  { title: '不确定性管理', lines: ['变异来源、置信区间、敏感性分析', '假设与局限性'] },
] as const;

/**
 * The annotation allows lookup by any string, while `satisfies` still checks each key against
 * `TaskStatus`, so a misspelt status fails to compile.
 */
const runStatusLabels: Partial<Record<string, string>> = {
  completed: '已完成',
  running: '运行中',
  waiting_approval: '等待审批',
  waiting_input: '等待输入',
  budget_exhausted: '预算已用尽',
  cancelled: '已取消',
  failed: '失败',
  interrupted: '已中断',
  queued: '排队中',
} satisfies Partial<Record<TaskStatus, string>>;

/** The run diagnostics word a status differently from the task lists. */
export function runStatusLabel(status: string): string {
  // A status without an entry reads as idle: `failed` gives 失败, an unlisted one gives 空闲.
  return runStatusLabels[status] ?? '空闲';
}

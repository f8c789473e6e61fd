/*
 * Supplies the sample tasks and the sample document that the demo state is made of. The constant
 * tables hold content without ids or times; demoTask turns them into a full task by adding a fresh
 * id to each row and the shared load time. demoListTask makes lighter tasks that have little more
 * than a title and an age. demoMarkdownPreview then answers a preview request for an artifact of
 * such a task, finding it by path.
 */
import {
  type ActivityKind,
  type AttachmentKind,
  SAMPLE_PROJECT_ID,
  type Task,
  type TaskArtifact,
} from '../../../contracts/task.ts';
import type { TextPreview } from '../../../contracts/workspace.ts';
import { baseName, createTaskRecord } from '../../kit/kit.ts';

export const DEMO_PROJECT_PATH = 'D:\\Projects\\LongTermFertilization';

/**
 * One day is 24 × 60 × 60 × 1000 milliseconds; demoListTask multiplies this by its day count.
 */
const DAY_MS = 86_400_000;
/** Earlier than the first start's read baseline, so that the sample is not unread. */
const loadedAt = new Date().toISOString();

const attachments: [path: string, kind: AttachmentKind, sizeLabel: string][] = [
  ['资料与文献/项目背景与研究基础.pdf', 'document', '2.4 MB'],
  ['数据/前期土壤与作物数据.xlsx', 'spreadsheet', '1.8 MB'],
  ['数据/试验地形与土壤图.tif', 'raster', '12.6 MB'],
];

const activities: [label: string, kind: ActivityKind, detail: string][] = [
  ['读取项目附件与上下文', 'read', '已读取 3 个文件，识别试验地位置、土壤基础数据与前期资料。'],
  ['核查单位与养分载体', 'verify', '统一养分单位为 kg·ha⁻¹；氮素以 N 计，磷以 P₂O₅ 计，钾以 K₂O 计。'],
  ['核查试验设计与重复', 'skill', '采用随机区组设计（RCBD），3 次生物学重复；已检查小区随机化约束。'],
  ['核查 SOC 统计口径', 'verify', '区分土壤有机碳浓度（g·kg⁻¹）与有机碳储量（Mg·ha⁻¹）。'],
  ['验证引用与标准依据', 'search', '关键引用已核验；方案依据 NY/T 525、HJ 635、GB/T 32722 等标准。'],
  ['记录不确定性与风险', 'compute', '记录取样空间异质性、气候波动等主要不确定性来源及控制措施。'],
  ['完成试验方案与开题报告大纲', 'write', '已生成研究目标、技术路线、预期成果与统计分析方案。'],
];

/**
 * The id and time are left out of the type because demoTask fills them in. The path serves as the
 * lookup key for demoMarkdownPreview, and the display name may differ from the file name in it, as
 * in the first entry.
 */
const artifacts: Omit<TaskArtifact, 'id' | 'updatedAt'>[] = [
  {
    name: '长期施肥试验开题报告大纲（草稿）.md',
    path: '成果/长期施肥试验开题报告大纲.md',
    type: 'markdown',
    status: 'draft',
  },
  { name: '试验处理随机化表.xlsx', path: '成果/相关文件/试验处理随机化表.xlsx', type: 'spreadsheet', status: 'ready' },
  { name: '数据字段说明.md', path: '成果/相关文件/数据字段说明.md', type: 'markdown', status: 'ready' },
];

const SAMPLE_OUTLINE = `# 长期施肥试验开题报告大纲

## 研究背景

长期定位试验能够区分施肥的累积效应与年际气候波动，是评价土壤肥力演变的基本手段。

## 试验设计

| 因素 | 要求 |
| --- | --- |
| 处理 | 不施肥、单施化肥、单施有机肥、有机无机配施 |
| 区组 | 随机区组设计，3 次重复 |
| 取样 | 每年收获后采集 0–20 cm 与 20–40 cm 土样 |

## 数据分析

以处理和年份为固定效应、区组为随机效应建立混合模型，报告效应量及其置信区间。

## 质量控制

- 固定取样时间、深度与测定方法
- 每批样品加入标准物质和平行样
- 留存土样与原始记录

## 预期成果

形成土壤有机碳与养分平衡的长期数据集，并提出适合当地的施肥建议。
`;

export function demoListTask(title: string, days: number): Task {
  // With days = 3 this lies 259,200,000 ms before now, and it serves as both creation and update
  // time.
  const time = new Date(Date.now() - days * DAY_MS).toISOString();
  const record = createTaskRecord(title, DEMO_PROJECT_PATH);
  // The record is spread first so that the completed status and the past times replace its own
  // values.
  return { ...record, professionalProfile: '农业综合', status: 'completed', createdAt: time, updatedAt: time };
}

export function demoTask(): Task {
  // Ids are drawn anew on each call, so two calls give tasks whose messages, activities and
  // artifacts do not share ids.
  const id = () => crypto.randomUUID();
  return {
    ...createTaskRecord('设计长期施肥试验并形成开题报告', DEMO_PROJECT_PATH),
    projectId: SAMPLE_PROJECT_ID,
    professionalProfile: '土壤与植物营养',
    status: 'completed',
    createdAt: loadedAt,
    updatedAt: loadedAt,
    messages: [
      {
        id: id(),
        role: 'user',
        content: '请基于附件资料，设计一个长期施肥试验方案，并形成开题报告大纲。',
        createdAt: loadedAt,
        attachments: attachments.map(([path, kind, sizeLabel]) => ({
          id: id(),
          name: baseName(path),
          path,
          kind,
          sizeLabel,
        })),
      },
    ],
    activities: activities.map(([label, kind, detail]) => ({
      id: id(),
      label,
      kind,
      detail,
      status: 'completed',
      createdAt: loadedAt,
    })),
    artifacts: artifacts.map((artifact) => ({ ...artifact, id: id(), updatedAt: loadedAt })),
  };
}

export function demoMarkdownPreview(task: Task | undefined, path: string): TextPreview {
  // A missing task or an unknown path is not an error: the name then comes from the path and the
  // time from the clock. The content is the same outline for whichever path is asked.
  const artifact = task?.artifacts.find((other) => other.path === path);
  return {
    name: artifact?.name ?? baseName(path),
    path,
    kind: 'text',
    size: 28_600,
    modifiedAt: artifact?.updatedAt ?? new Date().toISOString(),
    extension: '.md',
    language: 'markdown',
    content: SAMPLE_OUTLINE,
    truncated: false,
  };
}

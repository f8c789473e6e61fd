/*
 * Builds a complete document in memory: default settings and five finished example tasks, all
 * bound to one workspace folder. The texts come from constant tables, while times and the ids of
 * nested records are made at each call. The titles have a second use, since a check recognises an
 * untouched example by its title, its status and its equal timestamps. Nothing here writes to
 * disk.
 */
import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import { type ActivityKind, type AttachmentKind, SAMPLE_PROJECT_ID, type Task } from '../../../contracts/task.ts';
import { freshAgentReliabilitySnapshot } from '../learning/reliability.ts';
import { defaultLocalVisionSettings } from '../settings/local-vision.ts';
import { newProject } from '../settings/projects.ts';
import { DEFAULT_PROVIDER_ID, providerDefaults } from '../../../contracts/provider-presets.ts';
import { DAY_MS } from '../stored-values.ts';
import { newTask } from '../tasks/new-task.ts';
import { GENERAL_PROFILE } from '../../../contracts/settings.ts';
import { STORE_VERSION, type StoreData } from './store-data.ts';

const SAMPLE_ATTACHMENTS: [name: string, kind: AttachmentKind, sizeLabel: string][] = [
  ['试验区基础资料.pdf', 'document', '2.4 MB'],
  ['土壤理化性质.xlsx', 'spreadsheet', '186 KB'],
  ['试验区高程.tif', 'raster', '12.8 MB'],
];

const SAMPLE_ACTIVITIES: [kind: ActivityKind, label: string, detail: string][] = [
  ['read', '读取试验资料', '梳理试验区概况、土壤理化性质与地形数据。'],
  ['verify', '核对数据口径', '检查采样深度、指标单位与缺失记录。'],
  ['skill', '应用田间试验设计方法', '按随机区组原则确定处理、对照与重复。'],
  ['verify', '检查设计约束', '核对小区面积、保护行与地力梯度。'],
  ['search', '检索长期定位试验文献', '比较同类试验的施肥处理与观测指标。'],
  ['compute', '计算养分投入', '折算各处理的氮、磷、钾与有机肥用量。'],
  ['write', '形成开题报告大纲', '整理研究问题、试验方案与进度安排。'],
];

/**
 * Stored examples are recognised by this exact text. After a change of wording, those saved under
 * the old title no longer count as samples.
 */
const FERTILIZATION_TITLE = '设计长期施肥试验并形成开题报告';
/**
 * The days ascend because freshData does not sort: the task of day 0 comes first, then 1, 2, 3 and
 * 5 days ago, which gives the newest-first order that StoreData asks for.
 */
const EARLIER_SAMPLES: [title: string, daysAgo: number][] = [
  ['东北黑土有机碳时空变化研究', 1],
  ['整理 2024 采样数据并建模分析', 2],
  ['撰写土壤碳循环综述初稿', 3],
  ['稻田土壤氮素平衡估算', 5],
];

function sampleTask(title: string, professionalProfile: string, workspacePath: string, daysAgo: number): Task {
  // A value of 2 gives the moment two days before the call, and 0 gives the present.
  // isUntouchedSample later compares this text with `updatedAt`.
  const createdAt = new Date(Date.now() - daysAgo * DAY_MS).toISOString();
  return newTask({ title, professionalProfile, workspacePath, status: 'completed', createdAt });
}

function fertilizationSample(workspacePath: string): Task {
  const task = sampleTask(FERTILIZATION_TITLE, '土壤与植物营养', workspacePath, 0);
  // The message, the activities and the artifact reuse the task's own time, so nothing inside the
  // sample is dated later than the task.
  const { createdAt } = task;
  const outline = '长期施肥试验开题报告大纲.md';
  return {
    ...task,
    projectId: SAMPLE_PROJECT_ID,
    messages: [
      {
        id: randomUUID(),
        role: 'user',
        content: '请基于附件资料，设计一个长期施肥试验方案，并形成开题报告大纲。',
        attachments: SAMPLE_ATTACHMENTS.map(([name, kind, sizeLabel]) => {
          // The path is the bare file name, with no folder; the entry is for display and no such
          // file is created here.
          return { id: randomUUID(), name, path: name, kind, sizeLabel };
        }),
        createdAt,
      },
    ],
    activities: SAMPLE_ACTIVITIES.map(([kind, label, detail]) => {
      return { id: randomUUID(), label, detail, status: 'completed', kind, createdAt };
    }),
    artifacts: [
      { id: randomUUID(), name: outline, path: outline, type: 'markdown', status: 'draft', updatedAt: createdAt },
    ],
  };
}

export function isUntouchedSample({ title, status, createdAt, updatedAt }: Task): boolean {
  const hasSampleTitle = title === FERTILIZATION_TITLE || EARLIER_SAMPLES.some(([sample]) => sample === title);
  // The times are compared as texts. Once a change moves `updatedAt`, the task no longer counts as
  // a sample.
  return hasSampleTitle && status === 'completed' && createdAt === updatedAt;
}

/** The document of a first start, with sample tasks so that the task list isn't empty. */
export function freshData(workspacePath: string): StoreData {
  // Made absolute once, so that the settings, the project list and every task hold the same text
  // for the folder.
  const folder = resolve(workspacePath);
  return {
    version: STORE_VERSION,
    settings: {
      activeProviderId: DEFAULT_PROVIDER_ID,
      workspacePath: folder,
      recentWorkspaces: [newProject(folder)],
      hiddenRecentWorkspaces: [],
      professionalProfile: GENERAL_PROFILE,
      providers: providerDefaults(),
      autoFailover: false,
      localVision: defaultLocalVisionSettings(),
      windowCloseBehavior: 'minimize',
      shortcutOverrides: {},
    },
    tasks: [
      fertilizationSample(folder),
      ...EARLIER_SAMPLES.map(([title, daysAgo]) => sampleTask(title, '农业综合', folder, daysAgo)),
    ],
    responseContinuations: {},
    agentReliability: freshAgentReliabilitySnapshot(),
    verifiedAgentPlaybook: [],
  };
}

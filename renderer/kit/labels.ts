/*
 * Holds the Chinese wording for task, approval, risk and vault states, the badges for file types,
 * and some fixed lists offered to the user. Tables typed as a full `Record` must cover each member
 * of their contract type, while the `Partial` ones rely on a fallback in the function that reads
 * them. `failureText` turns whatever was thrown into a line to show.
 */
import type { ApprovalKind, AttachmentRecord, RiskLevel, TaskStatus } from '../../contracts/task.ts';
import type { VaultPhase, VaultState } from '../../contracts/vault.ts';
import { fileExtension } from './paths.ts';

const taskStatusLabels: Record<TaskStatus, string> = {
  idle: '未开始',
  queued: '排队中',
  running: '运行中',
  waiting_approval: '待审批',
  waiting_input: '待回答',
  interrupted: '已中断',
  budget_exhausted: '预算已用尽',
  failed: '失败',
  cancelled: '已停止',
  completed: '已完成',
};

export function taskStatusLabel(status: TaskStatus): string {
  return taskStatusLabels[status];
}

export const riskLevelLabels: Record<RiskLevel, string> = {
  low: '低风险',
  medium: '中风险',
  high: '高风险',
  critical: '严重风险',
};

export const approvalKindLabels: Record<ApprovalKind, string> = {
  'workspace-write': '项目写入',
  command: '终端命令',
  'code-execution': '代码执行',
  'external-service': '外部服务',
  automation: '持久自动化',
  destructive: '破坏性操作',
  other: '受控操作',
};

const vaultPhaseLines: Partial<Record<VaultPhase, string>> = { missing: '同步介质不可用', error: '同步需要处理' };

/**
 * The order decides: without an identity the phase is not looked at, and `lastSyncAt` counts only
 * in the `ready` phase. Phases other than `ready`, `missing` and `error` get the last line.
 */
export function vaultStatusLine({ identity, phase, lastSyncAt }: VaultState): string {
  if (!identity) return '仅保存在此电脑';
  if (phase === 'ready') return lastSyncAt ? '加密空间 · 已同步' : '加密空间 · 待首次同步';
  return vaultPhaseLines[phase] ?? '本地空间 · 密钥已保护';
}

/**
 * A `Map`, because looking up an extension such as "constructor" in a plain object would find an
 * inherited member.
 */
const extensionBadges = new Map(
  Object.entries({
    doc: 'DOC',
    docx: 'DOC',
    pdf: 'PDF',
    xls: 'XLSX',
    xlsx: 'XLSX',
    ppt: 'PPTX',
    pptx: 'PPTX',
    csv: 'CSV',
    tsv: 'TSV',
  }),
);
const kindBadges: Partial<Record<AttachmentRecord['kind'], string>> = {
  document: 'DOCUMENT',
  spreadsheet: 'SPREADSHEET',
  data: 'SPREADSHEET',
};

export function fileTypeBadge({ name, kind }: Pick<AttachmentRecord, 'name' | 'kind'>): string {
  const extension = fileExtension(name);
  // A known extension beats the kind, and the kind beats the bare extension: an unlisted extension
  // on a `document` reads DOCUMENT, while "a.tar.gz" of kind `other` reads GZ. The last step needs
  // `||`, since an empty extension is a string that `??` would let through.
  return extensionBadges.get(extension) ?? kindBadges[kind] ?? (extension.toUpperCase() || 'FILE');
}

export const professionalProfiles = [
  '通用模式',
  '农业综合',
  '土壤与植物营养',
  '农业遥感与空间分析',
  '国土空间与自然资源',
] as const;

/** Suggested before the skills; all other commands come after them. */
export const primarySlashCommandIds: readonly string[] = ['model', 'status', 'goal', 'plan', 'rename'];

/** What the user is told of a failure: its own message, else the name of the action that failed. */
export function failureText(error: unknown, fallback: string): string {
  // A thrown value that is no `Error` counts as having no message, and so ends at `fallback`.
  const message = error instanceof Error ? error.message : '';
  // The system's own words for a missing file are English and name its whole path.
  return message.startsWith('ENOENT:') ? '文件或文件夹不存在，可能已被移动或删除。' : message || fallback;
}

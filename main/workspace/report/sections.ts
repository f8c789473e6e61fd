// The parts of a task's report, each as HTML. Files are named by their file name only, never by a local path.

import { artifactTypeLabel, attachmentKindLabels } from '../../../contracts/file-labels.ts';
import type {
  AttachmentRecord,
  GoalStatus,
  MessageStatus,
  PlanStepStatus,
  Task,
  TaskMessage,
  TaskPlanStep,
  TaskStatus,
} from '../../../contracts/task.ts';
import { escapeTaskHtml as text } from './escape.ts';
import { renderTaskMarkdown } from './markdown.ts';

export type ReportedTask = Pick<
  Task,
  'title' | 'status' | 'professionalProfile' | 'messages' | 'artifacts' | 'goal' | 'plan'
>;

/**
 * The Record type makes the compiler ask for a label when a status is added. Lookups still have a
 * fallback for a value outside the type at run time.
 */
const statusLabels: Record<TaskStatus, string> = {
  idle: '空闲',
  queued: '排队中',
  running: '运行中',
  waiting_approval: '等待批准',
  waiting_input: '等待输入',
  interrupted: '已中断',
  budget_exhausted: '预算已用尽',
  completed: '已完成',
  failed: '失败',
  cancelled: '已取消',
};

const messageStatusLabels: Record<MessageStatus, string> = {
  queued: '排队中',
  streaming: '生成中',
  completed: '已完成',
  failed: '失败',
  cancelled: '已取消',
  interrupted: '已中断',
};

const goalLabels: Record<GoalStatus, string> = { completed: '已完成', blocked: '受阻', active: '进行中' };

const stepLooks: Record<PlanStepStatus, { mark: string; label: string }> = {
  completed: { mark: '✓', label: '完成' },
  in_progress: { mark: '●', label: '进行中' },
  pending: { mark: '○', label: '待处理' },
};

const authors = { user: { name: '你', avatar: '你' }, assistant: { name: 'Quillfen', avatar: 'Q' } };

/**
 * Built at the first valid date and shared by the later ones.
 */
let dateFormat: Intl.DateTimeFormat | undefined;

/**
 * A time that cannot be parsed is returned as it came, so "某天" is shown unchanged. Callers have to
 * escape the result.
 */
function displayDate(time: string): string {
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return time;
  // No time zone is given, so the zone of the exporting machine applies. The h23 cycle writes five
  // past midnight as 00:05, not 24:05.
  dateFormat ??= new Intl.DateTimeFormat('zh-CN', {
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
  });
  return dateFormat.format(date);
}

function localFileName(path = ''): string {
  // Splits at both kinds of slash and takes the last part that is not empty: "C:\private\土样.csv"
  // gives "土样.csv", and a trailing slash is skipped.
  return path.split(/[/\\]/).findLast(Boolean) ?? '未命名文件';
}

const attachmentName = ({ name, path }: AttachmentRecord) => name || localFileName(path);

/** In the order of first appearance, each with the values of its last record. */
function distinctAttachments({ messages }: ReportedTask): AttachmentRecord[] {
  const records = messages.flatMap((message) => message.attachments ?? []);
  // Setting a key again in a Map replaces the value but keeps the position. The id is the key only
  // when the path is empty, so one file sent in two messages counts once.
  return [...new Map(records.map((record) => [record.path || record.id, record])).values()];
}

const tag = (label: string) => `<span class="tag">${text(label)}</span>`;
const tagRow = (labels: string[]) => `<div class="tags">${labels.map(tag).join('')}</div>`;

/**
 * Escapes all three texts itself, so callers pass plain text. Text escaped beforehand would show
 * its entities.
 */
function card(label: string, title: string, detail: string): string {
  return `<div class="card">${tag(label)}<strong>${text(title)}</strong><small>${text(detail)}</small></div>`;
}

/**
 * Writes id, title and content as they are: content must be finished HTML and the title a fixed
 * label. A count of 0 is shown; only undefined leaves it out.
 */
function section(id: string, title: string, count: number | undefined, content: string): string {
  const heading = `<span id="${id}">${title}</span>${count === undefined ? '' : `<small>${count}</small>`}`;
  return `<section aria-labelledby="${id}"><h2 class="section-heading">${heading}</h2>${content}</section>`;
}

/**
 * Without cards there is no section at all, not an empty heading.
 */
function cardSection(id: string, title: string, cards: string[]): string {
  return cards.length === 0 ? '' : section(id, title, cards.length, `<div class="cards">${cards.join('')}</div>`);
}

export function cover({ title, status, professionalProfile }: ReportedTask, exportedAt: string): string {
  return `<header class="cover">
<p class="brand">Quillfen</p>
<p class="eyebrow">TASK SHARE REPORT · 单文件离线报告</p>
<h1>${text(title)}</h1>
${tagRow([professionalProfile || '通用任务', statusLabels[status] ?? status, `导出于 ${displayDate(exportedAt)}`])}
</header>`;
}

export function summary(task: ReportedTask): string {
  // The keys are the visible labels, written unescaped because they are literals, and their order
  // is the order of the tiles. Attachments are counted as in their own section, after merging.
  const counts = {
    对话消息: task.messages.length,
    助手回复: task.messages.filter(({ role }) => role === 'assistant').length,
    附件: distinctAttachments(task).length,
    成果: task.artifacts.length,
  };
  const tiles = Object.entries(counts).map(
    ([name, count]) => `<div><small>${name}</small><strong>${count}</strong></div>`,
  );
  return `<section class="summary" aria-label="报告摘要">${tiles.join('')}</section>`;
}

export function goalAndPlan({ goal, plan }: ReportedTask): string {
  const goalCard = goal ? card('任务目标', goal.objective, goalLabels[goal.status] ?? goalLabels.active) : '';
  const steps = plan?.steps.length ? `<ol class="plan">${plan.steps.map(planStep).join('')}</ol>` : '';
  // A goal or at least one step is enough for the section. With neither, nothing is written. No
  // count is passed, as the section mixes two kinds of content.
  return goalCard || steps ? section('goal-title', '目标与计划', undefined, goalCard + steps) : '';
}

function planStep({ title, status }: TaskPlanStep): string {
  // An unknown status gets the look of a pending step but keeps its own escaped name as the class.
  // The stylesheet colours steps by the classes completed and in_progress, so those names must
  // match there.
  const { mark, label } = stepLooks[status] ?? stepLooks.pending;
  const cells = `<span class="mark">${mark}</span><span class="step-title">${text(title)}</span><small>${label}</small>`;
  return `<li class="${text(status)}">${cells}</li>`;
}

export function conversation({ messages }: ReportedTask): string {
  // An empty list joins to an empty string, which brings in the note. The section itself is
  // written either way, with a count of 0.
  const content = messages.map(messageArticle).join('\n') || '<p class="note">该任务尚无对话内容。</p>';
  return section('conversation-title', '对话记录', messages.length, content);
}

function messageArticle(message: TaskMessage, index: number): string {
  // A message without a status counts as completed and so shows no status label.
  const { content, createdAt, status = 'completed', attachments = [] } = message;
  // Any role but user is shown as the assistant. The result is both the key into authors and the
  // class that the stylesheet uses.
  const role = message.role === 'user' ? 'user' : 'assistant';
  const header = [
    `<strong>${authors[role].name}</strong>`,
    `<time datetime="${text(createdAt)}">${text(displayDate(createdAt))}</time>`,
    status === 'completed' ? '' : `<em>${text(messageStatusLabels[status] ?? status)}</em>`,
    `<span class="number">#${index + 1}</span>`,
  ];
  // The content goes through the Markdown renderer, which does the escaping, so it must not be
  // escaped here too. The tags list this message's own attachments, unmerged and by name only.
  return `<article class="message ${role}">
<div class="avatar" aria-hidden="true">${authors[role].avatar}</div>
<div class="message-card">
<header>${header.join('')}</header>
<div class="message-copy markdown-body">${renderTaskMarkdown(content || '（空消息）')}</div>
${attachments.length > 0 ? tagRow(attachments.map(attachmentName)) : ''}</div>
</article>`;
}

export function deliverables({ artifacts }: ReportedTask): string {
  const cards = artifacts.map((artifact) => {
    const { status, name, path } = artifact;
    return card(
      status === 'ready' ? '已就绪' : '草稿',
      name,
      `${artifactTypeLabel(artifact)} · ${localFileName(path)}`,
    );
  });
  return cardSection('artifacts-title', '成果', cards);
}

export function attachments(task: ReportedTask): string {
  const cards = distinctAttachments(task).map((record) =>
    card(
      '附件',
      attachmentName(record),
      [attachmentKindLabels[record.kind], record.sizeLabel].filter(Boolean).join(' · '),
    ),
  );
  return cardSection('attachments-title', '附件', cards);
}

export function footer(version: string): string {
  return `<footer>
<p>这是任务在导出时刻的静态快照。报告不包含 API 密钥、系统提示词或附件原始内容；本地绝对路径已省略。</p>
<p>Quillfen ${text(version)}<br>单文件 HTML · 可离线打开与打印</p>
</footer>`;
}

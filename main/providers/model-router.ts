// What a turn needs of a model, and the order in which the configured providers are tried.

import { fileExtension } from '../../contracts/file-types.ts';
import type { HistoryMessage } from '../../contracts/run.ts';
import {
  MAX_CONTEXT_BUDGET_TOKENS,
  MIN_CONTEXT_BUDGET_TOKENS,
  type ProviderCandidate,
  type ProviderConfig,
  type ToolTransport,
  type VisionTransport,
} from '../../contracts/settings.ts';
import type { AttachmentRecord } from '../../contracts/task.ts';
import { clamp, isFiniteNumber } from '../../contracts/values.ts';

export interface TaskModelRequirements {
  visual: 'required' | 'optional' | 'none';
  /**
   * The bare estimate, without the margin and reserve that go into `minimumContextTokens`.
   */
  estimatedInputTokens: number;
  minimumContextTokens: number;
  toolIntensity: 'high' | 'standard';
  researchRequired: boolean;
}

export interface RankedProviderCandidate {
  candidate: ProviderCandidate;
  primary: boolean;
  /** Lower is better. */
  score: number;
  /** False when a hard requirement fails. */
  compatible: boolean;
  reasons: string[];
}

interface TurnDescription {
  prompt: string;
  history: readonly Pick<HistoryMessage, 'content'>[];
  attachments: readonly Pick<AttachmentRecord, 'name' | 'path' | 'kind'>[];
  researchRequired: boolean;
}

/**
 * One criterion's verdict on a provider. Scores add up across criteria, while a single
 * `incompatible` marks the whole provider.
 */
interface Finding {
  score: number;
  reason: string;
  incompatible?: true;
}

const RASTER_EXTENSIONS = ['.png', '.jpg', '.jpeg', '.webp', '.gif', '.bmp', '.tif', '.tiff'];
const VISUAL_INTENT =
  /截图|图片|图像|照片|图表|柱状图|折线图|热图|地图|版式|排版|布局|页面|颜色|红框|视觉|看图|识图|扫描件|figure|chart|image|screenshot|layout|visual/i;
const HIGH_TOOL_INTENT =
  /检索|搜索|查阅|核验|验证|分析|统计|运行|执行|创建|修改|写入|生成|导出|批量|自动化|数据库|网页|文献|文件|代码|命令|research|search|verify|analyse|analyze|execute|create|edit|write|export|automation/i;
const LONG_HISTORY_MESSAGES = 10;
const ESTIMATE_MARGIN = 1.35;
const RESERVE_TOKENS = { high: 24_000, standard: 12_000 };
const SHORTFALL_STEP_TOKENS = 8_000;
const MAX_HEADROOM_BONUS = 12;

/**
 * The weights keep the classes apart: a compatible provider scores at most 18 + 7 = 25, one with
 * too little context at least 501. Where vision is required, 1,000 puts a text-only provider
 * behind one that lacks a moderate amount of context.
 */
const VISION_FINDINGS: Record<'required' | 'optional', Record<VisionTransport, Finding>> = {
  required: {
    native: { score: 0, reason: '视觉能力已确认' },
    auto: { score: 18, reason: '视觉能力待运行时探测' },
    none: { score: 1_000, reason: '显式配置为仅文本', incompatible: true },
  },
  optional: {
    native: { score: 0, reason: '可保留视觉附件' },
    auto: { score: 4, reason: '视觉能力待运行时探测' },
    none: { score: 12, reason: '将使用文本/OCR 路径' },
  },
};
const TOOL_FINDINGS: Record<ToolTransport, Finding> = {
  auto: { score: 0, reason: '工具支持原生/宿主双路径' },
  native: { score: 2, reason: '工具仅使用原生协议' },
  text: { score: 7, reason: '工具使用宿主动作协议' },
};
const VISUAL_LABELS = { required: '视觉必需', optional: '视觉可选', none: '纯文本输入' };
const TOOL_LABELS = { high: '高工具强度', standard: '标准工具强度' };

const tokensLabel = (count: number) => `${count.toLocaleString('en-US')} tokens`;

/**
 * Counts Han characters in two ranges as one token each and other UTF-16 units as a quarter:
 * `土abcd` gives 1 + 4 / 4 = 2. The result is at least 1, even for empty text.
 */
function estimateTokens(text: string): number {
  let han = 0;
  for (let position = 0; position < text.length; position++) {
    const code = text.charCodeAt(position);
    if ((code >= 0x3400 && code <= 0x9fff) || (code >= 0xf900 && code <= 0xfaff)) han++;
  }
  return Math.max(1, Math.ceil(han + (text.length - han) / 4));
}

/** A PDF alone needs eyes only when the prompt asks about something visual. */
function visualNeed({ prompt, attachments }: TurnDescription): TaskModelRequirements['visual'] {
  const files = attachments.map(({ name, path, kind }) => ({ kind, extension: fileExtension(name || path) }));
  // One raster image settles it, whatever the prompt or the other files say.
  if (files.some(({ extension }) => RASTER_EXTENSIONS.includes(extension))) return 'required';
  const pdfs = files.filter(({ extension }) => extension === '.pdf');
  if (!pdfs.length) return 'none';
  // A PDF recorded as `image` or `raster` needs vision even when the prompt mentions nothing
  // visual.
  const isPicture = pdfs.some(({ kind }) => kind === 'image' || kind === 'raster');
  return isPicture || VISUAL_INTENT.test(prompt) ? 'required' : 'optional';
}

export function deriveTaskModelRequirements(turn: TurnDescription): TaskModelRequirements {
  const { prompt, history, attachments, researchRequired } = turn;
  const estimatedInputTokens = estimateTokens([...history.map(({ content }) => content), prompt].join('\n'));
  // One sign is enough, so a plain question in a history of ten or more messages is already high
  // intensity.
  const leansOnTools =
    researchRequired ||
    attachments.length > 0 ||
    HIGH_TOOL_INTENT.test(prompt) ||
    history.length >= LONG_HISTORY_MESSAGES;
  const toolIntensity = leansOnTools ? 'high' : 'standard';
  // The margin applies to the estimate alone, not to the reserve. For 10,000 estimated tokens at
  // standard intensity: 13,500 + 12,000 = 25,500, rounded up to 26,000.
  const needed = Math.ceil((estimatedInputTokens * ESTIMATE_MARGIN + RESERVE_TOKENS[toolIntensity]) / 1_000) * 1_000;
  // Capping at the largest budget means that a provider set to the maximum meets the requirement
  // even for a huge turn.
  const minimumContextTokens = clamp(needed, MIN_CONTEXT_BUDGET_TOKENS, MAX_CONTEXT_BUDGET_TOKENS);
  return { visual: visualNeed(turn), estimatedInputTokens, minimumContextTokens, toolIntensity, researchRequired };
}

function contextFinding({ contextBudgetTokens }: ProviderConfig, minimum: number): Finding {
  // A missing or non-finite budget counts as 0 and so falls short.
  const budget = isFiniteNumber(contextBudgetTokens) ? contextBudgetTokens : 0;
  if (budget < minimum) {
    // Each started step of 8,000 tokens adds a point: a budget of 8,000 against 25,000 lacks
    // 17,000, giving 503. A smaller gap therefore scores better.
    const shortfall = Math.ceil((minimum - budget) / SHORTFALL_STEP_TOKENS);
    return { score: 500 + shortfall, reason: `上下文预算不足 ${tokensLabel(minimum)}`, incompatible: true };
  }
  // Three points for each doubling over the minimum, rounded down: twice the need gives 3, sixteen
  // times reaches the cap of 12. The cap keeps sheer size from making up for the 18 points of
  // unproven vision.
  const bonus = clamp(Math.floor(Math.log2(budget / Math.max(1, minimum)) * 3), 0, MAX_HEADROOM_BONUS);
  return { score: -bonus, reason: `上下文预算满足 ${tokensLabel(minimum)}` };
}

function assessProvider(
  provider: ProviderConfig,
  { visual, minimumContextTokens, toolIntensity }: TaskModelRequirements,
) {
  // The order here is the order of `reasons`. The tool transport counts only at high intensity, so
  // a `text` provider loses nothing on a plain question.
  const findings = [
    ...(visual === 'none' ? [] : [VISION_FINDINGS[visual][provider.visionTransport]]),
    contextFinding(provider, minimumContextTokens),
    ...(toolIntensity === 'high' ? [TOOL_FINDINGS[provider.toolTransport]] : []),
  ];
  return {
    score: findings.reduce((sum, { score }) => sum + score, 0),
    compatible: !findings.some(({ incompatible }) => incompatible),
    reasons: findings.map(({ reason }) => reason),
  };
}

/** The user's own choice stays first whatever its score; nobody is dropped. */
export function rankProviderCandidates(
  candidates: readonly ProviderCandidate[],
  preferredProviderId: string,
  requirements: TaskModelRequirements,
): RankedProviderCandidate[] {
  const assessed = candidates.map((candidate) => ({
    candidate,
    primary: candidate.provider.id === preferredProviderId,
    ...assessProvider(candidate.provider, requirements),
  }));
  // The sort is stable, so equal scores keep the order of `candidates`. If no id matches the
  // preferred one, all providers end up here.
  const backups = assessed.filter(({ primary }) => !primary).sort((a, b) => a.score - b.score);
  return [...assessed.filter(({ primary }) => primary), ...backups];
}

export function taskModelRequirementLabel({
  visual,
  toolIntensity,
  minimumContextTokens,
}: TaskModelRequirements): string {
  return `${VISUAL_LABELS[visual]} · ${TOOL_LABELS[toolIntensity]} · 估算最低上下文 ${tokensLabel(minimumContextTokens)}`;
}

/**
 * Looks only at providers later in the order. `auto` counts as capable though unproven, and
 * `compatible` isn't consulted, so a match may still lack context.
 */
export function hasVisionCapableAlternative(routed: readonly RankedProviderCandidate[], currentIndex: number): boolean {
  return routed.slice(currentIndex + 1).some(({ candidate }) => candidate.provider.visionTransport !== 'none');
}

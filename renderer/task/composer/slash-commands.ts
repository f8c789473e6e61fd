/*
 * Holds the table of slash commands and the functions that look up, describe and run its rows. A
 * row does no work of its own beyond passing the call on to the composer scope, the task context
 * or the environment control, which arrive together as one CommandContext at the time of the call.
 * The table can therefore be a constant, while details and effects follow the task at hand.
 * Running a row empties the prompt box first and then calls its action, an order on which the
 * review command depends.
 */
import {
  ArchiveIcon,
  BookOpenTextIcon,
  BrainIcon,
  ChatIcon,
  ClockClockwiseIcon,
  CubeIcon,
  DesktopIcon,
  FilePlusIcon,
  FilesIcon,
  GaugeIcon,
  GitBranchIcon,
  GitDiffIcon,
  GitPullRequestIcon,
  type Icon,
  LightningIcon,
  ListChecksIcon,
  NotePencilIcon,
  PencilSimpleIcon,
  PlugsConnectedIcon,
  PulseIcon,
  PuzzlePieceIcon,
  TargetIcon,
  TerminalWindowIcon,
  TreeStructureIcon,
} from '@phosphor-icons/react';
import { shellLabel } from '../../kit/kit.ts';
import type { ComposerScope } from './composer-scope.ts';
import { togglePlanMode, toggleSpeed } from './preference-changes.ts';
import { effortLabels } from './preferences.ts';
import { type TaskContext, usedPercent } from './use-task-context.ts';
import type { TaskEnvironmentControl } from './use-task-environment.ts';

/**
 * Built by the caller for the task at hand; rows must read from it when they are called and keep
 * nothing between calls.
 */
export interface CommandContext {
  scope: ComposerScope;
  context: TaskContext;
  environment: TaskEnvironmentControl;
}

export interface SlashCommand {
  id: string;
  /**
   * Has to be in lower case, because typedCommand lowers only the prompt before it compares. It
   * must also be unique, as the first match wins.
   */
  command: string;
  label: string;
  detail: string;
  icon: Icon;
  /** Takes the place of `detail` where it has something to say about the task at hand. */
  liveDetail?: (commands: CommandContext) => string | undefined;
  /**
   * Returns nothing to wait for: an action that takes time has to report its own outcome, as the
   * one for /init does through send.
   */
  run: (commands: CommandContext) => void;
}

export const slashCommands: readonly SlashCommand[] = [
  {
    id: 'model',
    command: '/model',
    label: '模型',
    detail: '切换当前使用的模型',
    icon: CubeIcon,
    // An empty model name is passed over as well as a missing one, so the provider's name or the
    // request to choose a model appears instead.
    liveDetail: ({ scope }) => scope.activeProvider?.model || scope.activeProvider?.name || '选择模型',
    run: ({ scope }) => scope.toggleLayer('model'),
  },
  {
    id: 'status',
    command: '/status',
    label: '状态',
    detail: '显示任务状态、上下文用量和速度',
    icon: PulseIcon,
    run: ({ scope }) => scope.toggleLayer('status'),
  },
  {
    id: 'goal',
    command: '/goal',
    label: '目标',
    detail: '设置要持续追求的目标',
    icon: TargetIcon,
    // Without a goal this is undefined, and commandDetail falls back to the fixed text.
    liveDetail: ({ scope }) => scope.task.goal?.objective,
    run: ({ scope }) => scope.onGoal(),
  },
  {
    id: 'plan',
    command: '/plan',
    label: '计划模式',
    detail: '开启或关闭计划模式',
    icon: ListChecksIcon,
    // Names what running the command would do, not the mode that is on now.
    liveDetail: ({ scope }) => (scope.task.interactionMode === 'plan' ? '关闭计划模式' : '开启计划模式'),
    run: ({ scope }) => togglePlanMode(scope),
  },
  {
    id: 'rename',
    command: '/rename',
    label: '重命名',
    detail: '重命名当前任务',
    icon: PencilSimpleIcon,
    run: ({ scope }) => scope.onRename(),
  },
  {
    id: 'context',
    command: '/context',
    label: '上下文',
    detail: '查看窗口用量、摘要检查点与完整历史',
    icon: GaugeIcon,
    run: ({ scope }) => scope.toggleLayer('context'),
  },
  {
    id: 'compact',
    command: '/compact',
    label: '压缩',
    detail: '压缩当前任务的上下文',
    icon: GaugeIcon,
    // Until there are metrics this yields nothing to show, so the fixed text without a percentage
    // stands in.
    liveDetail: ({ context: { metrics } }) => metrics && `压缩当前任务的上下文（已使用 ${usedPercent(metrics)}%）`,
    run: ({ context }) => context.compactContext(),
  },
  {
    id: 'speed',
    command: '/fast',
    label: '快速',
    detail: '1.5× 速度，增加用量',
    icon: LightningIcon,
    // Speaks up only in fast mode, where the command would switch back. Otherwise the fixed text
    // announces the higher speed and its cost.
    liveDetail: ({ scope }) =>
      scope.task.agentPreferences.speedMode === 'fast' ? '当前 1.5× 速度，切换为标准速度' : undefined,
    run: ({ scope }) => toggleSpeed(scope),
  },
  {
    id: 'reasoning',
    command: '/reasoning',
    label: '推理',
    detail: '设置本任务的推理强度',
    icon: BrainIcon,
    liveDetail: ({ scope }) => effortLabels[scope.task.agentPreferences.reasoningEffort],
    run: ({ scope }) => scope.toggleLayer('reasoning'),
  },
  {
    id: 'mcp',
    command: '/mcp',
    label: 'MCP',
    detail: '显示 MCP 服务器状态',
    icon: PlugsConnectedIcon,
    run: ({ scope }) => scope.onSettings('mcp'),
  },
  {
    id: 'side',
    command: '/side',
    label: '侧边',
    detail: '发起临时侧边对话',
    icon: ChatIcon,
    // Called without a seed, so the side chat gets no text from the prompt box.
    run: ({ scope }) => scope.onQuickChat(),
  },
  {
    id: 'fork',
    command: '/fork',
    label: '创建任务分支',
    detail: '为当前任务创建可追溯分支',
    icon: GitBranchIcon,
    run: ({ scope }) => scope.onFork(),
  },
  {
    id: 'archive',
    command: '/archive',
    label: '归档',
    detail: '归档当前任务',
    icon: ArchiveIcon,
    run: ({ scope }) => scope.onArchive(),
  },
  {
    id: 'review',
    command: '/review',
    label: 'Git 只读审查',
    detail: '可在命令后补充审查要求',
    icon: GitPullRequestIcon,
    // Only prepares the prompt, so that the user can add instructions before sending. The text
    // survives because runSlashCommand has emptied the box beforehand. With its trailing space it
    // no longer equals the bare command, so typedCommand does not match it.
    run: ({ scope }) => {
      scope.setPrompt('/review ');
      scope.focusPrompt();
    },
  },
  {
    id: 'init',
    command: '/init',
    label: '初始化 AGENTS.md',
    detail: '仅在不存在时创建项目指令文件',
    icon: FilePlusIcon,
    run: ({ scope }) => initializeProjectInstructions(scope),
  },
  {
    id: 'local',
    command: '/local',
    label: 'Local 环境',
    detail: '在当前项目目录中工作',
    icon: DesktopIcon,
    // This row and the worktree one differ only in the mode they pass; the environment control
    // decides what the choice involves.
    run: ({ environment }) => environment.chooseMode('local'),
  },
  {
    id: 'worktree',
    command: '/worktree',
    label: 'Worktree 环境',
    detail: '创建或切换到独立 Git 工作树',
    icon: TreeStructureIcon,
    run: ({ environment }) => environment.chooseMode('worktree'),
  },
  {
    id: 'task',
    command: '/task',
    label: '新任务',
    detail: '在当前项目中开启空白任务',
    icon: NotePencilIcon,
    run: ({ scope }) => scope.onNewTask(),
  },
  {
    id: 'files',
    command: '/files',
    label: '项目文件',
    detail: '浏览、检索与预览当前项目',
    icon: FilesIcon,
    run: ({ scope }) => scope.onFiles(),
  },
  {
    id: 'terminal',
    command: '/terminal',
    label: '任务终端',
    detail: `打开绑定当前环境的 ${shellLabel}`,
    icon: TerminalWindowIcon,
    run: ({ scope }) => scope.onTerminal(),
  },
  {
    id: 'changes',
    command: '/changes',
    label: '变更审查',
    detail: '查看、撤销、暂存或提交改动',
    icon: GitDiffIcon,
    run: ({ scope }) => scope.onChanges(),
  },
  {
    id: 'skills',
    command: '/skills',
    label: '技能',
    detail: '管理专业能力与项目技能',
    icon: PuzzlePieceIcon,
    run: ({ scope }) => scope.onSkills(),
  },
  {
    id: 'research',
    command: '/research',
    label: '专业检索',
    detail: '打开文献、术语与权威来源',
    icon: BookOpenTextIcon,
    run: ({ scope }) => scope.onResearch(),
  },
  {
    id: 'automations',
    command: '/automations',
    label: '自动化',
    detail: '管理定时与无人值守任务',
    icon: ClockClockwiseIcon,
    run: ({ scope }) => scope.onAutomations(),
  },
];

/**
 * An empty live text counts as nothing to say, just like undefined, so a row always shows some
 * detail.
 */
export function commandDetail(row: SlashCommand, commands: CommandContext): string {
  return row.liveDetail?.(commands) || row.detail;
}

/** The command that a prompt spells out exactly. */
export function typedCommand(prompt: string): SlashCommand | undefined {
  // Case is ignored but spaces are not: "/Plan" finds the plan command, while "/plan " and "/plan
  // now" find none.
  return slashCommands.find(({ command }) => command === prompt.toLowerCase());
}

/**
 * Clearing has to come before the action. The other way round, the text that /review puts into the
 * box would be wiped at once.
 */
export function runSlashCommand(row: SlashCommand, commands: CommandContext): void {
  commands.scope.setPrompt('');
  // A command may take the composer off the page before it has reported its empty box.
  commands.scope.onDraft('');
  row.run(commands);
}

function initializeProjectInstructions({ task, requests, send, onToast }: ComposerScope): void {
  send('初始化项目指令失败', async () => {
    // An existing file is a normal result, not a failure: created is then false and the notice
    // says that nothing was overwritten. The task itself does not change, so there is no onTask
    // call.
    const { created } = await requests.initializeProjectInstructions(task.id);
    onToast(created ? '已创建 AGENTS.md 项目指令' : 'AGENTS.md 已存在，未覆盖原文件');
  });
}

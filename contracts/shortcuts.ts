/*
 * Defines the commands with their default keys and checks a user's overrides against them.
 * validateShortcutOverrides reads each entry through readAccelerators, then compares the keys of
 * all commands, defaults included, in assertNoConflict. Stored overrides that may hold editing
 * keys need withoutEditingKeys first, since validation throws on the first bad key and would
 * refuse the whole set. Keys are compared as plain texts, which works because the accepted grammar
 * gives a combination one spelling.
 */
import { distinct, isRecord, trimmedText } from './values.ts';

/** In the order of the settings page, which also decides which command a conflict names. */
export const shortcutCommands = [
  {
    id: 'commandPalette',
    category: '通用',
    label: '打开命令菜单',
    detail: '搜索并执行 Quillfen 命令',
    defaults: ['Ctrl+KeyK', 'Ctrl+Shift+KeyP'],
  },
  { id: 'settings', category: '通用', label: '打开设置', detail: '模型、连接、快捷键与更新', defaults: ['Ctrl+Comma'] },
  {
    id: 'keyboardShortcuts',
    category: '通用',
    label: '打开键盘快捷键',
    detail: '查找、自定义或重置键位',
    defaults: ['Ctrl+Shift+Slash'],
  },
  {
    id: 'openFolder',
    category: '通用',
    label: '打开项目文件夹',
    detail: '选择新的默认工作区',
    defaults: ['Ctrl+KeyO'],
  },
  {
    id: 'newTask',
    category: '任务',
    label: '新建任务',
    detail: '创建一个独立专业任务',
    defaults: ['Ctrl+KeyN', 'Ctrl+Shift+KeyO'],
  },
  {
    id: 'quickChat',
    category: '任务',
    label: '快速对话',
    detail: '不离开当前任务发起轻量对话',
    defaults: ['Ctrl+Alt+KeyN'],
  },
  {
    id: 'searchTasks',
    category: '任务',
    label: '搜索历史任务',
    detail: '检索标题、正文、成果、目标和分支',
    defaults: ['Ctrl+KeyG'],
  },
  {
    id: 'findCurrent',
    category: '任务',
    label: '在当前任务中查找',
    detail: '查找当前任务的对话、过程与成果',
    defaults: ['Ctrl+KeyF'],
  },
  {
    id: 'previousTask',
    category: '导航',
    label: '上一个任务',
    detail: '切换到前一个未归档任务',
    defaults: ['Ctrl+Shift+BracketLeft'],
  },
  {
    id: 'nextTask',
    category: '导航',
    label: '下一个任务',
    detail: '切换到下一个未归档任务',
    defaults: ['Ctrl+Shift+BracketRight'],
  },
  {
    id: 'navigateBack',
    category: '导航',
    label: '后退',
    detail: '返回任务浏览历史中的上一处',
    defaults: ['Ctrl+BracketLeft'],
  },
  {
    id: 'navigateForward',
    category: '导航',
    label: '前进',
    detail: '前往任务浏览历史中的下一处',
    defaults: ['Ctrl+BracketRight'],
  },
  { id: 'toggleSidebar', category: '视图', label: '切换左侧栏', detail: '显示或收起任务导航', defaults: ['Ctrl+KeyB'] },
  {
    id: 'toggleInspector',
    category: '视图',
    label: '切换专业能力面板',
    detail: '显示或收起右侧专业依据',
    defaults: ['Ctrl+Alt+KeyB'],
  },
  {
    id: 'toggleTerminal',
    category: '视图',
    label: '切换集成终端',
    detail: '在右侧工作区打开或收起当前任务终端',
    defaults: ['Ctrl+Backquote'],
  },
  {
    id: 'toggleBottomPanel',
    category: '视图',
    label: '切换底部面板',
    detail: '显示或收起底部工具面板',
    defaults: ['Ctrl+KeyJ'],
  },
  {
    id: 'reviewChanges',
    category: '视图',
    label: '打开变更审查',
    detail: '检查当前 Git 更改',
    defaults: ['Ctrl+Shift+KeyG'],
  },
  { id: 'zoomIn', category: '视图', label: '放大界面', detail: '提高当前窗口缩放比例', defaults: ['Ctrl+Equal'] },
  { id: 'zoomOut', category: '视图', label: '缩小界面', detail: '降低当前窗口缩放比例', defaults: ['Ctrl+Minus'] },
  { id: 'zoomReset', category: '视图', label: '重置界面缩放', detail: '恢复 100% 界面比例', defaults: ['Ctrl+Digit0'] },
] as const;

/**
 * Derived from the table, so a new row there extends the id type and the permitted override keys.
 */
export type ShortcutCommand = (typeof shortcutCommands)[number];
export type ShortcutCommandId = ShortcutCommand['id'];

/** An entry replaces the command's defaults; an empty one leaves it unbound. */
export type ShortcutOverrides = Partial<Record<ShortcutCommandId, string[]>>;

/**
 * A Map finds only the ids put into it. With a plain object, a lookup of "constructor" would hit
 * an inherited member and pass for a command.
 */
export const shortcutDefaults: ReadonlyMap<string, readonly string[]> = new Map(
  shortcutCommands.map(({ id, defaults }) => [id, defaults]),
);

export const MAX_ACCELERATORS = 2;

/**
 * The order Ctrl, Alt, Shift is fixed, so "Ctrl+Shift+Alt+KeyK" is refused. The anchors matter as
 * well: without the final one, "Ctrl+F13" would pass as "Ctrl+F1".
 */
const ACCELERATOR =
  /^Ctrl(\+Alt)?(\+Shift)?\+(Key[A-Z]|Digit\d|F([1-9]|1[0-2])|Bracket(Left|Right)|Backquote|Comma|Slash|Equal|Minus|Semicolon|Quote|Backslash|Period|Arrow(Left|Right|Up|Down)|Space|Delete|Home|End|Page(Up|Down))$/;

/** Every text of the window is edited with these. */
const EDITING_KEY = /^Ctrl\+Key[ACVXYZ]$/;

export function isAccelerator(text: string): boolean {
  return ACCELERATOR.test(text);
}

function isShortcutCommandId(id: string): id is ShortcutCommandId {
  return shortcutDefaults.has(id);
}

/**
 * The limit applies to the list as given, so two different keys and a repeat are already too many.
 * Trimming comes before the removal of repeats, so that "Ctrl+KeyN " and "Ctrl+KeyN" count as one.
 */
function readAccelerators(value: unknown): string[] {
  if (!Array.isArray(value) || value.length > MAX_ACCELERATORS) throw new Error('每项命令最多设置两个快捷键。');
  const accelerators = distinct(value.map((item) => trimmedText(item)));
  if (!accelerators.every(isAccelerator)) throw new Error('快捷键必须包含 Ctrl，并使用受支持的非系统保留按键。');
  // Ctrl+KeyC fits the general grammar, so it needs this second test, which also gives a message
  // of its own.
  if (accelerators.some((key) => EDITING_KEY.test(key))) {
    throw new Error('Ctrl 与 A、C、V、X、Y 或 Z 用于编辑文字，不能设为快捷键。');
  }
  return accelerators;
}

/**
 * Gives each key to the first command in table order that uses it and throws when a second one
 * claims it. If commandPalette takes Ctrl+Equal, the clash appears at zoomIn, whose default it is,
 * and the message names commandPalette. Two equal defaults in the table would make even an empty
 * set of overrides fail.
 */
function assertNoConflict(overrides: ShortcutOverrides): void {
  const owners = new Map<string, ShortcutCommandId>();
  for (const { id, defaults } of shortcutCommands) {
    // Defaults step in only for an absent entry. An empty list claims nothing, which frees that
    // command's default keys for others.
    for (const accelerator of overrides[id] ?? defaults) {
      // A key listed twice for one command would clash with itself here, so readAccelerators has
      // to remove repeats beforehand.
      const owner = owners.get(accelerator);
      if (owner) throw new Error(`快捷键 ${accelerator} 与命令 ${owner} 冲突。`);
      owners.set(accelerator, id);
    }
  }
}

/**
 * Returns a new object with just the commands that were given, so the others keep following the
 * defaults.
 */
export function validateShortcutOverrides(value: unknown): ShortcutOverrides {
  if (!isRecord(value)) throw new Error('快捷键配置格式无效。');
  const overrides: ShortcutOverrides = {};
  for (const [id, accelerators] of Object.entries(value)) {
    if (!isShortcutCommandId(id)) throw new Error(`未知快捷键命令：${id}`);
    overrides[id] = readAccelerators(accelerators);
  }
  // Runs once all entries are read, so two commands can swap keys whatever the order of the
  // entries.
  assertNoConflict(overrides);
  return overrides;
}

/** Editing keys could be bound once. Such a binding goes alone, and the others stay. */
export function withoutEditingKeys(stored: unknown): unknown {
  // Anything malformed passes through unchanged, here and in `kept`, and is left for
  // validateShortcutOverrides to refuse.
  if (!isRecord(stored)) return stored;
  const kept = (value: unknown) =>
    Array.isArray(value) ? value.filter((key) => !EDITING_KEY.test(trimmedText(key))) : value;
  // A command that loses its last key keeps an empty list. It stays unbound and doesn't return to
  // its defaults, which another command may have taken over.
  return Object.fromEntries(Object.entries(stored).map(([id, value]) => [id, kept(value)]));
}

/*
 * Defines the sections of the settings page, apart from the model providers, and ties each to the
 * panel it shows. The array is the source of the ids: `as const` keeps them as literals while
 * `satisfies` still checks each entry's shape. `SectionId` is derived from them, and
 * `sectionPanels` must have an entry for every one, so a new section needs both an array entry and
 * a panel to compile. The imports sit inside functions, so a panel's module is not fetched when
 * this table is built.
 */
import {
  ArrowsClockwiseIcon,
  BroadcastIcon,
  EyeIcon,
  GearSixIcon,
  type Icon,
  KeyboardIcon,
  PaletteIcon,
  PlugsConnectedIcon,
  PuzzlePieceIcon,
} from '@phosphor-icons/react';
import type { ComponentType } from 'react';
import { surface } from '../../shell/lazy-surface.tsx';

/**
 * Used only to check the array. Annotating the array with it instead would widen every `id` to
 * `string` and take the exact ids from `SectionId`.
 */
interface SettingsSection {
  id: string;
  group: '个人' | '集成';
  title: string;
  subtitle: string;
  /**
   * The component itself, not a rendered element, so whoever draws the navigation can choose its
   * size and weight.
   */
  icon: Icon;
  /** What the navigation's search finds it by. */
  keywords: readonly string[];
}

/** In the order of the navigation. The model providers follow them with a directory of their own. */
export const settingsSections = [
  {
    id: 'general',
    group: '个人',
    title: '常规',
    subtitle: '控制窗口行为与桌面运行方式',
    icon: GearSixIcon,
    keywords: ['常规', '窗口', '运行'],
  },
  {
    id: 'appearance',
    group: '个人',
    title: '外观',
    subtitle: '主题、颜色和全屏动态画面',
    icon: PaletteIcon,
    keywords: ['外观', '主题', '背景', '颜色', '动效'],
  },
  {
    id: 'shortcuts',
    group: '个人',
    title: '键盘快捷键',
    subtitle: '查找、自定义、禁用或重置桌面命令键位',
    icon: KeyboardIcon,
    keywords: ['键盘快捷键', '快捷键', '键位'],
  },
  {
    id: 'updates',
    group: '个人',
    title: '更新',
    subtitle: '手动检查更新，安装前执行完整性与签名校验',
    icon: ArrowsClockwiseIcon,
    keywords: ['更新', '版本'],
  },
  {
    id: 'vision',
    group: '集成',
    title: '本地视觉',
    subtitle: '轻量解析随应用提供；视觉模型通过已配置的本地服务按需调用',
    icon: EyeIcon,
    keywords: ['本地视觉', '视觉模型', 'OCR', '图像', 'GIS'],
  },
  {
    id: 'mcp',
    group: '集成',
    title: 'MCP 连接',
    subtitle: '连接第三方工具与上下文，外部操作遵循审批策略',
    icon: PlugsConnectedIcon,
    keywords: ['MCP 连接', 'MCP', '连接'],
  },
  {
    id: 'agent-reach',
    group: '集成',
    title: '跨平台渠道',
    subtitle: '检查各渠道状态并使用已就绪的只读后端',
    icon: BroadcastIcon,
    keywords: ['Agent Reach', '跨平台', '渠道'],
  },
  {
    id: 'plugins',
    group: '集成',
    title: '插件',
    subtitle: '管理可调用的本地与在线工具、外部扩展和技能包',
    icon: PuzzlePieceIcon,
    keywords: ['插件', 'Skills', '扩展'],
  },
] as const satisfies readonly SettingsSection[];

/**
 * Indexing the tuple by `number` gives the union of its entries, and `['id']` the union of their
 * ids, such as 'general' or 'mcp'.
 */
export type SectionId = (typeof settingsSections)[number]['id'];

/** What each section shows, loaded on first use.  */
export const sectionPanels: Record<SectionId, ComponentType> = {
  general: surface(() => import('./GeneralSettings.tsx'), 'GeneralSettings'),
  appearance: surface(() => import('../../shell/appearance/AppearanceSettingsPanel.tsx'), 'AppearanceSettingsPanel'),
  shortcuts: surface(() => import('./ShortcutSettings.tsx'), 'ShortcutSettings'),
  'agent-reach': surface(() => import('./AgentReachPanel.tsx'), 'AgentReachPanel'),
  updates: surface(() => import('./UpdateSettings.tsx'), 'UpdateSettings'),
  vision: surface(() => import('./vision/LocalVisionPanel.tsx'), 'LocalVisionPanel'),
  mcp: surface(() => import('../extensions/servers/McpPanel.tsx'), 'McpPanel'),
  plugins: surface(() => import('../extensions/plugins/PluginPanel.tsx'), 'PluginPanel'),
};

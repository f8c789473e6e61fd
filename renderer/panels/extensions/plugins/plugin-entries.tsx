/*
 * Draws the entries for installed plugins: a full card for an extension and a shorter one for a
 * skill bundle. Both share the folder and removal buttons, and only the card lists the MCP
 * services that the plugin offers. All actions go through the panel object, whose busy keys,
 * server list and armed id decide how each button looks.
 */
import { PuzzlePieceIcon, SparkleIcon } from '@phosphor-icons/react';
import {
  type McpServerStatus,
  type PluginMcpPreview,
  type PluginRecord,
  type PluginSource,
  pluginServerName,
} from '../../../../contracts/extensions.ts';
import { Spinner, TextButton } from '../../../kit/kit.ts';
import { Entry } from '../Entry.tsx';
import { skillToolkits } from '../extension-tables.ts';
import { type Plugins, serviceKey } from './use-plugins.ts';

interface PluginProps {
  plugin: PluginRecord;
  panel: Plugins;
}

/**
 * Typed as a full Record, so a new plugin source does not compile until it has a label here.
 */
const pluginSourceLabels: Record<PluginSource, string> = {
  workspace: '当前项目',
  quillfen: '本机安装',
  codex: '兼容包',
  builtin: '本地内置',
};

/**
 * Partial on purpose: a status without an entry falls back to the plain enable label in
 * ServiceRow.
 */
const serviceActions: Partial<Record<McpServerStatus, string>> = { connected: '已连接', failed: '重试连接' };

function ServiceRow({
  plugin,
  panel,
  service: { name, transport, target },
}: PluginProps & { service: PluginMcpPreview }) {
  // A plugin's service and its running server are tied together only by the name that
  // pluginServerName builds. The status is undefined when no server has that name, and the row
  // then offers to enable the service.
  const status = panel.servers.find((server) => server.name === pluginServerName(plugin.name, name))?.status;
  return (
    <li>
      <span className="label">
        {name}
        <small className="clip" title={target}>
          {transport === 'stdio' ? '本地命令' : '在线服务'} · {target}
        </small>
      </span>
      <TextButton disabled={panel.isBusy || status === 'connected'} onClick={() => panel.activate(plugin, name)}>
        {panel.busyKeys.includes(serviceKey(plugin, name)) && <Spinner />}
        {(status && serviceActions[status]) ?? '启用'}
      </TextButton>
    </li>
  );
}

function FolderActions({ plugin, panel, openLabel }: PluginProps & { openLabel: string }) {
  // Removal takes two clicks: the first arms this plugin and turns the button to its danger look,
  // the second removes it. As there is one armed id for the whole panel, arming another plugin
  // puts this button back.
  const isArmed = panel.armedId === plugin.id;
  return (
    <div className="folder-actions">
      <TextButton className="quiet" onClick={() => panel.openFolder(plugin.id)}>
        {openLabel}
      </TextButton>
      {plugin.managed && (
        <TextButton className={isArmed ? 'danger' : 'quiet'} onClick={() => panel.remove(plugin.id)}>
          {isArmed ? '确认移除' : '移除'}
        </TextButton>
      )}
    </div>
  );
}

/**
 * The services go in the slot below the text and are drawn only when hasMcp is set. The marks
 * follow the flags one by one, so a plugin with no skills and no flags shows an empty list of
 * marks.
 */
export function ExtensionCard({ plugin, panel }: PluginProps) {
  return (
    <Entry
      icon={PuzzlePieceIcon}
      title={plugin.displayName ?? plugin.name}
      remark={`v${plugin.version} · ${pluginSourceLabels[plugin.source]}`}
      description={plugin.description}
      action={<FolderActions plugin={plugin} panel={panel} openLabel="打开目录" />}
      below={
        plugin.hasMcp && (
          <ul className="plugin-services">
            {plugin.mcpServers.map((service) => (
              <ServiceRow key={service.name} plugin={plugin} panel={panel} service={service} />
            ))}
          </ul>
        )
      }
    >
      <ul className="extension-marks">
        {plugin.skillCount > 0 && <li>{plugin.skillCount} 项技能</li>}
        {plugin.hasMcp && <li>{plugin.mcpServers.length} 个可接入服务</li>}
        {plugin.hasApp && <li>应用声明待配置</li>}
        {plugin.hasHooks && <li className="caution">钩子未执行</li>}
      </ul>
    </Entry>
  );
}

export function SkillBundleRow({ plugin, panel }: PluginProps) {
  // Looked up by the plugin's name, not its id. A bundle missing from the table gets its own name
  // and the sparkle icon.
  const toolkit = skillToolkits[plugin.name];
  return (
    <Entry
      icon={toolkit?.icon ?? SparkleIcon}
      title={toolkit?.label ?? plugin.name}
      remark={`${plugin.skillCount} 项技能 · ${pluginSourceLabels[plugin.source]}`}
      description={plugin.description}
      action={<FolderActions plugin={plugin} panel={panel} openLabel="查看" />}
    />
  );
}

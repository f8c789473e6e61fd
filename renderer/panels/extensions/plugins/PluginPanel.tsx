/*
 * Lays out the plugin page from one usePlugins state, which is handed down to each card and row so
 * that they share busy keys, errors and the armed removal. Packs are split by online, and plugins
 * by whether they carry anything besides skills. The lists are derived again on each render, so a
 * reload or a switched pack needs no further bookkeeping here. Errors from loading and from
 * actions come out in one place at the end.
 */
import '../extensions.css';

import { ArrowsClockwiseIcon, FolderPlusIcon } from '@phosphor-icons/react';
import type { PluginRecord } from '../../../../contracts/extensions.ts';
import { classNames, Spinner, TextButton } from '../../../kit/kit.ts';
import { useShellState } from '../../../shell/shell-context.ts';
import { selectShownTaskId } from '../../../shell/state/selectors.ts';
import { Notice, SettingGroup } from '../../pieces/pieces.ts';
import { Disclosure } from '../Disclosure.tsx';
import { PanelError } from '../PanelError.tsx';
import { countTools } from '../pack-tools.ts';
import { NativePluginCard } from './NativePluginCard.tsx';
import { ExtensionCard, SkillBundleRow } from './plugin-entries.tsx';
import { usePlugins } from './use-plugins.ts';

/**
 * A plugin counts as a bundle only if all three flags are false. One with skills and hooks, for
 * example, is listed among the extensions instead.
 */
const isSkillBundle = ({ hasMcp, hasApp, hasHooks }: PluginRecord) => !hasMcp && !hasApp && !hasHooks;

export function PluginPanel() {
  // The shown task's id goes into the hook, because listing, installing and binding are all asked
  // for on behalf of a task.
  const panel = usePlugins(useShellState(selectShownTaskId));
  const { packs, plugins, loading } = panel;
  // Both halves use the same flag, so each pack lands in exactly one of them. Online packs are
  // drawn first, although the hint counts the local ones first.
  const onlinePacks = packs.filter(({ online }) => online);
  const localPacks = packs.filter(({ online }) => !online);
  const skillBundles = plugins.filter(isSkillBundle);
  // The exact complement of the bundles, so no plugin is shown twice or dropped.
  const extensions = plugins.filter((plugin) => !isSkillBundle(plugin));
  // The extension group disappears when it is empty, while the skill bundles keep their heading.
  // The busy notice needs an empty pack list too, so a refresh does not put it above cards already
  // shown.
  return (
    <div className="extensions">
      <header className="extensions-header">
        <div>
          <h1>插件</h1>
          <p className="hint">本地可调用工具与技能包分开管理</p>
        </div>
        <TextButton className="quiet" disabled={loading} onClick={panel.reload}>
          <ArrowsClockwiseIcon className={classNames('icon', loading && 'spinner')} />
          刷新
        </TextButton>
        <TextButton className="primary" disabled={panel.isInstalling} onClick={panel.install}>
          {panel.isInstalling ? <Spinner /> : <FolderPlusIcon />}
          从文件夹安装
        </TextButton>
      </header>
      <SettingGroup
        title="原生工具插件"
        hint={`${localPacks.length} 组本地 · ${onlinePacks.length} 组在线 · ${countTools(packs)} 项可调用工具`}
      >
        {[...onlinePacks, ...localPacks].map((pack) => (
          <NativePluginCard key={pack.id} pack={pack} panel={panel} />
        ))}
      </SettingGroup>
      {extensions.length > 0 && (
        <SettingGroup title="已安装扩展" hint={`${extensions.length} 个`}>
          {extensions.map((plugin) => (
            <ExtensionCard key={plugin.id} plugin={plugin} panel={panel} />
          ))}
        </SettingGroup>
      )}
      <Disclosure title="技能包" remark={`${skillBundles.length} 组说明性技能，自动加载到相应任务`}>
        {skillBundles.map((plugin) => (
          <SkillBundleRow key={plugin.id} plugin={plugin} panel={panel} />
        ))}
      </Disclosure>
      <SettingGroup
        title="执行边界"
        hint="启用后，离线插件只访问本地输入或受限工作区；联网插件只读取公开接口。外部扩展仍需单独配置；仅有技能文件的能力包不会冒充可执行插件。"
      />
      {loading && packs.length === 0 && <Notice tone="busy">正在发现插件</Notice>}
      <PanelError text={panel.error} />
    </div>
  );
}

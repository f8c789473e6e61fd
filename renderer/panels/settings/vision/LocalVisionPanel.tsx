/*
 * Shows the settings for local image understanding and saves each change at once.
 * `LocalVisionPanel` holds the one save queue; its value feeds every control, and every control
 * reports a partial change through `saveLocalVision`, which merges it into the whole `localVision`
 * object. `LocalModels` lists the models to choose from, worked out from the providers in the
 * shell's settings rather than stored here, and leads to the provider settings when there are
 * none.
 */
import './local-vision.css';

import { CheckIcon } from '@phosphor-icons/react';
import { use, useState } from 'react';
import type { LocalVisionSettings, PublicProvider } from '../../../../contracts/settings.ts';
import { classNames, ProviderBrandMark, Spinner, TextButton } from '../../../kit/kit.ts';
import { useShell, useShellState } from '../../../shell/shell-context.ts';
import { ChoiceGroup, Notice, SettingGroup, useOrderedSaves } from '../../pieces/pieces.ts';
import { OpenProvidersContext } from '../open-providers.ts';
import { isProviderOnline } from '../providers/provider-draft.ts';

/**
 * The values are saved as `vision.mode`. `as const` keeps them as literals, so the choice passed
 * to `onChange` has the type of the setting and not just `string`.
 */
const localVisionModes = [
  { value: 'auto', label: '自动', hint: '视觉任务优先使用已选本地模型；不可用时回到当前在线模型。' },
  { value: 'local-only', label: '完全本地', hint: '图片和视觉提示只交给已选本地模型，不发送给在线模型。' },
  { value: 'online-first', label: '在线优先', hint: '沿用当前在线模型；本地模型仅在允许故障转移时作为备用。' },
] as const;

const localVisionQualities = [
  { value: 'fast', label: '快速', hint: '减少视觉预处理，适合界面截图和简单图片。' },
  { value: 'balanced', label: '均衡', hint: '推荐。兼顾识别速度、OCR 与图表细节。' },
  { value: 'precise', label: '精细', hint: '保留更多图像细节，适合图表、地图和复杂版面。' },
] as const;

/**
 * Each `key` is the name of a boolean field in the settings: the switch reads `vision[key]` and
 * writes the same field, so a new entry here needs a field of that name.
 */
const localVisionToggles = [
  { key: 'enableOcr', label: 'OCR 文字识别', hint: '识别扫描件、截图和图表中的中英文文字。' },
  { key: 'enableDocumentParsing', label: '文档原生解析', hint: '先提取 PDF、Office 等可读结构，再调用视觉模型。' },
  { key: 'enableGisMetadata', label: 'GIS 与影像元数据', hint: '保留坐标系、波段、范围和栅格信息。' },
] as const;

type SaveChange = (change: Partial<LocalVisionSettings>) => void;

/**
 * A provider must be local and online as the draft rules define it. Its vision transport only has
 * to differ from 'none', so 'auto' is let through even though nothing here confirms that the model
 * can see images.
 */
function eligibleLocalVisionProviders(providers: PublicProvider[]): PublicProvider[] {
  return providers.filter(
    (provider) => provider.region === 'local' && provider.visionTransport !== 'none' && isProviderOnline(provider),
  );
}

function LocalModels({ vision, onChange }: { vision: LocalVisionSettings; onChange: SaveChange }) {
  const providers = useShellState((state) => state.settings.providers);
  const openProviders = use(OpenProvidersContext);
  // One choice for each selected model, not for each provider: a local service with two selected
  // models gives two buttons, both under its name.
  const models = eligibleLocalVisionProviders(providers).flatMap((provider) =>
    provider.selectedModels.map((model) => {
      // Both parts must match, because two local services may offer a model of the same name.
      return { provider, model, isChosen: provider.id === vision.localProviderId && model === vision.localModel };
    }),
  );
  // Taken from the list, not from the saved choice alone. If the chosen model is deselected or its
  // provider goes offline, it leaves the list and the sign returns to 未配置, while the saved ids
  // stay as they are.
  const isReady = models.some(({ isChosen }) => isChosen);
  // Prefers the provider with the id 'ollama' and otherwise takes the first local one. It searches
  // all providers, not the eligible ones, since the button appears just when none is eligible.
  const configureLocalService = () =>
    openProviders?.(providers.find(({ id }) => id === 'ollama') ?? providers.find(({ region }) => region === 'local'));

  return (
    <SettingGroup
      title="本地视觉模型"
      hint="这里只显示已完成配置、已明确勾选且允许视觉输入的本地模型。"
      action={<span className={classNames('sign', isReady && 'good')}>{isReady ? '已就绪' : '未配置'}</span>}
    >
      {models.length > 0 ? (
        <div className="choice-group">
          {models.map(({ provider, model, isChosen }) => (
            <button
              key={`${provider.id} ${model}`}
              type="button"
              className="choice vision-model"
              aria-pressed={isChosen}
              onClick={() => onChange({ localProviderId: provider.id, localModel: model })}
            >
              <ProviderBrandMark provider={provider} colored />
              <b>{provider.name}</b>
              <span className="sign">
                {isChosen && <CheckIcon weight="bold" />}
                <span className="aside">本地</span>
              </span>
              <span className="hint">{model}</span>
            </button>
          ))}
        </div>
      ) : (
        <div className="empty">
          <strong>尚无可用的本地视觉模型</strong>
          <p>先配置 Ollama 或 LM Studio，并勾选一个支持图像输入的模型。Quillfen 不会自动搜索或下载模型。</p>
          <TextButton onClick={configureLocalService}>配置本地服务</TextButton>
        </div>
      )}
    </SettingGroup>
  );
}

/**
 * The groups without children only inform; the others edit one part of `vision` each.
 */
export function LocalVisionPanel() {
  const shell = useShell();
  const [error, setError] = useState('');
  const saves = useOrderedSaves({
    stored: useShellState((state) => state.settings.localVision),
    // The whole object is sent, not the single change. Without the desktop it is laid over the
    // settings as they are at the time of saving, so that a change made elsewhere since the last
    // render is not lost.
    save: async (localVision) =>
      (await window.quillfen?.saveSettings({ localVision })) ?? { ...shell.store.get().settings, localVision },
    onSaved: shell.replaceSettings,
    fallback: '本地视觉设置保存失败。',
    onError: setError,
    keepsUnsaved: true,
  });
  // The controls show the queue's value and not the stored setting, so they follow what the queue
  // holds.
  const vision = saves.value;
  // Merges into the value that the queue passes in, not into the rendered `vision`. Two switches
  // changed in quick succession thus both count, where a copy from the last render could put the
  // first one back.
  const saveLocalVision: SaveChange = (change) => saves.change((current) => ({ ...current, ...change }));

  return (
    <div className="local-vision">
      <SettingGroup
        title="轻量核心，不捆绑大模型"
        hint="Quillfen 负责 OCR、文档与 GIS 预处理；视觉模型通过你已配置的 Ollama 或 LM Studio 按需调用，安装包不会因此变大。"
        action={<span className="sign">零模型内置</span>}
      />
      <SettingGroup
        title="处理方式"
        hint="只对含图片、扫描件、地图或视频帧的任务生效。"
        action={saves.saving && <Spinner />}
      >
        <ChoiceGroup
          label="本地视觉处理方式"
          choices={localVisionModes}
          value={vision.mode}
          onChange={(mode) => saveLocalVision({ mode })}
        />
      </SettingGroup>
      <LocalModels vision={vision} onChange={saveLocalVision} />
      <SettingGroup title="识别质量" hint="决定本地预处理保留多少视觉细节。">
        <ChoiceGroup
          label="识别质量"
          choices={localVisionQualities}
          value={vision.quality}
          onChange={(quality) => saveLocalVision({ quality })}
        />
      </SettingGroup>
      <SettingGroup title="轻量预处理" hint="这些能力随应用提供，不需要下载大模型。">
        {localVisionToggles.map(({ key, label, hint }) => (
          <label key={key} className="vision-toggle">
            <span>
              {label}
              <span className="hint">{hint}</span>
            </span>
            <input
              className="switch"
              type="checkbox"
              role="switch"
              checked={vision[key]}
              onChange={({ target }) => saveLocalVision({ [key]: target.checked })}
            />
          </label>
        ))}
      </SettingGroup>
      <SettingGroup
        title="模型与权重由本地服务管理"
        hint="卸载或更换模型不会影响 Quillfen；大型权重不进入安装包，也不会被同步到身份空间。"
      />
      <footer className="sticky-notice">
        <Notice tone="danger">{error}</Notice>
      </footer>
    </div>
  );
}

/*
 * Builds a ready-made bootstrap state without asking any backend: default vault and settings,
 * overlaid with a sample project, providers, one detailed task and four plain list tasks.
 * demoSnapshot pulls these together, taking its tasks from the sibling module and its providers
 * from demoProviders. The list tasks are dated by counting days back from the call, so they keep
 * their relative age whenever the page is opened.
 */
import type { BootstrapSnapshot } from '../../../contracts/bridge.ts';
import { DEFAULT_PROVIDER_ID, providerDefaults } from '../../../contracts/provider-presets.ts';
import { DEFAULT_CONTEXT_BUDGET_TOKENS, type PublicProvider } from '../../../contracts/settings.ts';
import { baseName } from '../../kit/kit.ts';
import { defaultVaultState, emptySettings } from '../state/initial-state.ts';
import { DEMO_PROJECT_PATH, demoListTask, demoTask } from './demo-task.ts';

const demoModels: Record<string, string> = { openai: 'gpt-5.6-terra' };

function demoProviders(): PublicProvider[] {
  return providerDefaults().map((preset) => {
    // Just the default provider counts as configured; the others stay listed with no key and no
    // selected models.
    const hasApiKey = preset.id === DEFAULT_PROVIDER_ID;
    // An entry in demoModels wins over the preset's own model, and the result is also the one
    // selected model.
    const model = demoModels[preset.id] ?? preset.model;
    return {
      ...preset,
      model,
      hasApiKey,
      configured: hasApiKey,
      selectedModels: hasApiKey ? [model] : [],
      contextBudgetTokens: DEFAULT_CONTEXT_BUDGET_TOKENS,
    };
  });
}

/** What the page starts from when it is opened outside the application. */
export function demoSnapshot(): Omit<BootstrapSnapshot, 'dataRecovery'> & Partial<BootstrapSnapshot> {
  return {
    localVault: { ...defaultVaultState, device: { id: 'demo-device', name: '此电脑', platform: 'Windows 11' } },
    settings: {
      ...emptySettings,
      activeProviderId: DEFAULT_PROVIDER_ID,
      workspacePath: DEMO_PROJECT_PATH,
      recentWorkspaces: [
        { name: baseName(DEMO_PROJECT_PATH), path: DEMO_PROJECT_PATH, lastOpenedAt: new Date().toISOString() },
      ],
      professionalProfile: '土壤与植物营养',
      providers: demoProviders(),
    },
    tasks: [
      demoTask(),
      demoListTask('东北黑土有机碳时空变化研究', 1),
      demoListTask('整理 2024 采样数据并建模分析', 2),
      demoListTask('撰写土壤碳循环综述初稿', 3),
      demoListTask('稻田土壤氮素平衡估算', 5),
    ],
  };
}

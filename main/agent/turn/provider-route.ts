// Which providers a turn tries, and in which order.

import type { ProviderCandidate, ProviderConfig, PublicSettings } from '../../../contracts/settings.ts';
import {
  deriveTaskModelRequirements,
  type RankedProviderCandidate,
  rankProviderCandidates,
  type TaskModelRequirements,
  taskModelRequirementLabel,
} from '../../providers/model-router.ts';
import { demandsLiterature } from '../attempt/turn-intent.ts';
import { type Run, updateActivity } from '../run.ts';

/**
 * Caps how many backups the activity text names: with six ranked candidates, `slice(1, 4)` names
 * the second to the fourth.
 */
const MAX_NAMED_BACKUPS = 3;

export interface ProviderRoute {
  ownProvider: ProviderConfig;
  requirements: TaskModelRequirements;
  /** Empty in demo mode. */
  ranked: RankedProviderCandidate[];
  /** Automatic failover is on and has somewhere to go. */
  hasBackups: boolean;
  /** The turn needs vision, images may not leave the machine, and no local model can see. */
  localVisionMissing: boolean;
}

/**
 * Narrows the store's candidates by the failover and local vision settings, then has the rest
 * ranked against the turn's requirements. `announceRoute` reports the result, and
 * `answerWithFailover` walks `ranked` from the front.
 */
export function routeTurn({ store, prepared }: Run): ProviderRoute {
  const { providerId, prompt, history, attachments } = prepared;
  const own = store.providerRuntime(providerId);
  const settings = store.publicSettings();
  const researchRequired = demandsLiterature(prepared);
  const requirements = deriveTaskModelRequirements({ prompt, history, attachments, researchRequired });

  const usable = store.providerCandidates(providerId);
  // With failover off, the list holds at most the chosen provider, and is empty when that one
  // isn't usable.
  const usual = settings.autoFailover
    ? usable
    : usable.filter(({ provider }) => own.usable && provider.id === providerId);
  // The local vision setting counts only for turns that require vision; for others the mode is
  // `online-first`, whatever was chosen.
  const visionMode = requirements.visual === 'required' ? settings.localVision.mode : 'online-first';
  // Searched in `usable` and not in `usual`, so a local model can serve images even when failover
  // is off.
  const local = visionMode === 'online-first' ? undefined : localVisionCandidate(settings, usable);
  // Under `local-only` no remote candidate remains, even if no local one was found. Otherwise the
  // local provider is left out here, because it is put in front below and would be tried twice.
  const remote = visionMode === 'local-only' ? [] : usual.filter(({ provider }) => provider.id !== local?.provider.id);

  const ranked = rankProviderCandidates(
    local ? [local, ...remote] : remote,
    local?.provider.id ?? providerId,
    requirements,
  );
  return {
    ownProvider: own.provider,
    requirements,
    ranked,
    hasBackups: settings.autoFailover && ranked.length > 1,
    localVisionMissing: visionMode === 'local-only' && !local,
  };
}

function localVisionCandidate(settings: PublicSettings, usable: ProviderCandidate[]): ProviderCandidate | undefined {
  const { localProviderId, localModel } = settings.localVision;
  const chosen = settings.providers.find(({ id }) => id === localProviderId);
  // A provider that isn't found has no region, so it fails this test too, and the next line can
  // read `chosen` without a check.
  if (!localModel || chosen?.region !== 'local' || !chosen.configured) return undefined;
  if (chosen.visionTransport === 'none' || !chosen.selectedModels.includes(localModel)) return undefined;
  const candidate = usable.find(({ provider }) => provider.id === chosen.id);
  // A copy carries the vision model, so the candidate in `usable` keeps the model it was set up
  // with.
  return candidate && { ...candidate, provider: { ...candidate.provider, model: localModel } };
}

export function announceRoute(run: Run, { ownProvider, requirements, ranked }: ProviderRoute): Promise<void> {
  // The first ranked candidate is no backup and is skipped. Each of the others is named with at
  // most two of its reasons.
  const backups = ranked
    .slice(1, 1 + MAX_NAMED_BACKUPS)
    .map(({ candidate, reasons }) => `${candidate.provider.name}（${reasons.slice(0, 2).join('；')}）`)
    .join('、');
  const contract = `模型能力契约：${taskModelRequirementLabel(requirements)}`;
  return updateActivity(run, run.prepared.activityId, (activity) => {
    activity.detail = `${activity.detail || '正在准备模型运行。'} ${contract}；首选 ${ownProvider.name} 保持优先，备用顺序：${backups}。`;
  });
}

/*
 * Asks the main process for a provider's live catalog and keeps the answer, its warning and the
 * loading state for the form. Loading the catalog and testing the connection share one `read`; a
 * test then derives its result from the same snapshot. All reads take their turn from
 * `beginRequest`, so only the latest one may write state.
 */
import { useState } from 'react';
import type { ProviderCatalogSnapshot, ProviderProbeResult } from '../../../../contracts/providers.ts';
import type { PublicProvider } from '../../../../contracts/settings.ts';
import { failureText, useRequests } from '../../../kit/kit.ts';
import { useLatestRequest } from '../../pieces/pieces.ts';

async function requestCatalog(draft: PublicProvider, typedKey: string): Promise<ProviderCatalogSnapshot> {
  const { id, name, protocol, baseUrl, model, requiresApiKey, authMode } = draft;
  const apiKey = typedKey.trim() || undefined;
  const request = { id, name, protocol, baseUrl, model, requiresApiKey, authMode, apiKey, force: true };
  // Without the desktop bridge the draft's own model and address stand in as a catalog that is not
  // live.
  return (
    (await window.quillfen?.refreshProviderCatalog(request)) ?? {
      providerId: id,
      fetchedAt: new Date().toISOString(),
      live: false,
      source: 'official-presets',
      models: [{ id: model, label: '当前配置', source: 'configured' }],
      endpoints: [{ baseUrl, label: '当前配置', source: 'configured' }],
    }
  );
}

function connectionResult(catalog: ProviderCatalogSnapshot, model: string): ProviderProbeResult {
  // Only models that the provider reported live count, so a preset with the same id does not make
  // the configured model available.
  const models = catalog.models.filter(({ source }) => source === 'live').map(({ id }) => id);
  return {
    providerId: catalog.providerId,
    ok: catalog.live,
    latencyMs: catalog.latencyMs ?? 0,
    models,
    configuredModelAvailable: models.includes(model),
    error: catalog.live ? undefined : catalog.error || '在线模型目录不可用。',
  };
}

/** What the provider itself says about the draft. It is asked only when the user asks. */
export function useProviderCatalog(draft: PublicProvider, typedKey: string) {
  const [catalog, setCatalog] = useState<ProviderCatalogSnapshot>();
  const [warning, setWarning] = useState('');
  const [loading, setLoading] = useState(false);
  const [connection, setConnection] = useState<ProviderProbeResult>();
  const testing = useRequests();
  const beginRequest = useLatestRequest();

  const read = async (onRead?: (snapshot: ProviderCatalogSnapshot | undefined) => void) => {
    const isLatest = beginRequest();
    setLoading(true);
    setWarning('');
    // Both outcomes become one shape, so a failed request does not reject `read`; it ends as a
    // warning without a snapshot.
    const outcome = await requestCatalog(draft, typedKey).then(
      (snapshot) => ({ snapshot, warning: snapshot.error ?? '' }),
      (failure: unknown) => ({ snapshot: undefined, warning: failureText(failure, '无法读取模型目录。') }),
    );
    // An overtaken read leaves without touching any state, `loading` included, which now belongs
    // to the newer one.
    if (!isLatest()) return;
    if (outcome.snapshot) setCatalog(outcome.snapshot);
    setWarning(outcome.warning);
    setLoading(false);
    // Comes last, so that an error thrown by the callback finds `loading` already reset.
    onRead?.(outcome.snapshot);
  };

  return {
    catalog,
    warning,
    loading,
    connection,
    testing,
    loadProviderCatalog: () => read(),
    testProviderConnection: () =>
      testing.run('连接检测失败', () => {
        setConnection(undefined);
        return read((snapshot) => {
          // `read` has turned the failure into a warning, so it is thrown anew here for
          // `testing.run` to see.
          if (!snapshot) throw new Error('无法读取模型目录。');
          setConnection(connectionResult(snapshot, draft.model));
        });
      }),
    /** Also drops an answer that is still on its way. */
    forget: () => {
      // Begins a turn without a request, which makes a pending read outdated. As that read will
      // then not reset `loading`, it is done here.
      beginRequest();
      setCatalog(undefined);
      setWarning('');
      setLoading(false);
      setConnection(undefined);
    },
  };
}

export type ProviderCatalog = ReturnType<typeof useProviderCatalog>;

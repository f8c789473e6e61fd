/*
 * Draws the inputs for a provider's connection, split into fields that are always in view and a
 * folded advanced part. The inputs hold no copy of the draft: each change goes to the editor as a
 * small partial edit, and the new draft comes back through props. Two things differ: the API key
 * goes through typeKey, and the context budget keeps its raw text while it is typed. hasOwnAddress
 * places the base URL in exactly one of the two parts.
 */
import { CaretRightIcon } from '@phosphor-icons/react';
import { useId, useState } from 'react';
import {
  MAX_CONTEXT_BUDGET_TOKENS,
  MIN_CONTEXT_BUDGET_TOKENS,
  type PublicProvider,
} from '../../../../contracts/settings.ts';
import { clamp } from '../../../../contracts/values.ts';
import { secureStorageLabel } from '../../../kit/kit.ts';
import { CheckLine, FieldLine, SelectLine } from '../../pieces/pieces.ts';
import {
  authModeLabels,
  keyLabel,
  keyPlaceholder,
  protocolLabels,
  reasoningTransportLabels,
  toolTransportLabels,
  visionTransportLabels,
} from './provider-labels.ts';
import type { ProviderCatalog } from './use-provider-catalog.ts';
import type { ProviderEditor } from './use-provider-editor.ts';

/** The address of any other provider is known, and so an advanced setting. */
function hasOwnAddress({ custom, region }: PublicProvider): boolean {
  // A custom provider counts whatever its region, and a built-in one only when it is local. A
  // built-in 'domestic' provider gives false, so its address moves to the advanced part.
  return custom || region === 'local';
}

export function ConnectionFields({ editor, remote }: { editor: ProviderEditor; remote: ProviderCatalog }) {
  // The typed key travels beside the draft, not inside it, so an edit of the draft cannot carry
  // the key along.
  const { draft, edit, typedKey, typeKey } = editor;
  // Ties the input to its datalist by an id that is unique in the document.
  const suggestionsId = useId();
  // With no catalog loaded, the sole suggestion is the address in the draft. A catalog with an
  // empty endpoint list gives no suggestions, since ?? replaces only null and undefined.
  const endpoints = remote.catalog?.endpoints ?? [{ baseUrl: draft.baseUrl, label: '当前配置' }];
  return (
    <>
      {draft.custom && (
        <>
          <FieldLine label="服务名称">
            <input className="input" value={draft.name} onChange={({ target }) => edit({ name: target.value })} />
          </FieldLine>
          <SelectLine
            label="接口协议"
            options={protocolLabels}
            value={draft.protocol}
            onChange={(protocol) => {
              // What the catalog hook holds was obtained under the former protocol, so it is
              // dropped together with the change.
              edit({ protocol });
              remote.forget();
            }}
          />
        </>
      )}
      {hasOwnAddress(draft) && (
        <FieldLine
          label={draft.region === 'local' ? '本地服务地址' : 'API Base URL'}
          hint="只连接此地址；不会在打开模型菜单时自动扫描。"
        >
          <input
            className="input"
            list={suggestionsId}
            placeholder="https://api.example.com/v1"
            spellCheck={false}
            value={draft.baseUrl}
            onChange={({ target }) => edit({ baseUrl: target.value })}
          />
          <datalist id={suggestionsId}>
            {endpoints.map(({ baseUrl, label }) => (
              <option key={baseUrl} value={baseUrl}>
                {label}
              </option>
            ))}
          </datalist>
        </FieldLine>
      )}
      {draft.requiresApiKey && (
        <FieldLine label={keyLabel(draft)} hint={`输入后自动保存到${secureStorageLabel}；切换字段或服务商不会清除。`}>
          <input
            className="input"
            type="password"
            autoComplete="off"
            placeholder={keyPlaceholder(draft)}
            value={typedKey}
            onChange={({ target }) => typeKey(target.value)}
          />
        </FieldLine>
      )}
    </>
  );
}

/**
 * Shows the raw text but reports a number within the limits at each keystroke. Typing 32000 passes
 * through 3, 32 and 320; the field shows them as typed while the draft gets the clamped value. On
 * blur the text is dropped, and the field shows the number that the draft really holds.
 */
function ContextBudgetField({ tokens, onChange }: { tokens: number; onChange: (tokens: number) => void }) {
  // Every number passes through values below the minimum while it is typed, so the field keeps its own text till then.
  const [typed, setTyped] = useState<string>();
  return (
    <FieldLine label="上下文预算（tokens）">
      <input
        className="input short"
        type="number"
        min={MIN_CONTEXT_BUDGET_TOKENS}
        max={MAX_CONTEXT_BUDGET_TOKENS}
        step={1_000}
        value={typed ?? tokens}
        onChange={({ target }) => {
          setTyped(target.value);
          // An emptied field gives Number('') = 0, and the || 0 does the same for NaN. The clamp
          // then raises it to the minimum, so this field cannot put a number outside the limits
          // into the draft.
          onChange(clamp(Number(target.value) || 0, MIN_CONTEXT_BUDGET_TOKENS, MAX_CONTEXT_BUDGET_TOKENS));
        }}
        onBlur={() => setTyped(undefined)}
      />
    </FieldLine>
  );
}

/**
 * The address appears here exactly when ConnectionFields leaves it out. Built-in providers also
 * get the budget and the reasoning control; the tool, vision, authentication and keyless settings
 * are for custom ones.
 */
export function AdvancedFields({ editor: { draft, edit } }: { editor: ProviderEditor }) {
  // The keyless box changes two fields in one edit. Ticking it sets requiresApiKey to false and
  // region to 'local', which removes the key field and renames the address field in
  // ConnectionFields. Clearing it sets 'international', whatever the region was before.
  return (
    <details className="disclosure">
      <summary>
        高级连接设置
        <CaretRightIcon className="icon caret" />
      </summary>
      {!hasOwnAddress(draft) && (
        <FieldLine label="API Base URL">
          <input
            className="input"
            spellCheck={false}
            value={draft.baseUrl}
            onChange={({ target }) => edit({ baseUrl: target.value })}
          />
        </FieldLine>
      )}
      <ContextBudgetField
        tokens={draft.contextBudgetTokens}
        onChange={(contextBudgetTokens) => edit({ contextBudgetTokens })}
      />
      <SelectLine
        label="原生推理控制"
        options={reasoningTransportLabels}
        value={draft.reasoningTransport}
        onChange={(reasoningTransport) => edit({ reasoningTransport })}
      />
      {draft.custom && (
        <>
          <SelectLine
            label="工具调用方式"
            options={toolTransportLabels}
            value={draft.toolTransport}
            onChange={(toolTransport) => edit({ toolTransport })}
          />
          <SelectLine
            label="视觉输入能力"
            options={visionTransportLabels}
            value={draft.visionTransport}
            onChange={(visionTransport) => edit({ visionTransport })}
          />
          <SelectLine
            label="API 认证方式"
            options={authModeLabels}
            value={draft.authMode}
            onChange={(authMode) => edit({ authMode })}
          />
          <CheckLine
            label="无需 API Key"
            checked={!draft.requiresApiKey}
            onChange={(isKeyless) =>
              edit({ requiresApiKey: !isKeyless, region: isKeyless ? 'local' : 'international' })
            }
          />
        </>
      )}
    </details>
  );
}

/*
 * Lets the user pick the models that a provider offers for tasks, from a list or by typing an id.
 * It keeps no state of its own: a click or a keystroke turns the current draft into a partial
 * change, which goes out through onEdit. Even the half-typed id lives in the draft, as draftModel.
 */
import type { PublicProvider } from '../../../../contracts/settings.ts';
import { isComposing, TextButton } from '../../../kit/kit.ts';
import {
  addProviderModel,
  formatContextBudget,
  type ModelOption,
  providerModelOptions,
  toggleProviderModel,
} from './provider-draft.ts';

interface ModelSelectorProps {
  draft: PublicProvider;
  /**
   * Undefined until a catalog has been read; the options then have to come from the draft alone.
   */
  catalogModels?: readonly ModelOption[];
  onEdit: (change: Partial<PublicProvider>) => void;
}

/**
 * The 'doubao' id is tested before the region, so its own wording wins wherever it runs. For the
 * rest, the region changes just the heading.
 */
function wordsFor({ id, region }: PublicProvider) {
  if (id === 'doubao') return { heading: '推理接入点 ID', entry: '输入推理接入点 ID' };
  return { heading: region === 'local' ? '本地模型' : '任务可用模型', entry: '手动输入模型 ID' };
}

export function ModelSelector({ draft, catalogModels, onEdit }: ModelSelectorProps) {
  const { heading, entry } = wordsFor(draft);
  // Shared by the button and the Enter key. The button is disabled for blank text, but Enter calls
  // this whatever draftModel holds, so blank input is left to addProviderModel.
  const add = () => onEdit(addProviderModel(draft));
  // Enter during input method composition confirms the candidate text and must not add a model. In
  // the list, an empty label falls back to the id, and a budget of 0 or undefined is left out.
  return (
    <div className="line">
      <span>
        {heading}
        <small>{draft.selectedModels.length} 已选</small>
      </span>
      <div className="field" role="group" aria-label="可选模型">
        <small>可多选；只有勾选并保存的模型会出现在任务输入框。</small>
        <div className="models">
          {providerModelOptions(draft, catalogModels).map(({ id, label, contextBudgetTokens }) => (
            <button
              key={id}
              type="button"
              className="choice"
              aria-pressed={draft.selectedModels.includes(id)}
              onClick={() => onEdit(toggleProviderModel(draft, id))}
            >
              <i className="check" />
              <b>{label || id}</b>
              <span className="hint">
                {id}
                {contextBudgetTokens ? ` · ${formatContextBudget(contextBudgetTokens)}` : ''}
              </span>
            </button>
          ))}
        </div>
        <span className="add">
          <input
            className="input"
            aria-label={entry}
            placeholder={entry}
            spellCheck={false}
            value={draft.draftModel}
            onChange={({ target }) => onEdit({ draftModel: target.value })}
            onKeyDown={(event) => event.key === 'Enter' && !isComposing(event) && add()}
          />
          <TextButton className="large" disabled={!draft.draftModel.trim()} onClick={add}>
            添加
          </TextButton>
        </span>
      </div>
    </div>
  );
}

/*
 * Draws the page for one provider draft and the footer that saves it. The form joins two sources:
 * the editor, with the draft, the typed key and the saving state, and the catalog hook, with the
 * models read from the service and the result of a connection test. Its sub-forms write back
 * through the editor, while the buttons here start the reading, the test and the clearing. Form
 * and footer share the same editor, so an error from one action can show in both.
 */
import { ArrowsClockwiseIcon, CheckIcon, WarningIcon } from '@phosphor-icons/react';
import { useState } from 'react';
import type { ProviderProbeResult } from '../../../../contracts/providers.ts';
import type { PublicProvider } from '../../../../contracts/settings.ts';
import { ProviderBrandMark, Spinner, TextButton } from '../../../kit/kit.ts';
import { useShell } from '../../../shell/shell-context.ts';
import { CheckLine, ConfirmDialog, Notice } from '../../pieces/pieces.ts';
import { AdvancedFields, ConnectionFields } from './ConnectionFields.tsx';
import { ModelSelector } from './ModelSelector.tsx';
import { useProviderCatalog } from './use-provider-catalog.ts';
import type { ProviderEditor } from './use-provider-editor.ts';

/**
 * The props are partial so that a test request that failed outright can be drawn with an error
 * alone; a missing ok then counts as failure. A success with 120 ms, 8 models and no match for the
 * configured model reads "120 ms · 8 个在线模型 · 当前模型未在账号列表中".
 */
function ConnectionResult({ ok, latencyMs, models, configuredModelAvailable, error }: Partial<ProviderProbeResult>) {
  return (
    <span className={ok ? 'sign good' : 'sign danger'} role="status">
      {ok ? <CheckIcon /> : <WarningIcon />}
      {ok
        ? `${latencyMs} ms · ${models?.length} 个在线模型${configuredModelAvailable ? '' : ' · 当前模型未在账号列表中'}`
        : error}
    </span>
  );
}

export function ProviderForm({ editor }: { editor: ProviderEditor }) {
  const { draft, saving } = editor;
  // The typed key is passed separately because the draft does not contain it.
  const remote = useProviderCatalog(draft, editor.typedKey);
  const { testing, connection } = remote;
  // Both the open flag of the dialog and a copy of the provider it asks about. The name and the
  // model count in the question thus stay the same while the draft changes beneath it.
  const [toClear, setToClear] = useState<PublicProvider>();

  // The dialog shows saving.error, so a message from an earlier save has to go before it opens.
  const askToClear = () => {
    saving.clearError();
    setToClear(draft);
  };
  // Drops the catalog and test results, then leaves it to the editor to close the dialog through
  // the callback. While the dialog is open, an error from the clearing appears inside it.
  const clear = () => {
    remote.forget();
    void editor.clearProviderConfig(() => setToClear(undefined));
  };
  // Takes away an old save error first, so that the footer does not show it next to a new test
  // result.
  const test = () => {
    saving.clearError();
    void remote.testProviderConnection();
  };

  // A test can report trouble in two ways: a connection result whose ok is false, or testing.error
  // from the request itself. Each is drawn from its own source.
  return (
    <>
      <header className="provider">
        <ProviderBrandMark provider={draft} colored={draft.configured} />
        <p>
          <strong className="clip">{draft.name}</strong>
          <span className="hint">
            {draft.configured ? `${draft.selectedModels.length} 个模型已用于任务` : '配置会自动暂存；完成后再启用'}
          </span>
        </p>
        <TextButton disabled={remote.loading} onClick={() => void remote.loadProviderCatalog()}>
          {remote.loading ? <Spinner /> : <ArrowsClockwiseIcon />}
          读取账号模型
        </TextButton>
        <TextButton className="quiet danger" disabled={saving.isBusy} onClick={askToClear}>
          一键清除
        </TextButton>
      </header>
      <Notice tone="caution">{remote.warning}</Notice>
      <ConnectionFields editor={editor} remote={remote} />
      <ModelSelector draft={draft} catalogModels={remote.catalog?.models} onEdit={editor.edit} />
      <AdvancedFields editor={editor} />
      <div className="line">
        <p className="probe">
          <TextButton disabled={testing.isBusy} onClick={test}>
            {testing.isBusy && <Spinner />}
            检测连接与模型
          </TextButton>
          {connection && <ConnectionResult {...connection} />}
          {testing.error && <ConnectionResult error={testing.error} />}
        </p>
      </div>
      <CheckLine
        label="允许跨服务智能故障转移"
        hint="首选模型仍优先；仅在尚未输出正文、未执行工具时，按视觉、上下文和工具路径选择备用服务。任务内容会发送给备用服务。"
        checked={editor.failover}
        onChange={editor.setFailover}
      />
      {toClear && (
        <ConfirmDialog
          title={`清除 ${toClear.name} 配置？`}
          hint="确认后无法撤销"
          closeLabel="关闭清除确认"
          icon={<WarningIcon className="icon large danger" />}
          action="确认清除"
          busy={saving.isBusy}
          onConfirm={clear}
          onClose={() => setToClear(undefined)}
        >
          <strong>{toClear.name}</strong>
          <p>
            将删除当前服务商已保存的 API Key、配置草稿和 {toClear.selectedModels.length}{' '}
            个已选模型。取消不会改动任何内容。
          </p>
          <Notice tone="danger">{saving.error}</Notice>
        </ConfirmDialog>
      )}
    </>
  );
}

/** A refusal stands beside the button that met it, where it is seen however long the form is. */
export function ProviderFooter({ editor: { saving, keyRefusal, saveAndUseProvider } }: { editor: ProviderEditor }) {
  const shell = useShell();
  // A failed save comes before a refused key, and the standing hint shows only when there is
  // neither. Since || is used, an empty message counts as none.
  const refusal = saving.error || keyRefusal;
  // The cancel button just closes the page; it takes back nothing that was already saved while
  // typing.
  return (
    <footer className="settings-footer">
      {refusal ? (
        <Notice tone="danger">{refusal}</Notice>
      ) : (
        <small>草稿、密钥和多选模型会随输入自动保存；模型目录只在你点击“读取账号模型”时访问服务商。</small>
      )}
      <TextButton className="large" onClick={shell.closeSettings}>
        取消
      </TextButton>
      <TextButton className="large primary" disabled={saving.isBusy} onClick={() => void saveAndUseProvider()}>
        {saving.isBusy && <Spinner />}
        保存并使用
      </TextButton>
    </footer>
  );
}

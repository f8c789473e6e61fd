/*
 * Draws the form that gives this computer a vault identity, either by creating one or by restoring
 * an encrypted space with its recovery key. One table of texts and field limits drives both modes,
 * and the mode's name doubles as the key of the typed text and of the action to call. Submitting
 * hands the typed text to `actions`, whose busy key and error steer the buttons and the notice.
 */
import { LockKeyIcon } from '@phosphor-icons/react';
import { type SyntheticEvent, useState } from 'react';
import { MAX_DISPLAY_NAME_LENGTH, MAX_RECOVERY_KEY_LENGTH } from '../../../contracts/vault.ts';
import { Spinner, secureStorageLabel, TextButton } from '../../kit/kit.ts';
import { Notice } from '../pieces/pieces.ts';
import type { VaultActions } from './use-vault-actions.ts';

/**
 * Each key must also name a method of `VaultActions` that takes one string, since `send` calls
 * `actions[mode]`. `as const` keeps `other.mode` a literal type, which `setMode` needs.
 */
const modes = {
  create: {
    title: '创建本地身份',
    hint: '身份只用于标记设备和加密变更，不需要邮箱、手机号或在线账户。',
    label: '显示名称',
    field: { maxLength: MAX_DISPLAY_NAME_LENGTH, placeholder: '例如：林研究员' },
    submit: '创建并保护本机数据',
    other: { mode: 'restore', link: '已有加密空间？在此电脑恢复' },
  },
  restore: {
    title: '连接已有加密空间',
    hint: '选择网盘、NAS 或移动硬盘中的 .veskvault，并用离线恢复密钥解密。',
    label: '恢复密钥',
    field: { maxLength: MAX_RECOVERY_KEY_LENGTH, placeholder: 'QF1-XXXXX-XXXXX-…', spellCheck: false },
    submit: '选择文件夹并恢复',
    other: { mode: 'create', link: '返回创建新身份' },
  },
} as const;

interface VaultOnboardingProps {
  actions: VaultActions;
  /** Given when there is an identity already: then only a restore is offered, and the way back. */
  onLeave?: () => void;
}

/** Without an identity there are two ways on: a new one, or that of an existing vault. */
export function VaultOnboarding({ actions, onLeave }: VaultOnboardingProps) {
  // With `onLeave` the form starts on restore and stays there, because `switchMode` then leaves
  // instead of changing the mode.
  const [mode, setMode] = useState<keyof typeof modes>(onLeave ? 'restore' : 'create');
  // One text per mode: a half-typed name survives a look at the restore form, and a recovery key
  // does not turn up in the name field.
  const [typed, setTyped] = useState({ create: '', restore: '' });
  const { title, hint, label, field, submit, other } = modes[mode];
  const isBusy = actions.busy !== undefined;

  const send = (event: SyntheticEvent) => {
    event.preventDefault();
    // The text goes out as typed; trimming serves just the submit button's test for blank input.
    actions[mode](typed[mode]);
  };
  const switchMode = () => {
    if (onLeave) onLeave();
    else setMode(other.mode);
    // Both modes share one error line, so without this a failed restore would still be reported
    // above the create form.
    actions.setError('');
  };

  return (
    <form className="vault-onboarding" onSubmit={send}>
      <header>
        <h2>{title}</h2>
        <p className="hint">{hint}</p>
      </header>
      <label className="field">
        {label}
        <input
          key={mode}
          className="input"
          autoFocus
          data-autofocus
          autoComplete="off"
          value={typed[mode]}
          onChange={({ target }) => setTyped({ ...typed, [mode]: target.value })}
          {...field}
        />
      </label>
      <Notice tone="danger">{actions.error}</Notice>
      <footer>
        <button type="button" className="link" disabled={isBusy} onClick={switchMode}>
          {onLeave ? '返回本地身份' : other.link}
        </button>
        <TextButton type="submit" className="primary large" disabled={isBusy || !typed[mode].trim()}>
          {isBusy && <Spinner />}
          {submit}
        </TextButton>
      </footer>
      <p className="sign hint">
        <LockKeyIcon />
        密钥受{secureStorageLabel}保护，不经过 Quillfen 服务器。
      </p>
    </form>
  );
}

/*
 * Shows where the app stands with its updates and offers a single next step: check, download or
 * install. Everything drawn comes from the one snapshot in UpdatesContext, and its phase picks the
 * step. UpdateActions hands that step to runUpdateAction, with a second question before an
 * install. Until a snapshot exists, fallback texts fill the places.
 */
import { use, useState } from 'react';
import type { BuildSignature, UpdatePhase, UpdateSnapshot } from '../../../contracts/updates.ts';
import { clamp } from '../../../contracts/values.ts';
import { classNames, installerEditionLabel, Spinner, TextButton } from '../../kit/kit.ts';
import { type Fact, Facts, formatDateTime, Notice, SettingGroup } from '../pieces/pieces.ts';
import { type UpdateAction, type Updates, UpdatesContext } from './use-updates.ts';

/**
 * 1024 × 1024, to agree with the division by 1024 for kilobytes.
 */
const BYTES_A_MEGABYTE = 1_048_576;

const signatureLabels: Record<BuildSignature, string> = {
  valid: '签名有效',
  unsigned: '未签名',
  publisher_mismatch: '发行者不匹配',
  invalid: '签名无效',
  not_checked: '未检查',
};
const actionLabels: Record<UpdateAction, string> = { check: '检查更新', download: '下载并校验', install: '重启并安装' };

/**
 * Any phase but the two named ones leads to 'check', and so do a failed update and a snapshot that
 * has not arrived.
 */
function nextUpdateAction(phase: UpdatePhase | undefined): UpdateAction {
  if (phase === 'update_available') return 'download';
  return phase === 'ready_to_install' ? 'install' : 'check';
}

/**
 * 1_572_864 gives "1.5 MB" and 524_288 gives "512 KB". An unknown size gives a dash, while a true
 * 0 gives "0 KB", which is why the test is for undefined and not for a falsy value.
 */
function formatUpdateBytes(bytes: number | undefined): string {
  if (bytes === undefined) return '—';
  return bytes >= BYTES_A_MEGABYTE ? `${(bytes / BYTES_A_MEGABYTE).toFixed(1)} MB` : `${Math.round(bytes / 1024)} KB`;
}

/**
 * A missing percent counts as 0, and the clamp keeps bar and text in step: 100.4 shows as a full
 * bar and "100.0%". The speed is left out when unknown, but a stalled download still shows "0
 * KB/s".
 */
function DownloadProgress({ percent = 0, transferred, total, bytesPerSecond }: UpdateSnapshot) {
  const share = clamp(percent, 0, 100);
  return (
    <div className="field settings-note">
      <progress aria-label="下载进度" max={100} value={share} />
      <span className="aside">
        {share.toFixed(1)}% · {formatUpdateBytes(transferred)} / {formatUpdateBytes(total)}
        {bytesPerSecond !== undefined && ` · ${formatUpdateBytes(bytesPerSecond)}/s`}
      </span>
    </div>
  );
}

/**
 * Drawn only when availableVersion is set, which the fallback title relies on. The || lets an
 * empty releaseName fall back as well. The notes go in as a text child, so markup in them appears
 * as plain characters.
 */
function Release({ availableVersion, releaseName, releaseDate, releaseNotes }: UpdateSnapshot) {
  return (
    <SettingGroup
      title={releaseName || `Quillfen ${availableVersion}`}
      hint={releaseDate ? new Date(releaseDate).toLocaleDateString('zh-CN') : '发布日期未提供'}
    >
      {releaseNotes && <p className="plain-text">{releaseNotes}</p>}
    </SettingGroup>
  );
}

/**
 * Only 'valid' earns the good tone; a missing snapshot reads as 'not_checked' and so gets the
 * caution tone. The digest row is added once there is a digest, so no empty row stands there
 * before a download.
 */
function verificationFacts(snapshot: UpdateSnapshot | undefined): Fact[] {
  const signature = snapshot?.currentBuildSignature ?? 'not_checked';
  const digest = snapshot?.downloadedSha256;
  return [
    { label: '当前程序', value: signatureLabels[signature], tone: signature === 'valid' ? 'good' : 'caution' },
    { label: '元数据完整性', value: snapshot?.metadataDigest ?? 'SHA-512' },
    { label: '发布源', value: snapshot?.feedOrigin ?? '未配置' },
    ...(digest ? [{ label: '已下载安装器 SHA-256', value: <code>{digest}</code> }] : []),
  ];
}

/**
 * The question needs both the click and a phase that still calls for an install, so it disappears
 * if the snapshot moves on to another phase. After the confirmation it stays, with its buttons
 * disabled while work is going on, until runUpdateAction resolves.
 */
function UpdateActions({ snapshot, runUpdateAction, isWorking }: Updates & { isWorking: boolean }) {
  const [isConfirming, setConfirming] = useState(false);
  const action = nextUpdateAction(snapshot?.phase);
  if (isConfirming && action === 'install') {
    return (
      <SettingGroup
        title="现在重启并安装？"
        hint="请先保存正在编辑的内容。Quillfen 将关闭并启动已验证的安装器。"
        action={
          <>
            <TextButton className="large" autoFocus disabled={isWorking} onClick={() => setConfirming(false)}>
              返回
            </TextButton>
            <TextButton
              className="large primary"
              disabled={isWorking}
              onClick={() => void runUpdateAction('install').then(() => setConfirming(false))}
            >
              确认安装
            </TextButton>
          </>
        }
      />
    );
  }
  // Only a check depends on the snapshot's ready flag, so the button is disabled before the first
  // snapshot. Download and install are offered by the phase alone. An install click runs nothing
  // yet; it just opens the question above.
  return (
    <p className="probe settings-note">
      <TextButton
        className="large primary"
        disabled={isWorking || (action === 'check' && !snapshot?.ready)}
        onClick={() => (action === 'install' ? setConfirming(true) : void runUpdateAction(action))}
      >
        {isWorking && <Spinner />}
        {actionLabels[action]}
      </TextButton>
      <span className="hint">不会静默下载或自动安装</span>
    </p>
  );
}

export function UpdateSettings() {
  const updates = use(UpdatesContext);
  // The panel has nothing to draw from without the context value, so it fails here with a clear
  // message instead of at the first field read.
  if (!updates) throw new Error('UpdateSettings is drawn outside SettingsPage');
  const { snapshot, busy } = updates;
  // The empty object stands in for a missing snapshot, so each field is undefined and the
  // fallbacks below apply.
  const { currentVersion, packaged, channel, ready, phase, message, checkedAt, error } = snapshot ?? {};
  // Either sign is enough to block the buttons: the busy flag of the hook or a phase in the
  // snapshot that reports work under way.
  const isWorking = busy || phase === 'checking' || phase === 'downloading';
  // The error phase takes the caution tone even when ready is true. While work goes on, 'busy'
  // replaces this tone.
  const restingTone = ready && phase !== 'error' ? 'good' : 'caution';
  return (
    <>
      <SettingGroup
        title="Quillfen Desktop"
        hint={`版本 ${currentVersion || '—'} · ${packaged ? installerEditionLabel : '开发预览'} · ${channel ?? 'latest'}`}
        action={<span className={classNames('sign', ready && 'good')}>{ready ? '安全更新就绪' : '更新锁定'}</span>}
      >
        <div className="update-status">
          <Notice tone={isWorking ? 'busy' : restingTone}>{message ?? '正在读取更新状态…'}</Notice>
          <p className="hint">{checkedAt ? `上次检查 ${formatDateTime(checkedAt)}` : '不会在后台自动检查'}</p>
        </div>
        {snapshot && (phase === 'downloading' || phase === 'ready_to_install') && <DownloadProgress {...snapshot} />}
      </SettingGroup>
      {snapshot?.availableVersion && <Release {...snapshot} />}
      <Facts rows={verificationFacts(snapshot)} />
      <Notice tone="danger">{error}</Notice>
      <UpdateActions {...updates} isWorking={isWorking} />
    </>
  );
}

/*
 * Draws a banner from the shell state's `dataRecovery`: an alert while the data is read-only, a
 * milder notice otherwise, and nothing in the `normal` and `fresh` modes.
 */
import { ShieldCheckIcon, ShieldWarningIcon } from '@phosphor-icons/react';
import { useShellState } from './shell-context.ts';

const readOnlyWords = {
  role: 'alert',
  tone: 'danger',
  Sign: ShieldWarningIcon,
  title: '数据保护模式',
  marker: '只读',
};
const recoveredWords = {
  role: 'status',
  tone: 'caution',
  Sign: ShieldCheckIcon,
  title: '数据已自动恢复',
  marker: '已恢复',
};

export function RecoveryBanner() {
  const status = useShellState((state) => state.dataRecovery);
  if (!status || status.mode === 'normal' || status.mode === 'fresh') return null;
  // `readOnly` alone picks the words, so each mode that gets this far shows the danger wording
  // when it is set.
  const { role, tone, Sign, title, marker } = status.readOnly ? readOnlyWords : recoveredWords;
  // Missing entries stay falsy and are filtered out below, so they leave no blank lines in the
  // tooltip.
  const details = [
    status.error,
    status.quarantinedPath && `隔离文件：${status.quarantinedPath}`,
    status.recoveredFrom && `恢复来源：${status.recoveredFrom}`,
  ];
  return (
    <div className="recovery-banner" role={role} title={details.filter(Boolean).join('\n')}>
      <strong className={`sign ${tone}`}>
        <Sign />
        {title}
      </strong>
      <span className="spring">{status.message}</span>
      <span className="aside">{marker}</span>
    </div>
  );
}

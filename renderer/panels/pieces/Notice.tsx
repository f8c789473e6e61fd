import { CheckIcon, WarningCircleIcon, WarningIcon } from '@phosphor-icons/react';
import type { ReactNode } from 'react';
import { Spinner } from '../../kit/kit.ts';

const toneIcons = {
  good: <CheckIcon />,
  caution: <WarningIcon />,
  danger: <WarningCircleIcon />,
  busy: <Spinner />,
};

/** A remark with its sign. Without words it draws nothing, so an error text can be passed as it is. */
export function Notice({ tone, children }: { tone: keyof typeof toneIcons; children: ReactNode }) {
  if (!children) return null;
  return (
    <p className={`panel-notice ${tone}`} role={tone === 'danger' ? 'alert' : 'status'}>
      {toneIcons[tone]}
      <span>{children}</span>
    </p>
  );
}

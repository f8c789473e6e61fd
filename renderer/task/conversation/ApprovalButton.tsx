import { HourglassMediumIcon } from '@phosphor-icons/react';
import { TextButton } from '../../kit/kit.ts';

/** Stands where a run waits for a decision whose dialog may have been closed. */
export function ApprovalButton({ onOpen }: { onOpen: () => void }) {
  return (
    <TextButton className="awaited-approval" onClick={onOpen}>
      <HourglassMediumIcon className="icon caution" />
      等待你的批准
    </TextButton>
  );
}

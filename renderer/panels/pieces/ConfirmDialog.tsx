import { Dialog, type DialogProps, Spinner, TextButton } from '../../kit/kit.ts';

interface ConfirmDialogProps extends Omit<DialogProps, 'footer' | 'locked'> {
  /** The words on the button that does it. */
  action: string;
  busy: boolean;
  onConfirm: () => void;
}

/** Asks before something is destroyed, and stays while that is done. */
export function ConfirmDialog({ action, busy, onConfirm, ...dialog }: ConfirmDialogProps) {
  const footer = (
    <>
      <TextButton className="large" disabled={busy} onClick={dialog.onClose}>
        取消
      </TextButton>
      <TextButton className="large danger" disabled={busy} onClick={onConfirm}>
        {busy && <Spinner />}
        {action}
      </TextButton>
    </>
  );
  return <Dialog role="alertdialog" locked={busy} footer={footer} {...dialog} />;
}

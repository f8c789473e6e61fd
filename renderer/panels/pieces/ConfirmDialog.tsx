import { Dialog, type DialogProps, Spinner, TextButton } from '../../kit/kit.ts';

interface ConfirmDialogProps extends Omit<DialogProps, 'footer' | 'locked'> {
  /** The words on the button that does it. */
  action: string;
  /** `primary` where nothing is destroyed. */
  tone?: 'danger' | 'primary';
  busy: boolean;
  disabled?: boolean;
  onConfirm: () => void;
}

/** Asks before something is done that can't be taken back, and stays while that is done. */
export function ConfirmDialog({ action, tone = 'danger', busy, disabled, onConfirm, ...dialog }: ConfirmDialogProps) {
  const footer = (
    <>
      <TextButton className="large" disabled={busy} onClick={dialog.onClose}>
        取消
      </TextButton>
      <TextButton className={`large ${tone}`} disabled={busy || disabled} onClick={onConfirm}>
        {busy && <Spinner />}
        {action}
      </TextButton>
    </>
  );
  return <Dialog role="alertdialog" locked={busy} footer={footer} {...dialog} />;
}

import { Notice } from '../pieces/pieces.ts';

/** Ends a panel, and stays in view however long the panel is. */
export function PanelError({ text }: { text: string }) {
  if (!text) return null;
  return (
    <div className="extension-error">
      <Notice tone="danger">{text}</Notice>
    </div>
  );
}
